/** The notices that the app writes into a chat for its own user. They are never sent, and refused if a peer sends one. */
import { MAX_PERSON_NAME_LENGTH_IN_MESSAGES } from '../../foundation/nickname';
import { type Fields, readOneOf, readText, readTrimmed, readWhole } from '../../foundation/readers';
import { encodeControl } from './encodeControl';

/** How a call can have ended. The chat shows this after the call. */
export const CALL_LOG_REASONS = [
  'ended',
  'ended_dur',
  'reject_remote',
  'reject_self',
  'cancel_remote',
  'cancel_self',
  'busy',
  'missed_remote',
  'missed_self',
  'failed',
  'no_answer_remote',
  'unsupported',
  'stale',
  'start_fail',
  'accept_fail',
] as const;
export type CallLogReason = (typeof CALL_LOG_REASONS)[number];
export type CallMode = 'audio' | 'video';
export type CallLog = { reason: CallLogReason; mode?: CallMode; durMs?: number; err?: string };

const CALL_ERROR_CUT_TO_LENGTH = 160;

const readDuration = (value: unknown) => {
  const ms = readWhole(value);
  return ms === undefined ? undefined : Math.max(0, ms);
};

export const encodeCallLogControl = ({ reason, mode, durMs, err }: CallLog): string =>
  encodeControl('call_log', {
    r: reason,
    mode,
    dur: readDuration(durMs),
    err: err?.slice(0, CALL_ERROR_CUT_TO_LENGTH) || undefined,
  });

export function parseCallLog(fields: Fields): ({ kind: 'call_log' } & CallLog) | null {
  const reason = readOneOf(fields.r, CALL_LOG_REASONS);
  if (!reason) return null;
  const mode = readOneOf(fields.mode, ['audio', 'video']);
  const [durMs, err] = [readDuration(fields.dur), readText(fields.err, CALL_ERROR_CUT_TO_LENGTH)];
  return { kind: 'call_log', reason, mode, durMs, err };
}

const REASONS_FOR_ENCRYPTION_NOTICE_IN_CHAT = ['peer', 'auto', 'manual', 'elsewhere', 'soft', 'hard'] as const;
/**
 * Why a chat shows a notice about its encryption. "peer", "auto" and "manual" say who renewed the session: the other person, the app or the
 * user. "elsewhere": a message can only be decrypted on another device of the user. "soft" and "hard" are older values, which the app can
 * still read.
 */
export type SessionNotice = (typeof REASONS_FOR_ENCRYPTION_NOTICE_IN_CHAT)[number];

export const encodeSessionNoticeControl = (variant: SessionNotice): string => encodeControl('sess', { v: variant });

export function parseSessionNotice(fields: Fields) {
  const variant = readOneOf(fields.v, REASONS_FOR_ENCRYPTION_NOTICE_IN_CHAT);
  return variant ? { kind: 'session_notice' as const, variant } : null;
}

export type DecryptScope = 'dm' | 'group';

export const encodeDecryptFailControl = (scope: DecryptScope, hint = false): string =>
  encodeControl('dec_fail', { s: scope, h: hint ? 1 : 0 });

export function parseDecryptFail(fields: Fields) {
  const scope = readOneOf(fields.s, ['dm', 'group']);
  return scope ? { kind: 'decrypt_fail' as const, scope, hint: fields.h === 1 } : null;
}

export const encodePeerOfflineControl = (name: string): string =>
  encodeControl('peer_off', { n: name.trim().slice(0, MAX_PERSON_NAME_LENGTH_IN_MESSAGES) });

export function parsePeerOffline(fields: Fields) {
  const name = readTrimmed(fields.n, MAX_PERSON_NAME_LENGTH_IN_MESSAGES);
  return name ? { kind: 'peer_offline' as const, name } : null;
}

/** A message that arrived without encryption. The app still shows such messages in stored chats, but does not add new ones. */
export function parseLegacyPlain(fields: Fields) {
  const text = readText(fields.t, 4_000);
  return text ? { kind: 'legacy_plain' as const, text } : null;
}
