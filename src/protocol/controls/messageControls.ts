/** What people's devices tell each other about messages: read, delivered, being typed, reacted to, unsent, edited. */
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

/** Longest text of an edit; a longer message cannot be edited. */
export const MAX_EDIT_LENGTH = 4_000;
const MAX_EMOJI_LENGTH = 16;

/** Texts of one writer that never came: all those after the first id, up to the last. */
export type Gap = readonly [after: MessageId, last: MessageId];

export const isInGap = (gaps: readonly Gap[] | undefined, id: MessageId): boolean =>
  gaps?.some(([after, last]) => id > after && id <= last) ?? false;

export function readGap(value: unknown): Gap | null {
  const [after, last] = readList(value, 2, readTime) ?? [];
  return after === undefined || last === undefined ? null : [after, last];
}

/** More than anybody names. */
const MOST_MISSING = 100;
const encodeMissing = (gaps: readonly Gap[]) => ({ m: gaps.length ? gaps : undefined });
const readMissing = ({ m }: Fields): Gap[] | undefined => readList(m, MOST_MISSING, readGap);

/**
 * What a receipt does not cover. `missing`: texts that never came. `unseen`: the latest texts that came while their writer was blocked.
 * `stretches`: older ones of these, and texts that came only after later ones had been read.
 */
export type Uncovered = { missing?: readonly Gap[]; unseen?: readonly MessageId[]; stretches?: readonly Gap[] };

/** Everything else up to and including `upTo` was read. */
export const encodeReceiptControl = (
  upTo: MessageId,
  groupId?: GroupId,
  { missing = [], unseen = [], stretches = [] }: Uncovered = {},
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
): ({ kind: 'receipt'; upTo: MessageId; groupId?: GroupId } & Uncovered) | null {
  const upTo = readTime(fields.upTo);
  if (upTo === undefined) return null;
  const unseen = readList(fields.u, MOST_MISSING, readTime);
  const groupId = readGroupId(fields.gid);
  if (readTrimmed(fields.gid) && !groupId) return null;
  const stretches = readList(fields.n, MOST_MISSING, readGap);
  return { kind: 'receipt', upTo, groupId, missing: readMissing(fields), unseen, stretches };
}

export const encodeDeliveredControl = (upTo: MessageId, missing: readonly Gap[] = []): string =>
  encodeControl('delivered', { upTo: Math.floor(upTo), ...encodeMissing(missing) });

export function parseDelivered(fields: Fields): { kind: 'delivered'; upTo: MessageId; missing?: Gap[] } | null {
  const upTo = readTime(fields.upTo);
  return upTo === undefined ? null : { kind: 'delivered', upTo, missing: readMissing(fields) };
}

/**
 * The answer to gaps of a receipt: the sender's app has no more texts for them. `lost` is the last one that it should have, and has not.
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

/** The empty text withdraws the reaction. `author` is who wrote the message: others may bear the same id. */
export const encodeReactionControl = (msgId: MessageId, emoji: string, author?: Did): string =>
  encodeControl('react', { mid: Math.floor(msgId), e: emoji.slice(0, MAX_EMOJI_LENGTH), by: author });

export function parseReaction(fields: Fields): { kind: 'react'; msgId: MessageId; emoji: string; author?: Did } | null {
  const msgId = readTime(fields.mid);
  if (msgId === undefined) return null;
  return { kind: 'react', msgId, emoji: readText(fields.e, MAX_EMOJI_LENGTH) ?? '', author: readDid(fields.by) };
}

/** 0 switches disappearing messages off. `setAt` decides when both sides choose without a connection. */
export const encodeExpireControl = (ttlSec: number, setAt?: MessageId): string =>
  encodeControl('expire', { ttl: clampExpireSeconds(ttlSec), at: setAt });

export function parseExpire(fields: Fields): { kind: 'expire'; ttlSec: number; setAt?: MessageId } | null {
  const ttl = readWhole(fields.ttl);
  return ttl === undefined
    ? null
    : { kind: 'expire', ttlSec: clampExpireSeconds(ttl), setAt: readTime(fields.at) || undefined };
}

/**
 * `v` tells friends what this app understands. They hear it after each update, since the text is another one then, and answer with their
 * own profile.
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
    t: newText.slice(0, MAX_EDIT_LENGTH),
    at: Math.floor(editedAt),
  });

export function parseEdit(fields: Fields) {
  const [msgId, newText] = [readTime(fields.mid), readText(fields.t, MAX_EDIT_LENGTH)];
  if (msgId === undefined || newText === undefined) return null;
  return { kind: 'edit' as const, msgId, newText, editedAt: readTime(fields.at) ?? Date.now() };
}
