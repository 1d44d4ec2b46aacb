import { expect, test } from 'vitest';
import type { GroupChange } from '../src/protocol/groups/groupChange';
import { groupIdOf } from '../src/protocol/groups/groupId';
import { commit, founding, link } from './testing/groupCommits';
import { asIfKilled, runGateway, temporaryFolder } from './testing/runGateway';
import { connectTestClient, type TestClient } from './testing/testClient';

const rename = (name: string): GroupChange => ({ kind: 'rename', name });

const log = async (client: TestClient, group_id: string, after_seq = 0) => {
  client.send({ action: 'GroupSync', data: { group_id, after_seq } });
  return client.next('GROUP_SYNC');
};
const received = (client: TestClient) =>
  client.events.flatMap((one) => (one.event === 'GROUP_COMMIT' ? [one.data.seq] : []));

const connect = async (origin: string, count: number) =>
  (await Promise.all(Array.from({ length: count }, () => connectTestClient(origin)))) as never as TestClient[];

test('if members change a group at the same moment, all of them see the changes in the same order, and strangers see none', async () => {
  const dataDir = temporaryFolder();
  let gateway = await runGateway({ dataDir });
  const [ann, bob, eve] = (await connect(gateway.origin, 3)) as [TestClient, TestClient, TestClient];
  const ferns = groupIdOf(ann.did, 'r');
  // The gateway refuses both commits: Eve is not the founder of this group, and a log has to begin with the commit that creates the group.
  await commit(eve, ferns, founding([ann.did]));
  await commit(ann, ferns, rename('Too early'));
  const first = await commit(ann, ferns, founding([bob.did]));
  await bob.next('GROUP_COMMIT');
  await commit(ann, ferns, rename('Mosses'));
  await commit(bob, ferns, { kind: 'leave' }, { as: eve });
  await commit(bob, ferns, rename('Lichens'));
  await commit(eve, ferns, { kind: 'add', dids: [eve.did], names: [''] });
  await Promise.all([ann, bob, eve].map((client) => client.receipt()));
  for (const one of [ann, bob]) await one.next('GROUP_COMMIT', ({ data }) => data.seq === 3);
  expect([received(ann), received(bob), received(eve)]).toEqual([[1, 2, 3], [1, 2, 3], []]);
  expect(await log(eve, ferns)).toMatchObject({ group_id: ferns, latest_seq: 0, commits: [] });

  gateway = await runGateway({ dataDir: asIfKilled(dataDir) });
  const again = await connectTestClient(gateway.origin, { identity: bob.identity });
  const whole = await log(again, ferns);
  expect(whole.latest_seq).toBe(3);
  const { taken_at, ...beginning } = whole.commits[0]!;
  expect(beginning).toEqual({ group_id: ferns, seq: 1, term: 1, sender_did: ann.did, payload_hex: first });
  expect(Math.abs(taken_at! - Date.now())).toBeLessThan(600_000);
  expect((await log(again, ferns, 2)).commits.map(({ seq }) => seq)).toEqual([3]);
  await commit(again, ferns, rename('Reeds'));
  expect((await again.next('GROUP_COMMIT')).data.seq).toBe(4);
});

test('after the gateway was killed, it still has all commits of a group that members have read', async () => {
  const dataDir = temporaryFolder();
  const gateway = await runGateway({ dataDir });
  const ann = await connectTestClient(gateway.origin);
  const ferns = groupIdOf(ann.did, 'r');
  await commit(ann, ferns, founding([]));
  await ann.next('GROUP_COMMIT');
  await commit(ann, ferns, rename('Mosses'));
  const shown = await log(ann, ferns);
  const copy = asIfKilled(dataDir);
  expect(shown.latest_seq).toBe(2);
  const restored = await runGateway({ dataDir: copy });
  const again = await connectTestClient(restored.origin, { identity: ann.identity });
  expect(await log(again, ferns)).toEqual(shown);
});

test('a member can hand in a change that another member has signed, and the change counts once', async () => {
  const gateway = await runGateway();
  const [ann, bob, eve] = (await connect(gateway.origin, 3)) as [TestClient, TestClient, TestClient];
  const ferns = groupIdOf(ann.did, 'r');
  await commit(ann, ferns, founding([bob.did]));
  await bob.next('GROUP_COMMIT');
  const lost = { as: ann, number: 2 };
  await commit(eve, ferns, rename('Mosses'), lost);
  await eve.receipt();
  const payload = await commit(bob, ferns, rename('Mosses'), lost);
  for (const payload_hex of [payload, payload])
    bob.send({ action: 'GroupCommit', data: { group_id: ferns, epoch: 1, payload_hex } });
  // Bob hands in changes that change nothing. The gateway ignores them, because they would only make the group's log longer.
  await commit(bob, ferns, rename('Mosses'), { as: ann, number: 3 });
  await commit(bob, ferns, rename('Ferns'), { as: eve, number: 1 });
  await bob.receipt();
  const { commits } = await log(ann, ferns);
  expect(commits.slice(1)).toMatchObject([{ seq: 2, sender_did: ann.did, payload_hex: payload }]);
});

test('a removed member is in the group again after proving that the person who removed them was no longer allowed to do so', async () => {
  const gateway = await runGateway();
  const [ann, bob, eve] = (await connect(gateway.origin, 3)) as [TestClient, TestClient, TestClient];
  const ferns = groupIdOf(ann.did, 'r');
  await commit(ann, ferns, founding([bob.did, eve.did]));
  await commit(ann, ferns, { kind: 'admins', dids: [eve.did] });
  await eve.next('GROUP_COMMIT', ({ data }) => data.seq === 2);
  const known = [ann.did, bob.did, eve.did];
  await commit(eve, ferns, { kind: 'kick', did: bob.did, name: '', known });
  await bob.next('GROUP_COMMIT', ({ data }) => data.seq === 3);
  await commit(bob, ferns, rename('Mosses'), { as: ann, number: 3 });
  expect((await bob.next('GROUP_REFUSED')).reason).toBe('no member');
  await commit(bob, ferns, { kind: 'kick', did: eve.did, name: '', known }, { as: ann, number: 3 });
  expect((await bob.next('GROUP_COMMIT', ({ data }) => data.seq === 4)).data.sender_did).toBe(ann.did);
  await commit(bob, ferns, { kind: 'leave' }, { number: 1 });
  await ann.next('GROUP_COMMIT', ({ data }) => data.seq === 5);
});

test('if a change of a group is refused, its sender is told the reason', async () => {
  const gateway = await runGateway();
  const full = await runGateway({ textQuotaBytes: 100 });
  const [ann, eve] = (await connect(gateway.origin, 2)) as [TestClient, TestClient];
  const ferns = groupIdOf(ann.did, 'r');
  await commit(ann, ferns, founding([]));
  await ann.next('GROUP_COMMIT');
  await commit(eve, ferns, rename('Mosses'));
  expect(await eve.next('GROUP_REFUSED')).toEqual({ event: 'GROUP_REFUSED', group_id: ferns, reason: 'no member' });
  const nested = JSON.parse('['.repeat(3_000) + ']'.repeat(3_000));
  await commit(ann, ferns, { ...rename('Mosses'), nested } as never);
  expect((await ann.next('GROUP_REFUSED')).reason).toBe('invalid');
  const again = await connectTestClient(full.origin, { identity: ann.identity });
  await commit(again, ferns, founding([]));
  expect((await again.next('GROUP_REFUSED')).reason).toBe('no room');
});

test('a member who changes a group too often can make no further changes, and can still be removed by others', async () => {
  const gateway = await runGateway({ groupChanges: 50, framesPerSecond: 1e6 });
  const [ann, bob, eve] = (await connect(gateway.origin, 3)) as [TestClient, TestClient, TestClient];
  const ferns = groupIdOf(ann.did, 'r');
  await commit(ann, ferns, founding([bob.did, eve.did]));
  await eve.next('GROUP_COMMIT');
  // Eve has no right to rename the group, so each of her attempts counts as 20 changes.
  for (let i = 0; i < 5; i++) await commit(eve, ferns, rename('Mosses'));
  expect((await eve.next('GROUP_REFUSED')).reason).toBe('too many');
  for (let i = 0; i < 60; i++) await commit(ann, ferns, rename(`Ferns ${i}`));
  expect((await ann.next('GROUP_REFUSED')).reason).toBe('too many');
  const { latest_seq } = await log(bob, ferns);
  expect(latest_seq).toBeLessThan(60);
  // The group's owner has also used up the limit for changes, but can still remove Eve.
  await commit(ann, ferns, { kind: 'kick', did: eve.did, name: '' });
  await bob.next('GROUP_COMMIT', ({ data }) => data.seq === latest_seq + 1);
  await commit(bob, ferns, { kind: 'leave' });
  await ann.next('GROUP_COMMIT', ({ data }) => data.seq === latest_seq + 2);
});

test('a former member can read the group’s log up to the commit that ended their membership, also after a restart', async () => {
  const dataDir = temporaryFolder();
  let gateway = await runGateway({ dataDir });
  let people = await connect(gateway.origin, 4);
  const dids = people.map(({ did }) => did);
  const [founder, member, leaver, victim] = [0, 1, 2, 3] as const;
  const ferns = groupIdOf(dids[founder]!, 'r');
  let seq = 0;
  const say = async (by: number, change: GroupChange) => {
    const payload = await commit(people[by]!, ferns, change);
    seq++;
    await people[founder]!.next('GROUP_COMMIT', ({ data }) => data.seq === seq);
    return payload;
  };
  const kick: GroupChange = { kind: 'kick', did: dids[victim]!, name: '', link };
  const lastOf = async (who: number) => (await log(people[who]!, ferns)).latest_seq;

  await say(founder, founding(dids.slice(1)));
  await say(member, kick);
  expect(await lastOf(victim)).toBe(2);
  await say(leaver, { kind: 'leave' });
  const removal = await say(founder, kick);
  expect((await people[victim]!.next('GROUP_COMMIT', ({ data }) => data.seq === 4)).data.payload_hex).toBe(removal);
  // This commit has a number that its author has already used, so it changes nothing, although its signature is valid.
  await commit(people[member]!, ferns, { kind: 'add', dids: [dids[leaver]!], names: [''] }, { number: 1 });
  seq++;
  await people[founder]!.next('GROUP_COMMIT', ({ data }) => data.seq === seq);
  await say(member, { kind: 'add', dids: [dids[victim]!], names: [''] });

  gateway = await runGateway({ dataDir: asIfKilled(dataDir) });
  people = await Promise.all(people.map(({ identity }) => connectTestClient(gateway.origin, { identity })));
  expect(await Promise.all(dids.map((_, who) => lastOf(who)))).toEqual([6, 6, 3, 4]);
});

test('a long group log is sent in parts, and a client that requests it again and again without reading is disconnected', async () => {
  const gateway = await runGateway({ framesPerSecond: 1e6 });
  const ann = await connectTestClient(gateway.origin);
  const ferns = groupIdOf(ann.did, 'r');
  await commit(ann, ferns, founding([]));
  for (let seq = 1; seq <= 100; seq++) await commit(ann, ferns, rename(`Ferns ${seq}`));
  await ann.next('GROUP_COMMIT', ({ data }) => data.seq === 101);
  const first = await log(ann, ferns);
  expect([first.latest_seq, first.commits.at(-1)!.seq]).toEqual([101, 100]);
  expect((await log(ann, ferns, 100)).commits.map(({ seq }) => seq)).toEqual([101]);

  const deaf = await connectTestClient(gateway.origin, { identity: ann.identity });
  deaf.socket.pause();
  const ask = () => deaf.send({ action: 'GroupSync', data: { group_id: ferns, after_seq: 0 } });
  for (let i = 0; i < 200; i++) ask();
  // The gateway has disconnected this client. A client that reads nothing only notices that when it writes.
  await expect
    .poll(() => {
      ask();
      return deaf.socket.readyState;
    })
    .not.toBe(1);
  deaf.socket.resume();
  await deaf.closed;
});

test('nobody has to wait while the gateway reads a group’s log with long commits', async () => {
  const dataDir = temporaryFolder();
  const first = await runGateway({ dataDir, groupChanges: 1e9, framesPerSecond: 1e6 });
  const ann = await connectTestClient(first.origin);
  const ferns = groupIdOf(ann.did, 'r');
  await commit(ann, ferns, founding([]));
  const long = Array(20_000).fill([]);
  for (let seq = 2; seq <= 80; seq++) await commit(ann, ferns, { ...rename(`Ferns ${seq}`), long } as never);
  await ann.next('GROUP_COMMIT', ({ data }) => data.seq === 80);
  await first.store.query('DELETE FROM group_logs');
  await first.store.committed();

  const gateway = await runGateway({ dataDir: asIfKilled(dataDir) });
  const [reader, other] = [
    await connectTestClient(gateway.origin, { identity: ann.identity }),
    await connectTestClient(gateway.origin),
  ];
  let isRead = false;
  const read = log(reader, ferns, 79).finally(() => {
    isRead = true;
  });
  // If this request fails, the error must not end the test while the other client is still sending heartbeats. `await read` reports the
  // error below.
  read.catch(() => {});
  let answers = 0;
  for (; !isRead; answers++) await other.receipt();
  expect((await read).latest_seq).toBe(80);
  expect(answers).toBeGreaterThan(10);
});

test('after a restart, the gateway reads a long group log from its last snapshot on', async () => {
  const dataDir = temporaryFolder();
  let gateway = await runGateway({ dataDir, framesPerSecond: 1e6 });
  const [ann, bob, eve] = (await connect(gateway.origin, 3)) as [TestClient, TestClient, TestClient];
  const ferns = groupIdOf(ann.did, 'r');
  await commit(ann, ferns, founding([bob.did]));
  for (let seq = 2; seq <= 426; seq++) await commit(ann, ferns, rename(`Ferns ${seq}`));
  await commit(ann, ferns, { kind: 'kick', did: bob.did, name: '', link });
  await commit(ann, ferns, { kind: 'add', dids: [eve.did], names: [''] });
  await eve.next('GROUP_COMMIT', ({ data }) => data.seq === 428);

  gateway = await runGateway({ dataDir: asIfKilled(dataDir) });
  const [owner, gone, member] = await Promise.all(
    [ann, bob, eve].map(({ identity }) => connectTestClient(gateway.origin, { identity })),
  );
  expect((await log(gone!, ferns, 426)).latest_seq).toBe(427);
  await commit(owner!, ferns, { kind: 'add', dids: [bob.did], names: [''] });
  await commit(owner!, ferns, rename('Mosses'));
  await member!.next('GROUP_COMMIT', ({ data }) => data.seq >= 429);
  expect((await log(gone!, ferns, 426)).latest_seq).toBe(427);
});

test('after the rules for groups were changed, the gateway ignores older snapshots of a group’s log', async () => {
  const dataDir = temporaryFolder();
  const first = await runGateway({ dataDir });
  const [ann, bob] = (await connect(first.origin, 2)) as [TestClient, TestClient];
  const ferns = groupIdOf(ann.did, 'r');
  await commit(ann, ferns, founding([bob.did]));
  await bob.next('GROUP_COMMIT');
  const [row] = await first.store.query<{ log: string }>('SELECT log FROM group_logs WHERE group_id = ?', ferns);
  const stored = JSON.parse(row!.log);
  const withoutBob = { ...stored, record: { ...stored.record, members: [ann.did] }, rules: 0 };
  await first.store.query('UPDATE group_logs SET log = ? WHERE group_id = ?', JSON.stringify(withoutBob), ferns);
  await first.store.committed();

  const gateway = await runGateway({ dataDir: asIfKilled(dataDir) });
  const member = await connectTestClient(gateway.origin, { identity: bob.identity });
  expect((await log(member, ferns, 0)).latest_seq).toBe(1);
});

test('the gateway does not store a new snapshot of a long group log after every few changes', async () => {
  const dataDir = temporaryFolder();
  const first = await runGateway({ dataDir });
  const ann = await connectTestClient(first.origin);
  const ferns = groupIdOf(ann.did, 'r');
  await commit(ann, ferns, founding([]));
  await ann.next('GROUP_COMMIT');
  const written = async ({ store }: typeof first) => {
    const [row] = await store.query<{ log: string }>('SELECT log FROM group_logs WHERE group_id = ?', ferns);
    return JSON.parse(row!.log);
  };
  const long = JSON.stringify({ ...(await written(first)), seq: 20_001 });
  await first.store.query('UPDATE group_logs SET log = ? WHERE group_id = ?', long, ferns);
  await first.store.query('UPDATE commits SET seq = 20001 WHERE group_id = ?', ferns);
  await first.store.committed();

  const gateway = await runGateway({ dataDir: asIfKilled(dataDir) });
  const again = await connectTestClient(gateway.origin, { identity: ann.identity });
  for (let seq = 20_002; seq <= 20_020; seq++) await commit(again, ferns, rename(`Ferns ${seq}`));
  await again.next('GROUP_COMMIT', ({ data }) => data.seq === 20_020);
  expect((await written(gateway)).seq).toBe(20_001);
});
