import { expect, inject, test } from 'vitest';
import type { Did, PresenceMode, PresenceState } from '../../src/foundation/records';
import { asIfKilled, runGateway, runSiblings, temporaryFolder } from '../testing/runGateway';
import { connectTestClient, createTestIdentity, type TestClient } from '../testing/testClient';

/** Friends see immediately when somebody with the mode "fuzzy" comes online: the random delay is 0. */
const atOnce = { random: () => 0 };
/**
 * Tells the gateway who the person's friends are, and in which mode they see whether the person is online. In the mode "hidden", no friend
 * sees it.
 */
const show = (client: TestClient, mode: PresenceMode, friends: Did[]) =>
  client.send({
    action: 'Presence',
    data: mode === 'hidden' ? { mode, allow: [], friends } : { mode, allow: friends, friends: [] },
  });
const list = async (client: TestClient) => {
  client.send({ action: 'ListOnline' });
  const { peers, presence } = await client.next('ONLINE_PEERS');
  return { peers, presence };
};

test('only people whom a person allows can see when that person is online, and only as precisely as the presence mode says', async () => {
  const dataDir = temporaryFolder();
  const gateway = await runGateway({ dataDir, ...atOnce });
  const people = await Promise.all([1, 2, 3, 4].map(() => connectTestClient(gateway.origin)));
  const [ann, bob, fay, eve] = people as [TestClient, TestClient, TestClient, TestClient];
  show(ann, 'mutual', [bob.did, fay.did]);
  show(eve, 'mutual', [ann.did, bob.did]);
  await Promise.all([ann, eve].map((client) => client.receipt()));
  // Bob has not told the gateway yet who may see that he is online, so Ann does not see it.
  expect(await list(ann)).toEqual({ peers: [], presence: [] });
  show(bob, 'mutual', [ann.did.toUpperCase()]);
  show(fay, 'fuzzy', [ann.did]);
  expect((await ann.next('PEER_ONLINE')).did).toBe(bob.did);
  await expect
    .poll(() => list(ann))
    .toEqual({
      peers: [bob.did],
      presence: expect.arrayContaining([
        { did: bob.did, state: 'online' },
        { did: fay.did, state: '1h' },
      ]),
    });
  // Eve has allowed Ann and Bob to see when she is online. They have not allowed it to her, so nobody is in her list.
  expect((await list(eve)).peers).toEqual([]);
  expect((await list(bob)).peers).toEqual([ann.did]);

  show(ann, 'hidden', []);
  expect((await bob.next('PEER_OFFLINE')).did).toBe(ann.did);
  show(ann, 'mutual', [bob.did]);
  expect((await bob.next('PEER_ONLINE')).did).toBe(ann.did);
  await ann.close();
  expect((await bob.next('PEER_OFFLINE')).did).toBe(ann.did);

  await bob.receipt();
  const later = await runGateway({ dataDir: asIfKilled(dataDir), ...atOnce });
  const reader = await connectTestClient(later.origin, { identity: bob.identity });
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

test('with the presence mode "fuzzy", friends do not learn the minute in which a person comes or goes', async () => {
  const MINUTE_MS = 60_000;
  const gateway = await runGateway({ random: () => 0.5 });
  const [ann, fay] = await Promise.all([connectTestClient(gateway.origin), connectTestClient(gateway.origin)]);
  show(ann, 'mutual', [fay.did]);
  await ann.receipt();
  /** Moves the clock by this many minutes. Returns how Fay's presence then appears to Ann. */
  const after = async (minutes: number) => {
    await gateway.advance(minutes * MINUTE_MS);
    return (await list(ann)).presence?.[0]?.state;
  };
  const becomes = (state: string) => expect.poll(() => after(0)).toBe(state);
  async function come() {
    const client = await connectTestClient(gateway.origin, { identity: fay.identity });
    show(client, 'fuzzy', [ann.did]);
    await client.receipt();
    return client;
  }
  /** Disconnects Fay. Resolves when the gateway has stored when she was last online. */
  async function leave(client: TestClient) {
    const lastSeen = async () => {
      const rows = await gateway.store.query<{ last_seen: number }>(
        'SELECT last_seen FROM presence WHERE did = ?',
        fay.did,
      );
      return rows[0]?.last_seen;
    };
    const before = await lastSeen();
    await client.close();
    await expect.poll(lastSeen).not.toBe(before);
  }
  await fay.close();
  const first = await come();
  expect(await after(29)).toBe(undefined);
  await after(2);
  await becomes('1h');
  await leave(first);
  // Fay appears as seen "within an hour" for a random time of less than an hour. So Ann cannot calculate when Fay has left.
  expect(await after(34)).toBe('1h');
  expect(await after(2)).toBe('today');

  const second = await come();
  expect(await after(20)).toBe('today');
  // Friends see only after a random delay that Fay has come online. She leaves before that, and still appears as seen "within an hour" when
  // the delay ends.
  await second.close();
  expect(await after(9)).toBe('today');
  await after(2);
  await becomes('1h');
  const third = await come();
  expect(await after(0)).toBe('1h');
  await third.close();
});

test('a person who disconnects while their list of friends is still being written does not appear as online', async () => {
  const gateway = await runGateway();
  const [ann, bob] = (await Promise.all([1, 2].map(() => connectTestClient(gateway.origin)))) as [
    TestClient,
    TestClient,
  ];
  show(bob, 'mutual', [ann.did]);
  await bob.receipt();
  const strangers = Array.from({ length: 4_000 }, (_, i) => `did:quor:${String(i).padStart(32, '0')}`);
  show(ann, 'mutual', [bob.did, ...strangers]);
  await ann.close();
  await expect.poll(() => list(bob)).toEqual({ peers: [], presence: [{ did: ann.did, state: '1h' }] });
});

test('after random changes by five people, each of them sees of the others’ presence exactly what these allow', async () => {
  // With PostgreSQL, there are three gateways, and people connect to any of them.
  const gateways = inject('postgresUrl') ? await runSiblings(3, atOnce) : [await runGateway(atOnce)];
  const seed = Number(process.env.SEED ?? 1);
  let state = seed;
  const random = (below: number) => {
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648;
    return Math.floor((state / 2_147_483_648) * below);
  };
  type Person = {
    identity: ReturnType<typeof createTestIdentity>;
    client?: TestClient;
    mode?: PresenceMode;
    isShown: boolean;
    allows: Set<Did>;
    /** The people whom this person sees online: those from the last list that the gateway has sent, with all later events applied. */
    online: Set<Did>;
    heard: number;
  };
  const people = Array.from(
    { length: 5 },
    (): Person => ({ identity: createTestIdentity(), isShown: false, allows: new Set(), online: new Set(), heard: 0 }),
  );
  const sight = (who: Person, by: Person): PresenceState | undefined => {
    const [did, viewer] = [who.identity.did, by.identity.did];
    if (who === by || !who.allows.has(viewer) || !who.mode) return undefined;
    if (who.mode === 'mutual' && !by.allows.has(did)) return undefined;
    return who.mode === 'mutual' && who.isShown ? 'online' : '1h';
  };

  for (let step = 0; step < 80; step++) {
    const one = people[random(people.length)]!;
    const act = random(5);
    const what = `seed ${seed}, step ${step}, act ${act}`;
    if (!one.client) {
      one.client = await connectTestClient(gateways[random(gateways.length)]!.origin, { identity: one.identity });
    } else if (act === 0) {
      for (const gateway of gateways) gateway.cut(one.identity.did);
      await one.client.closed;
      Object.assign(one, { client: undefined, isShown: false, heard: 0 });
    } else {
      one.mode = (['mutual', 'mutual', 'fuzzy', 'hidden'] as const)[random(4)]!;
      one.isShown = true;
      const friends = people.filter((other) => other !== one && random(3)).map(({ identity }) => identity.did);
      one.allows = new Set(one.mode === 'hidden' ? [] : friends);
      show(one.client, one.mode, friends);
      await one.client.receipt();
    }
    for (const viewer of people) {
      if (!viewer.client) continue;
      const expected = people.flatMap((other) => {
        const seen = sight(other, viewer);
        return seen ? [{ did: other.identity.did, state: seen }] : [];
      });
      const sorted = (entries: typeof expected) => [...entries].sort((a, b) => a.did.localeCompare(b.did));
      let peers: Did[] = [];
      const look = async () => {
        const seen = await list(viewer.client!);
        peers = seen.peers;
        return sorted(seen.presence!);
      };
      // After a person has changed their presence settings, it takes the gateway a moment to update what others see. So this requests the
      // viewer's list again until it is right.
      await expect.poll(look, { message: what, interval: 5 }).toEqual(sorted(expected));
      for (const event of viewer.client.events.slice(viewer.heard)) {
        if (event.event === 'PEER_ONLINE') viewer.online.add(event.did);
        if (event.event === 'PEER_OFFLINE') viewer.online.delete(event.did);
      }
      // The person `one` has just changed their own presence settings. Their app then requests the whole list of online friends, so the
      // gateway need not send it an event for each change.
      if (viewer !== one) expect([...viewer.online].sort(), what).toEqual([...peers].sort());
      viewer.online = new Set(peers);
      viewer.heard = viewer.client.events.length;
    }
  }
});

test('a person who connects does not wait until the long lists of friends of many other people are stored', async () => {
  const gateway = await runGateway({ recordFrames: true });
  const invented = Array.from({ length: 4_000 }, (_, i): Did => `did:quor:${String(i).padStart(32, '0')}`);
  const crowd = [];
  for (let i = 0; i < 30; i++) crowd.push(await connectTestClient(gateway.origin, { localAddress: '127.0.0.66' }));
  const ann = await connectTestClient(gateway.origin);
  let written = 0;
  const all = crowd.map(async (client) => {
    show(client, 'mutual', invented);
    await client.receipt();
    written++;
  });
  const lists = () => gateway.frames.filter(({ action }) => action === 'Presence').length;
  await expect.poll(lists, { interval: 5 }).toBe(crowd.length);
  const before = written;
  show(ann, 'mutual', invented.slice(0, 100));
  await ann.receipt();
  expect(written - before).toBeLessThan((crowd.length - before) / 2);
  await Promise.all(all);
});
