import { expect, test } from 'vitest';
import { T } from '../testing/fixtures';
import { createReplayGuard, MAX_FUTURE_SKEW_MS, MAX_PAST_SKEW_MS } from './replayGuard';

const cases: [what: string, envelope: object, expected: string][] = [
  ['an envelope with the current time', { id: 'a', ts: T }, 'accepted'],
  ['a message that waited at the gateway', { id: 'a', ts: T - 86_400_000 }, 'accepted'],
  ['a message by a sender whose clock is fast', { id: 'a', timestamp: T + 86_400_000 }, 'accepted'],
  ['a call signal that is seven minutes old', { id: 'a', kind: 'call', ts: T - MAX_PAST_SKEW_MS }, 'accepted'],
  [
    'a call signal that is more than seven minutes old',
    { id: 'a', kind: 'call', ts: T - MAX_PAST_SKEW_MS - 1 },
    'timestamp_skew_past',
  ],
  ['a call signal from the future', { id: 'a', kind: 'call', ts: T + MAX_FUTURE_SKEW_MS + 1 }, 'timestamp_skew_future'],
  ['an envelope with the id of an earlier one', { id: 'seen' }, 'duplicate_id'],
  ['an envelope without an id', {}, 'accepted'],
];

test.each(cases)(
  'envelopes are refused only if they are duplicates, or call signals with a wrong time: %s',
  (_what, envelope, expected) => {
    const guard = createReplayGuard(() => T);
    guard.check('seen', T);
    const verdict = guard.checkEnvelope(envelope);
    expect(verdict.accepted ? 'accepted' : verdict.reason).toBe(expected);
  },
);

test('nobody can block an envelope of another sender by using its id first', () => {
  const guard = createReplayGuard(() => T);
  const verdicts = ['eve', 'ann', 'ann'].map((sender_did) => guard.checkEnvelope({ sender_did, id: 'a' }).accepted);
  expect(verdicts).toEqual([true, true, false]);
});

test('a duplicate is refused for seven minutes, unless the first envelope failed', () => {
  let now = T;
  const guard = createReplayGuard(() => now);
  const isNew = (id: string) => guard.checkEnvelope({ id }).accepted;
  expect([isNew('a'), isNew('b')]).toEqual([true, true]);
  now += MAX_PAST_SKEW_MS;
  guard.forgetEnvelope({ id: 'b' });
  expect([isNew('a'), isNew('b')]).toEqual([false, true]);
  now += 1;
  expect([isNew('a'), isNew('b')]).toEqual([true, false]);
});
