/** Disappearing messages: the timers to choose from, when each message expires, and the texts about it. */
import { readWhole } from './readers';
import type { ChatMessage, Conversations, MessageStatus } from './records';
import { translate } from './translate';

/** The timers for disappearing messages, in seconds. 0 means off. */
export const EXPIRE_TIMER_OPTIONS = [0, 30, 300, 3_600, 86_400, 604_800] as const;
export const MAX_EXPIRE_SECONDS = 604_800;

/** Reads a timer for disappearing messages, in seconds. 0 (off) for invalid values. */
export const clampExpireSeconds = (value: unknown): number =>
  Math.min(MAX_EXPIRE_SECONDS, Math.max(0, readWhole(value) ?? 0));

/** When an outgoing message expires. Undefined if the timer is off. */
export function expireAtFromTtl(ttlSec: unknown, now: number): number | undefined {
  const seconds = clampExpireSeconds(ttlSec);
  return seconds ? now + seconds * 1_000 : undefined;
}

type Disappearing = { expireAt?: number; status?: MessageStatus };

/** Whether a message has left its writer's device. False while it waits, and if it could not be sent. */
export const hasBeenSent = ({ status }: Disappearing): boolean => status !== 'sending' && status !== 'failed';

/** When a message expires. Never for messages that have not been sent yet, because the timer starts when they are. */
const expiryTimeOf = (message: Disappearing): number =>
  hasBeenSent(message) ? (message.expireAt ?? Number.POSITIVE_INFINITY) : Number.POSITIVE_INFINITY;

export const hasExpired = (message: Disappearing, now: number): boolean => expiryTimeOf(message) <= now;

export const dropExpiredMessages = <M extends Disappearing>(messages: readonly M[], now: number): M[] =>
  messages.filter((message) => !hasExpired(message, now));

/** A cache: the next message to expire in each conversation, or null if none does. */
const nextToExpireCache = new WeakMap<Conversations[string], ChatMessage | null>();

/** The next message to expire in a conversation, or null. */
export function nextToExpire(messages: Conversations[string]): ChatMessage | null {
  let next = nextToExpireCache.get(messages);
  if (next === undefined) {
    next = null;
    for (const message of messages) if (expiryTimeOf(message) < expiryTimeOf(next ?? {})) next = message;
    nextToExpireCache.set(messages, next);
  }
  return next;
}

/** Removes expired messages from all conversations. Conversations without expired messages stay the same objects. */
export function withoutExpired(conversations: Conversations, now: number): Conversations {
  const due = Object.entries(conversations).filter(([, messages]) => expiryTimeOf(nextToExpire(messages) ?? {}) <= now);
  if (!due.length) return conversations;
  return {
    ...conversations,
    ...Object.fromEntries(due.map(([did, messages]) => [did, dropExpiredMessages(messages, now)])),
  };
}

export function expireDurationLabel(seconds: number): string {
  if (seconds <= 0) return translate('expire.off');
  if (seconds < 60) return translate('expire.sec', { n: Math.round(seconds) });
  if (seconds < 3_600) return translate('expire.min', { n: Math.round(seconds / 60) });
  if (seconds < 86_400) return translate('expire.hour', { n: Math.round(seconds / 3_600) });
  const days = Math.round(seconds / 86_400);
  return days === 1 ? translate('expire.day') : translate('expire.days', { n: days });
}

/** The notice that says who changed the timer for disappearing messages, and to what. */
export function expireNoticeText(seconds: number, byPeer: boolean, isGroup = false): string {
  const who = `${isGroup ? 'Group' : ''}${byPeer ? 'Peer' : 'Self'}` as const;
  return seconds <= 0
    ? translate(`expire.off${who}`)
    : translate(`expire.on${who}`, { label: expireDurationLabel(seconds) });
}

export type CountdownInfo = { remainingSec: number; label: string; level: 'calm' | 'urgent' | 'imminent' };

/** The time until a message expires, rounded up: 61 seconds show as "2m". */
export function getCountdownInfo(expireAt: number, now: number): CountdownInfo {
  const remainingSec = Math.ceil(Math.max(0, expireAt - now) / 1_000);
  const label =
    remainingSec < 60
      ? `${remainingSec}s`
      : remainingSec < 3_600
        ? `${Math.ceil(remainingSec / 60)}m`
        : remainingSec < 86_400
          ? `${Math.ceil(remainingSec / 3_600)}h`
          : `${Math.ceil(remainingSec / 86_400)}d`;
  return { remainingSec, label, level: remainingSec <= 10 ? 'imminent' : remainingSec <= 60 ? 'urgent' : 'calm' };
}
