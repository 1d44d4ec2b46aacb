/** Reads messages from files and other devices. An invalid message could otherwise keep the app from starting. */
import {
  type Fields,
  MAX_VALID_TIMESTAMP_MS,
  numberInRange,
  readDid,
  readFields,
  readGroupId,
  readList,
  readOneOf,
  readText,
} from '../../foundation/readers';
import type { CausalEntry, ChatMessage, Did, EditRecord, MessageReaction, Time } from '../../foundation/records';
import { parsePendingMedia } from '../../protocol/media';
import { decodeEnvelope, envelopeExpiry, limitText } from '../../protocol/messageEnvelope';
import type { StoredMessage } from './storedConversations';

const MAX_SENDER_NAME_LENGTH_IN_STORED_MESSAGE = 200;
const MAX_READERS_OR_REACTIONS_PER_STORED_MESSAGE = 1_000;
const MAX_EARLIER_VERSIONS_OF_MESSAGE = 5;

const time = (value: unknown) => numberInRange(value, 1, MAX_VALID_TIMESTAMP_MS) ?? undefined;
const id = (value: unknown) => (Number.isSafeInteger(value) ? time(value) : undefined);
const flag = (value: unknown): true | undefined => (value === true ? true : undefined);
const dids = (value: unknown) => readList(value, MAX_READERS_OR_REACTIONS_PER_STORED_MESSAGE, readDid);
const text = (value: unknown) => (typeof value === 'string' ? limitText(value) : undefined);

function reaction(value: unknown): MessageReaction | undefined {
  const { emoji, dids: by } = readFields(value) ?? {};
  const people = dids(by);
  return typeof emoji === 'string' && emoji && people?.length ? { emoji: emoji.slice(0, 64), dids: people } : undefined;
}

function timesOfPeople(value: unknown): Record<Did, Time> | undefined {
  const entries = Object.entries(readFields(value) ?? {}).slice(0, MAX_READERS_OR_REACTIONS_PER_STORED_MESSAGE);
  const times = entries.flatMap(([did, at]) => (readDid(did) && time(at) ? [[did, time(at)!] as const] : []));
  return times.length ? Object.fromEntries(times) : undefined;
}

function version(value: unknown): EditRecord | undefined {
  const { text: old, editedAt, until } = readFields(value) ?? {};
  const [body, at] = [text(old), time(editedAt)];
  // If a backup does not say until when an earlier version of a message was shown, use the time at which that version was written.
  return body !== undefined && at ? { text: body, editedAt: at, until: time(until) ?? at } : undefined;
}

function causalEntry(value: unknown): CausalEntry | undefined {
  const { senderDid, logicalCounter, wallTime } = readFields(value) ?? {};
  const [by, at] = [readDid(senderDid), time(wallTime)];
  const counter = numberInRange(logicalCounter, 0, Number.MAX_SAFE_INTEGER);
  return by && at && counter !== null ? { senderDid: by, logicalCounter: counter, wallTime: at } : undefined;
}

/**
 * The status and id of a message from another device. If that device was still sending it, this one does not continue: the message counts
 * as failed, unless a receipt of its reader has arrived. It keeps its id, because the reader may have it, and would otherwise see it twice
 * when the user sends it again.
 */
function sendingOf({ mayHaveLeft, status, reported }: Fields) {
  const known = readOneOf(status, ['sending', 'sent', 'delivered', 'read', 'failed']);
  if (known !== 'sending') return { mayHaveLeft: flag(mayHaveLeft), status: known };
  return { mayHaveLeft: true, status: readOneOf(reported, ['delivered', 'read']) ?? ('failed' as const) };
}

/**
 * Reads a message from a backup. Undefined if it is invalid. Also undefined for a file that was never uploaded, because its content is only
 * on the device that made the backup.
 */
export function readStoredMessage(value: unknown): ChatMessage | undefined {
  const fields = readFields(value);
  if (!fields) return undefined;
  const [number, senderDid, body] = [id(fields.id), readDid(fields.senderDid), text(fields.text)];
  if (number === undefined || senderDid === undefined || body === undefined) return undefined;
  if (body.includes('pending_media_v1') && parsePendingMedia(decodeEnvelope(body).body)) return undefined;
  return {
    id: number,
    claimedId: id(fields.claimedId),
    ...sendingOf(fields),
    takenAt: time(fields.takenAt),
    leftAt: time(fields.leftAt),
    sender: readText(fields.sender, MAX_SENDER_NAME_LENGTH_IN_STORED_MESSAGE) ?? '',
    senderDid,
    text: body,
    time: readText(fields.time, 40) ?? '',
    isSelf: fields.isSelf === true,
    isSystem: flag(fields.isSystem),
    needsSafetyCheck: flag(fields.needsSafetyCheck),
    canResetSession: flag(fields.canResetSession),
    canSyncGroup: flag(fields.canSyncGroup),
    groupId: readGroupId(fields.groupId),
    causalEntry: causalEntry(fields.causalEntry),
    readByDids: dids(fields.readByDids),
    reactions: readList(fields.reactions, MAX_READERS_OR_REACTIONS_PER_STORED_MESSAGE, reaction),
    reactedAt: timesOfPeople(fields.reactedAt),
    isUnreacted: flag(fields.isUnreacted),
    pinned: flag(fields.pinned),
    cameLater: flag(fields.cameLater),
    isUnread: flag(fields.isUnread),
    expireAt: time(fields.expireAt) ?? envelopeExpiry(body),
    recalled: flag(fields.recalled),
    isEdited: flag(fields.isEdited),
    editedAt: time(fields.editedAt),
    editHistory: readList(fields.editHistory, MAX_EARLIER_VERSIONS_OF_MESSAGE, version),
  } satisfies { [F in keyof Required<Omit<StoredMessage, 'reported' | 'isChangeWaiting'>>]: ChatMessage[F] };
}
