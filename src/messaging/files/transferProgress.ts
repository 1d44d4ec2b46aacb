/** The progress of large file transfers, as screens show it. It is the same in all tabs. */

import type { AppState } from '../../foundation/app';
import { includesDid, sameDid } from '../../foundation/did';
import type { Did, GroupRecord } from '../../foundation/records';
import { findGroup } from '../contactList';

export type TransferProgress = {
  fileId: string;
  /** Why a file transfer has stopped. 'error': because of `errorMessage`. 'paused': by the user. 'canceled': by the other side. */
  status: 'transferring' | 'assembling' | 'completed' | 'error' | 'paused' | 'canceled';
  transferredBytes: number;
  totalBytes: number;
  percent: number;
  /** The speed of a file transfer in kilobytes per second, and the remaining seconds. 0 while unknown. */
  speedKbps: number;
  etaSeconds: number;
  currentChunk: number;
  totalChunks: number;
  errorMessage?: string;
};

/** A file that the user offers. Others can receive it as long as the app is open. */
export type OfferedFile = {
  /** The conversations in which the user offered the file. */
  readonly dids: readonly Did[];
  /** The people who are receiving the file, and which share of it they have, from 0 to 1. */
  readonly fetched: Readonly<Record<Did, number>>;
};

/** The progress of each person in this conversation who is receiving the file. */
export const sharesIn = ({ fetched }: OfferedFile, threadDid: Did, groups: readonly GroupRecord[]): number[] =>
  Object.entries(fetched)
    .filter(([did]) => isInThread(groups, threadDid, did))
    .map(([, share]) => share);

/** Whether a person is in this conversation now: the other person, or a present member of the group. */
export const isInThread = (groups: readonly GroupRecord[], threadDid: Did, did: Did): boolean =>
  sameDid(threadDid, did) || includesDid(findGroup(groups, threadDid)?.members, did);

/** Whether a file is being sent or received in any tab. */
export const isTransferring = ({ fileTransfers, offeredFiles }: Pick<AppState, 'fileTransfers' | 'offeredFiles'>) =>
  Object.values(fileTransfers).some(({ status }) => status === 'transferring' || status === 'assembling') ||
  Object.values(offeredFiles).some(({ fetched }) => Object.values(fetched).some((share) => share < 1));

declare module '../../foundation/app' {
  interface AppState {
    /** The progress of all downloads that were begun or continued since the app was opened, by file id. */
    fileTransfers: Readonly<Record<string, TransferProgress>>;
    /** The large files that the user offers to others, by file id. */
    offeredFiles: Readonly<Record<string, OfferedFile>>;
  }
}

const MEASURE_FILE_TRANSFER_SPEED_OVER_LAST_MS = 5_000;

/** Measures the speed of a file transfer over the last seconds. */
export function createRate(now: () => number) {
  const marks: { at: number; count: number }[] = [];
  return {
    /** Notes how many chunks have arrived so far. Returns the speed in chunks per second. */
    count(count: number): number {
      marks.push({ at: now(), count });
      const since = now() - MEASURE_FILE_TRANSFER_SPEED_OVER_LAST_MS;
      // Keep one measurement from before the measured period, because the speed is calculated from that one.
      while (marks.length > 2 && marks[1]!.at <= since) marks.shift();
      const { at, count: before } = marks[0]!;
      return now() > at ? ((count - before) * 1_000) / (now() - at) : 0;
    },
  };
}
