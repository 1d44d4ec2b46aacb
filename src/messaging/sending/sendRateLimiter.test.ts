import { expect, test } from 'vitest';
import { BEA, CAL, T } from '../testing/fixtures';
import { createSendRateLimiter } from './sendRateLimiter';

test('after five messages in a short time the user has to pause, and refused messages do not count', () => {
  const limiter = createSendRateLimiter();
  for (let i = 0; i < 5; i++) {
    expect(limiter.canSendMessage(BEA, `${i}`, 0, T + i)).toEqual({ allowed: true });
    limiter.recordSentMessage(BEA, `${i}`, T + i);
  }
  const refused = (retryAfterMs: number) => ({ allowed: false, reason: 'rate_limited', retryAfterMs });
  expect(limiter.canSendMessage(CAL, 'x', 0, T + 500)).toEqual(refused(2_000));
  expect(limiter.canSendMessage(CAL, 'x', 0, T + 1_500)).toEqual(refused(1_000));
  expect(limiter.getCooldownMs(T + 1_500)).toBe(1_000);
  expect(limiter.canSendMessage(CAL, 'x', 0, T + 2_505)).toEqual({ allowed: true });
  limiter.reset();
  expect(limiter.canSendMessage(BEA, '4', 0, T + 5)).toEqual({ allowed: true });
});

test('a user who sets the clock back by an hour can go on writing', () => {
  const limiter = createSendRateLimiter();
  for (let i = 0; i < 5; i++) limiter.recordSentMessage(BEA, `${i}`, T + i);
  expect(limiter.canSendMessage(BEA, 'x', 0, T + 5).allowed).toBe(false);
  expect(limiter.canSendMessage(BEA, '4', 0, T - 3_600_000)).toEqual({ allowed: true });
});

test('a message is refused if the same text went to the same chat within two seconds, or if the queue to the gateway is full', () => {
  const limiter = createSendRateLimiter();
  limiter.recordSentMessage(BEA, 'hi', T);
  const duplicate = { allowed: false, reason: 'duplicate_blocked', retryAfterMs: 500 };
  expect(limiter.canSendMessage(BEA.toUpperCase(), ' hi ', 0, T + 1_500)).toEqual(duplicate);
  expect(limiter.canSendMessage(BEA, 'Hi', 0, T + 1_500).allowed).toBe(true);
  expect(limiter.canSendMessage(CAL, 'hi', 0, T + 1_500).allowed).toBe(true);
  expect(limiter.canSendMessage(BEA, 'hi', 50, T)).toMatchObject({ reason: 'outbox_saturated', retryAfterMs: 3_000 });
});
