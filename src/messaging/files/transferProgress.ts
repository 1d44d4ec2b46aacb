/** What the screens know of files that go from device to device. Every tab holds the same. */

import type { AppState } from '../../foundation/app';
import { includesDid, sameDid } from '../../foundation/did';
import type { Did, GroupRecord } from '../../foundation/records';
import { findGroup } from '../contactList';

export type TransferProgress = {
  fileId: string;
  /** "error": it stopped by itself, and `errorMessage` says why; "paused": by the user; "canceled": by the other side. */
  status: 'transferring' | 'assembling' | 'completed' | 'error' | 'paused' | 'canceled';
  transferredBytes: number;
  totalBytes: number;
  percent: number;
  /** Kilobytes in a second, and the seconds that are left at this rate; 0 while nobody knows. */
  speedKbps: number;
  etaSeconds: number;
  currentChunk: number;
  totalChunks: number;
  errorMessage?: string;
};

/** A file of the user's own that others can fetch, as long as the app is open. */
export type OfferedFile = {
  /** The conversations in which it was offered. */
  readonly dids: readonly Did[];
  /** Whoever fetches it, and how much of it they have: from 0 to 1. */
  readonly fetched: Readonly<Record<Did, number>>;
};

/** How much of it each of those in this conversation has who fetch it. The same file may be on offer in others. */
export const sharesIn = ({ fetched }: OfferedFile, threadDid: Did, groups: readonly GroupRecord[]): number[] =>
  Object.entries(fetched)
    .filter(([did]) => isInThread(groups, threadDid, did))
    .map(([, share]) => share);

/** The members of a group count as they are now. */
export const isInThread = (groups: readonly GroupRecord[], threadDid: Did, did: Did): boolean =>
  sameDid(threadDid, did) || includesDid(findGroup(groups, threadDid)?.members, did);

/** Whether a file is on its way to this device or from it, in whichever tab. */
export const isTransferring = ({ fileTransfers, offeredFiles }: Pick<AppState, 'fileTransfers' | 'offeredFiles'>) =>
  Object.values(fileTransfers).some(({ status }) => status === 'transferring' || status === 'assembling') ||
  Object.values(offeredFiles).some(({ fetched }) => Object.values(fetched).some((share) => share < 1));

declare module '../../foundation/app' {
  interface AppState {
    /** The progress of all files that others offered, by file id, since the app was opened. */
    fileTransfers: Readonly<Record<string, TransferProgress>>;
    /** The files that the user offers, by file id. */
    offeredFiles: Readonly<Record<string, OfferedFile>>;
  }
}

const MEASURED_MS = 5_000;

/** How fast chunks come: over the last seconds, since a line changes. */
export function createRate(now: () => number) {
  const marks: { at: number; count: number }[] = [];
  return {
    /** Chunks in a second. */
    count(count: number): number {
      marks.push({ at: now(), count });
      const since = now() - MEASURED_MS;
      // The last one before that time is where the measured part begins.
      while (marks.length > 2 && marks[1]!.at <= since) marks.shift();
      const { at, count: before } = marks[0]!;
      return now() > at ? ((count - before) * 1_000) / (now() - at) : 0;
    },
  };
}
