/*
 * Plays through one story with four clients on a real gateway, where each step builds on the lists
 * that the earlier ones set. Live events and the answers to `ListOnline` are both checked. A
 * second gateway then continues from the stored data, to show how an absence ages.
 */
import { expect, test } from 'vitest';
import type { Did, PresenceMode } from '../src/foundation/records';
import { asIfKilled, runGateway, temporaryFolder } from './testing/runGateway';
import { connectTestClient, type TestClient } from './testing/testClient';

const show = (client: TestClient, mode: PresenceMode, allow: Did[]) =>
  client.send({ action: 'Presence', data: { mode, allow } });
const list = async (client: TestClient) => {
  client.send({ action: 'ListOnline' });
  const { peers, presence } = await client.next('ONLINE_PEERS');
  return { peers, presence };
};

test('only those see a person whom that person allows, in the way the mode says', async () => {
  const dataDir = temporaryFolder();
  const gateway = await runGateway({ dataDir });
  const people = await Promise.all([1, 2, 3, 4].map(() => connectTestClient(gateway.origin)));
  const [ann, bob, fay, eve] = people as [TestClient, TestClient, TestClient, TestClient];
  show(ann, 'mutual', [bob.did, fay.did]);
  show(eve, 'mutual', [ann.did, bob.did]);
  await Promise.all([ann, eve].map((client) => client.receipt()));
  // Bob has not said yet how he wants to be seen.
  expect(await list(ann)).toEqual({ peers: [], presence: [] });
  // Written in capitals, Ann's id must still match her, or the two would not count as friends.
  show(bob, 'mutual', [ann.did.toUpperCase()]);
  show(fay, 'fuzzy', [ann.did]);
  expect((await ann.next('PEER_ONLINE')).did).toBe(bob.did);
  // Ann gets no event about somebody "fuzzy", so Fay's own receipt is awaited instead.
  await fay.receipt();
  expect(await list(ann)).toEqual({
    peers: [bob.did],
    presence: expect.arrayContaining([
      { did: bob.did, state: 'online' },
      { did: fay.did, state: '1h' },
    ]),
  });
  // Eve allows others, but nobody allows her back.
  expect((await list(eve)).peers).toEqual([]);
  expect((await list(bob)).peers).toEqual([ann.did]);

  // Ann stays connected here, yet to Bob this must look the same as leaving.
  show(ann, 'hidden', []);
  expect((await bob.next('PEER_OFFLINE')).did).toBe(ann.did);
  show(ann, 'mutual', [bob.did]);
  expect((await bob.next('PEER_ONLINE')).did).toBe(ann.did);
  await ann.close();
  expect((await bob.next('PEER_OFFLINE')).did).toBe(ann.did);

  await bob.receipt();
  const later = await runGateway({ dataDir: asIfKilled(dataDir) });
  const reader = await connectTestClient(later.origin, { identity: bob.identity });
  // The hours add up: Ann has been away for about 0, 2, 26 and 74 hours. At 72 she drops out of
  // the list.
  for (const [hours, states] of [
    [0, ['1h']],
    [2, ['today']],
    [24, ['3d']],
    [48, []],
  ] as const) {
    later.advance(hours * 3_600_000);
    const again = await connectTestClient(later.origin, { identity: reader.identity });
    expect((await list(again)).presence?.map(({ state }) => state)).toEqual(states);
  }
});
