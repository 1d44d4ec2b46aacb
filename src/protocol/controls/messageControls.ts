/**
 * Signals about messages: delivered, read, being typed, reacted to, unsent and edited. Also the signals about profiles and about the timer
 * for disappearing messages.
 */
import { clampExpireSeconds } from '../../foundation/expiry';
import { readNickname } from '../../foundation/nickname';
import {
  type Fields,
  readBoolean,
  readDid,
  readGroupId,
  readList,
  readText,
  readTime,
  readTrimmed,
  readWhole,
} from '../../foundation/readers';
import type { Did, GroupId, MediaDescriptor, MessageId, Time } from '../../foundation/records';
import { readMediaDescriptor } from '../media';
import { PROTOCOL_VERSION } from '../protocolVersion';
import { encodeControl } from './encodeControl';

/** The maximum length of an edited text. Longer messages cannot be edited. */
export const MAX_EDITED_MESSAGE_LENGTH = 4_000;
const REACTION_EMOJI_CUT_TO_LENGTH = 16;

/**
 * A range of message ids in which messages of one writer are missing, because they never arrived. The ids are greater than `after` and at
 * most `last`.
 */
export type Gap = readonly [after: MessageId, last: MessageId];

export const isInGap = (gaps: readonly Gap[] | undefined, id: MessageId): boolean =>
  gaps?.some(([after, last]) => id > after && id <= last) ?? false;

export function readGap(value: unknown): Gap | null {
  const [after, last] = readList(value, 2, readTime) ?? [];
  return after === undefined || last === undefined ? null : [after, last];
}

/** A receipt contains several lists of message ids or id ranges. Each list can have this many entries. */
const MAX_IDS_OR_ID_RANGES_PER_LIST_IN_RECEIPT = 100;
const encodeMissing = (gaps: readonly Gap[]) => ({ m: gaps.length ? gaps : undefined });
const readMissing = ({ m }: Fields): Gap[] | undefined =>
  readList(m, MAX_IDS_OR_ID_RANGES_PER_LIST_IN_RECEIPT, readGap);

/**
 * Messages that a read receipt does not cover. `missing`: messages that never arrived. `unseen`: ids of the latest messages that arrived
 * while their writer was blocked. `stretches`: id ranges of older messages that arrived while their writer was blocked, and of messages
 * that arrived only after later ones had been read.
 */
export type ReceiptExceptions = { missing?: readonly Gap[]; unseen?: readonly MessageId[]; stretches?: readonly Gap[] };

/** Encodes a read receipt. All messages up to and including `upTo` were read, except those listed. */
export const encodeReceiptControl = (
  upTo: MessageId,
  groupId?: GroupId,
  { missing = [], unseen = [], stretches = [] }: ReceiptExceptions = {},
): string =>
  encodeControl('receipt', {
    upTo,
    gid: groupId || undefined,
    ...encodeMissing(missing),
    u: unseen.length ? unseen : undefined,
    n: stretches.length ? stretches : undefined,
  });

export function parseReceipt(
  fields: Fields,
): ({ kind: 'receipt'; upTo: MessageId; groupId?: GroupId } & ReceiptExceptions) | null {
  const upTo = readTime(fields.upTo);
  if (upTo === undefined) return null;
  const unseen = readList(fields.u, MAX_IDS_OR_ID_RANGES_PER_LIST_IN_RECEIPT, readTime);
  const groupId = readGroupId(fields.gid);
  if (readTrimmed(fields.gid) && !groupId) return null;
  const stretches = readList(fields.n, MAX_IDS_OR_ID_RANGES_PER_LIST_IN_RECEIPT, readGap);
  return { kind: 'receipt', upTo, groupId, missing: readMissing(fields), unseen, stretches };
}

export const encodeDeliveredControl = (upTo: MessageId, missing: readonly Gap[] = []): string =>
  encodeControl('delivered', { upTo: Math.floor(upTo), ...encodeMissing(missing) });

export function parseDelivered(fields: Fields): { kind: 'delivered'; upTo: MessageId; missing?: Gap[] } | null {
  const upTo = readTime(fields.upTo);
  return upTo === undefined ? null : { kind: 'delivered', upTo, missing: readMissing(fields) };
}

/**
 * Tells a reader who has reported missing messages that nothing more will come for these id ranges. `lost`: the latest of these messages
 * that was sent once, but is no longer on the writer's device.
 */
export const encodeGapClosedControl = (gaps: readonly Gap[], groupId?: GroupId, lost?: MessageId): string =>
  encodeControl('gap_closed', { ...encodeMissing(gaps), gid: groupId || undefined, l: lost });

export function parseGapClosed(
  fields: Fields,
): { kind: 'gap_closed'; gaps: readonly Gap[]; groupId?: GroupId; lost?: MessageId } | null {
  const groupId = readGroupId(fields.gid);
  if (readTrimmed(fields.gid) && !groupId) return null;
  return { kind: 'gap_closed', gaps: readMissing(fields) ?? [], groupId, lost: readTime(fields.l) };
}

export const encodeTypingControl = (active: boolean): string => encodeControl('typing', { active });

export function parseTyping(fields: Fields) {
  const active = readBoolean(fields.active);
  return active === undefined ? null : { kind: 'typing' as const, active };
}

/**
 * Encodes a reaction to a message; an empty `emoji` removes it. `author` is the message's writer, because messages of different people can
 * have the same id. `chosenAt`: when the user chose the reaction. The latest one counts, whichever arrives last.
 */
export const encodeReactionControl = (msgId: MessageId, emoji: string, author?: Did, chosenAt?: Time): string =>
  encodeControl('react', {
    mid: Math.floor(msgId),
    e: emoji.slice(0, REACTION_EMOJI_CUT_TO_LENGTH),
    by: author,
    at: chosenAt,
  });

export function parseReaction(
  fields: Fields,
): { kind: 'react'; msgId: MessageId; emoji: string; author?: Did; chosenAt?: Time } | null {
  const msgId = readTime(fields.mid);
  if (msgId === undefined) return null;
  const emoji = readText(fields.e, REACTION_EMOJI_CUT_TO_LENGTH) ?? '';
  return { kind: 'react', msgId, emoji, author: readDid(fields.by), chosenAt: readTime(fields.at) };
}

/**
 * Sets after how many seconds messages disappear; 0 means never. If both people change it while offline, the later
 * `setAt` counts.
 */
export const encodeExpireControl = (ttlSec: number, setAt?: MessageId): string =>
  encodeControl('expire', { ttl: clampExpireSeconds(ttlSec), at: setAt });

export function parseExpire(fields: Fields): { kind: 'expire'; ttlSec: number; setAt?: MessageId } | null {
  const ttl = readWhole(fields.ttl);
  return ttl === undefined
    ? null
    : { kind: 'expire', ttlSec: clampExpireSeconds(ttl), setAt: readTime(fields.at) || undefined };
}

/**
 * Encodes the user's profile for their friends. `v` is the protocol version of this app. So after an update with a newer version, the
 * signal differs from the last one, and is sent to friends again. Their apps answer with their own profile.
 */
export const encodeProfileControl = (nickname: string, avatar?: MediaDescriptor | null): string =>
  encodeControl('profile', {
    n: readNickname(nickname) ?? 'QuorUser',
    av: avatar?.type === 'media_v1' && avatar.cid && avatar.key && avatar.iv ? avatar : undefined,
    v: PROTOCOL_VERSION,
  });

export function parseProfile(fields: Fields): { kind: 'profile'; nickname: string; avatar?: MediaDescriptor } | null {
  const nickname = readNickname(fields.n);
  return nickname ? { kind: 'profile', nickname, avatar: readMediaDescriptor(fields.av) ?? undefined } : null;
}

export const encodeRecallControl = (msgId: MessageId, madeAt?: Time): string =>
  encodeControl('recall', { mid: Math.floor(msgId), at: madeAt && Math.floor(madeAt) });

export function parseRecall(fields: Fields) {
  const [msgId, madeAt] = [readTime(fields.mid), readTime(fields.at)];
  return msgId === undefined ? null : { kind: 'recall' as const, msgId, ...(madeAt && { madeAt }) };
}

export const encodeEditControl = (msgId: MessageId, newText: string, editedAt = Date.now()): string =>
  encodeControl('edit', {
    mid: Math.floor(msgId),
    t: newText.slice(0, MAX_EDITED_MESSAGE_LENGTH),
    at: Math.floor(editedAt),
  });

export function parseEdit(fields: Fields) {
  const [msgId, newText] = [readTime(fields.mid), readText(fields.t, MAX_EDITED_MESSAGE_LENGTH)];
  if (msgId === undefined || newText === undefined) return null;
  return { kind: 'edit' as const, msgId, newText, editedAt: readTime(fields.at) ?? Date.now() };
}
