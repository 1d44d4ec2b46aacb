import { expect, test } from 'vitest';
import { T } from '../testing/fixtures';
import { createReplayGuard, MAX_FUTURE_SKEW_MS, MAX_PAST_SKEW_MS } from './replayGuard';

const cases: [what: string, envelope: object, expected: string][] = [
  ['one of this moment', { id: 'a', ts: T }, 'accepted'],
  ['mail that waited', { id: 'a', ts: T - 86_400_000 }, 'accepted'],
  ['mail of a sender whose clock is fast', { id: 'a', timestamp: T + 86_400_000 }, 'accepted'],
  ['a call of seven minutes ago', { id: 'a', kind: 'call', ts: T - MAX_PAST_SKEW_MS }, 'accepted'],
  ['an older call', { id: 'a', kind: 'call', ts: T - MAX_PAST_SKEW_MS - 1 }, 'timestamp_skew_past'],
  ['a call from the future', { id: 'a', kind: 'call', ts: T + MAX_FUTURE_SKEW_MS + 1 }, 'timestamp_skew_future'],
  ['a repeat', { id: 'seen' }, 'duplicate_id'],
  ['one without an id', {}, 'accepted'],
];

test.each(cases)('%s', (_what, envelope, expected) => {
  const guard = createReplayGuard(() => T);
  guard.check('seen', T);
  const verdict = guard.checkEnvelope(envelope);
  expect(verdict.accepted ? 'accepted' : verdict.reason).toBe(expected);
});

test('nobody uses up the id of somebody else’s envelope', () => {
  const guard = createReplayGuard(() => T);
  const verdicts = ['eve', 'ann', 'ann'].map((sender_did) => guard.checkEnvelope({ sender_did, id: 'a' }).accepted);
  expect(verdicts).toEqual([true, true, false]);
});

test('an id is remembered for seven minutes, unless what came with it failed', () => {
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
