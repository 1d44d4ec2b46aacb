/**
 * Limits how fast the user can send messages: the same text cannot be sent twice within two seconds, and after several messages in a short
 * time there is a pause. Without this, a key that is stuck could send hundreds of messages.
 */
import { sha256Hex } from '../../foundation/bytes';
import { normalizeDid } from '../../foundation/did';
import type { Did } from '../../foundation/records';

export const SEND_RATE_LIMIT_CONFIG = {
  maxMessagesPerWindow: 5,
  windowMs: 2_500,
  /** How long the user has to pause after too many messages in a short time. */
  cooldownMs: 2_000,
  minDuplicateIntervalMs: 2_000,
  /** How many frames may wait to be sent to the gateway. If there are more, the user has to wait. */
  maxOutboxCapacity: 50,
};

const MIN_SENDING_TOO_FAST_ERROR_DURATION_MS = 100;
const SENDING_QUEUE_FULL_ERROR_DURATION_MS = 3_000;
const FORGET_OLD_SENDING_TIMES_IF_MORE_THAN = 50;

export type SendRefusal = 'outbox_saturated' | 'rate_limited' | 'duplicate_blocked';
export type SendCheckResult = { allowed: true } | { allowed: false; reason: SendRefusal; retryAfterMs?: number };

export const hashMessageContent = (text: string): string => sha256Hex(text.trim());

const refuse = (reason: SendRefusal, retryAfterMs?: number): SendCheckResult => ({
  allowed: false,
  reason,
  retryAfterMs,
});

export function createSendRateLimiter(config: Partial<typeof SEND_RATE_LIMIT_CONFIG> = {}) {
  const limits = { ...SEND_RATE_LIMIT_CONFIG, ...config };
  let history: { timestamp: number; targetDid: Did; contentHash: string }[] = [];
  let cooldownUntilMs = 0;

  function reset(): void {
    history = [];
    cooldownUntilMs = 0;
  }

  return {
    canSendMessage(did: Did, text: string, pendingCount = 0, now = Date.now()): SendCheckResult {
      // If the clock was set back, forget when the last messages were sent. Otherwise the user would have to wait until the clock shows the
      // old time again.
      if ((history.at(-1)?.timestamp ?? 0) > now) reset();
      if (pendingCount >= limits.maxOutboxCapacity)
        return refuse('outbox_saturated', SENDING_QUEUE_FULL_ERROR_DURATION_MS);
      if (now < cooldownUntilMs)
        return refuse('rate_limited', Math.max(MIN_SENDING_TOO_FAST_ERROR_DURATION_MS, cooldownUntilMs - now));

      const [targetDid, contentHash] = [normalizeDid(did), hashMessageContent(text)];
      const last = history.findLast((sent) => sent.targetDid === targetDid && sent.contentHash === contentHash);
      const untilRepeat = last ? last.timestamp + limits.minDuplicateIntervalMs - now : 0;
      if (untilRepeat > 0)
        return refuse('duplicate_blocked', Math.max(MIN_SENDING_TOO_FAST_ERROR_DURATION_MS, untilRepeat));

      const recent = history.filter((sent) => sent.timestamp >= now - limits.windowMs);
      if (recent.length < limits.maxMessagesPerWindow) return { allowed: true };
      cooldownUntilMs = now + limits.cooldownMs;
      return refuse('rate_limited', limits.cooldownMs);
    },

    recordSentMessage(did: Did, text: string, now = Date.now()): void {
      history.push({ timestamp: now, targetDid: normalizeDid(did), contentHash: hashMessageContent(text) });
      if (history.length > FORGET_OLD_SENDING_TIMES_IF_MORE_THAN)
        history = history.filter((sent) => sent.timestamp >= now - 2 * limits.windowMs);
    },

    getCooldownMs: (now = Date.now()): number => Math.max(0, cooldownUntilMs - now),

    reset,
  };
}

export type SendRateLimiter = ReturnType<typeof createSendRateLimiter>;

declare module '../../foundation/app' {
  interface Services {
    sendRateLimiter: SendRateLimiter;
  }
}
