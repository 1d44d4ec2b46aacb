import { expect, test } from 'vitest';
import {
  clampExpireSeconds,
  dropExpiredMessages,
  expireAtFromTtl,
  expireDurationLabel,
  expireNoticeText,
  withoutExpired,
} from './expiry';
import type { Conversations } from './records';
import { setLocale } from './translate';

test('the timer for disappearing messages is at most a week, and off for invalid values', () => {
  const given = [-5, 30.9, 604_800, 1_000_000, Number.NaN, '60', undefined];
  expect(given.map(clampExpireSeconds)).toEqual([0, 30, 604_800, 604_800, 0, 0, 0]);
  expect([expireAtFromTtl(30, 1_000), expireAtFromTtl(0, 1_000)]).toEqual([31_000, undefined]);
  const here = (['sending', 'failed'] as const).map((status) => ({ expireAt: 5, status }));
  expect(dropExpiredMessages([{ expireAt: 5 }, { expireAt: 6 }, ...here, {}], 5)).toEqual([
    { expireAt: 6 },
    ...here,
    {},
  ]);
});

test('removing expired messages does not change conversations that have none', () => {
  const all = { a: [{ id: 1, expireAt: 5 }, { id: 2 }], b: [{ id: 3, expireAt: 6 }] } as unknown as Conversations;
  expect(withoutExpired(all, 4)).toBe(all);
  const later = withoutExpired(all, 5);
  expect(later).toEqual({ a: [{ id: 2 }], b: all.b });
  expect(later.b).toBe(all.b);
});

test('the timer for disappearing messages is shown in a fitting unit, such as minutes or days', () => {
  setLocale('en');
  expect([0, 30, 300, 3_600, 604_800].map(expireDurationLabel)).toEqual(['Off', '30 sec', '5 min', '1 hr', '7 days']);
  expect(expireNoticeText(30, false)).toContain('30 sec');
  const notices = [0, 30].flatMap((seconds) =>
    [true, false].flatMap((byPeer) => [true, false].map((group) => expireNoticeText(seconds, byPeer, group))),
  );
  expect(new Set(notices).size).toBe(8);
});
