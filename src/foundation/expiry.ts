/** Disappearing messages: the timers to choose from, when a message goes, and the sentences about it. */
import { readWhole } from './readers';
import type { ChatMessage, Conversations, MessageStatus } from './records';
import { translate } from './translate';

/** 0 is off. */
export const EXPIRE_TIMER_OPTIONS = [0, 30, 300, 3_600, 86_400, 604_800] as const;
export const MAX_EXPIRE_SECONDS = 604_800;

/** 0 for anything that is no time. */
export const clampExpireSeconds = (value: unknown): number =>
  Math.min(MAX_EXPIRE_SECONDS, Math.max(0, readWhole(value) ?? 0));

/** The expiry stamped on an outgoing message. */
export function expireAtFromTtl(ttlSec: unknown, now: number): number | undefined {
  const seconds = clampExpireSeconds(ttlSec);
  return seconds ? now + seconds * 1_000 : undefined;
}

type Disappearing = { expireAt?: number; status?: MessageStatus };

/** What waits or could not be sent stands on its writer's device alone. */
export const hasLeft = ({ status }: Disappearing): boolean => status !== 'sending' && status !== 'failed';

/** The time of a text begins to run when it leaves. */
const endOf = (message: Disappearing): number =>
  hasLeft(message) ? (message.expireAt ?? Number.POSITIVE_INFINITY) : Number.POSITIVE_INFINITY;

export const hasExpired = (message: Disappearing, now: number): boolean => endOf(message) <= now;

export const dropExpiredMessages = <M extends Disappearing>(messages: readonly M[], now: number): M[] =>
  messages.filter((message) => !hasExpired(message, now));

/** Null where none does, per unchanged conversation. */
const knownNext = new WeakMap<Conversations[string], ChatMessage | null>();

/** The message that disappears next. */
export function nextToGo(messages: Conversations[string]): ChatMessage | null {
  let next = knownNext.get(messages);
  if (next === undefined) {
    next = null;
    for (const message of messages) if (endOf(message) < endOf(next ?? {})) next = message;
    knownNext.set(messages, next);
  }
  return next;
}

/** The same for all conversations; those in which nothing is due stay the same lists, and so does the map. */
export function withoutExpired(conversations: Conversations, now: number): Conversations {
  const due = Object.entries(conversations).filter(([, messages]) => endOf(nextToGo(messages) ?? {}) <= now);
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

/** Who changed the timer, and to what. */
export function expireNoticeText(seconds: number, byPeer: boolean, isGroup = false): string {
  const who = `${isGroup ? 'Group' : ''}${byPeer ? 'Peer' : 'Self'}` as const;
  return seconds <= 0
    ? translate(`expire.off${who}`)
    : translate(`expire.on${who}`, { label: expireDurationLabel(seconds) });
}

export type CountdownInfo = { remainingSec: number; label: string; level: 'calm' | 'urgent' | 'imminent' };

/** What is left of a message, rounded up: at 61 s "2m". */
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
