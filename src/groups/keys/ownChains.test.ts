import { expect, test } from 'vitest';
import type { SenderKeyDistribution } from '../../crypto/actions';
import {
  isHeldBy,
  type OwnChains,
  waitingFor,
  wasFor,
  withChain,
  withDue,
  withHanded,
  withoutKeyInUse,
  withSealed,
  withUse,
} from './ownChains';

const DAY_MS = 86_400_000;
const [BOB, CAL] = ['did:quor:b', 'did:quor:c'];
const key = (n: number) => ({ chain_id: `k${n}`, epoch: n }) as unknown as SenderKeyDistribution;
const ids = (chains: OwnChains) => chains.map(({ id }) => id);

/** Adds a key that was used: a message was sent with it to Bob and Cal. Bob has received the key, and Cal has not. */
function withUsed(chains: OwnChains, n: number, now: number): OwnChains {
  const handed = withHanded(withDue(withChain(chains, key(n), now), `k${n}`, [BOB], { after: 0 }), `k${n}`, [BOB]);
  const due = withDue(handed, `k${n}`, [CAL], { isOwed: true, after: 0 });
  return withSealed(withUse(due, `k${n}`, 0), `k${n}`, 'sealed');
}
const used = (from: number, to: number, now: number, chains: OwnChains = []) =>
  Array.from({ length: to - from + 1 }, (_, i) => from + i).reduce((all, n) => withUsed(all, n, now), chains);

test('a replaced group key is remembered with the members who may ask for it, as long as a message may need it', () => {
  let chains = used(1, 8, 0);
  for (const chain of chains) {
    expect([isHeldBy(chain, BOB), isHeldBy(chain, CAL)], chain.id).toEqual([true, false]);
    expect(waitingFor(chain), chain.id).toEqual([CAL]);
  }
  // No message was sent with the keys 9, 10 and 11, so only the last of them is kept.
  for (const n of [9, 10, 11]) chains = withChain(chains, key(n), 20 * DAY_MS);
  expect(ids(chains)).toEqual([...ids(used(1, 8, 0)), 'k11']);
  expect(ids(used(12, 200, 20 * DAY_MS, chains))).toHaveLength(100);
});

test('a user who has left a group still sends members the keys of messages that were written before', () => {
  const left = withoutKeyInUse(withDue(used(1, 2, 0), 'k2', ['did:quor:d'], { after: 0 }), DAY_MS);
  expect(left.map(waitingFor)).toEqual([[CAL], [CAL]]);
  expect(left.every((chain) => isHeldBy(chain, BOB))).toBe(true);
  expect(withoutKeyInUse(left, 2 * DAY_MS)).toBe(left);
});

test('the app knows to which members an old group message was sent', () => {
  const first = withUse(withDue(withChain([], key(1), 0), 'k1', [BOB], { after: 0 }), 'k1', 0);
  const withCal = withDue(first, 'k1', [CAL], { after: 10 });
  // Cal has left the group before the second key was made, so he does not get that key.
  const second = withDue(withChain(withHanded(withCal, 'k1', [BOB, CAL]), key(2), 0), 'k2', [BOB], { after: 20 });
  const chains = withUse(second, 'k2', 20);
  const forThem = (did: string) => [1, 10, 11, 20, 21].filter((takenAt) => wasFor(chains, did, takenAt));
  expect([BOB, CAL, 'did:quor:d'].map(forThem)).toEqual([[1, 10, 11, 20, 21], [11, 20], []]);
});
