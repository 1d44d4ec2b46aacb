import { expect, test } from 'vitest';
import type { Did } from '../src/foundation/records';
import { asIfKilled, runGateway, temporaryFolder } from './testing/runGateway';
import { connectTestClient, type TestClient } from './testing/testClient';

const GROUP = 'did:quor:group:0123456789abcdef';

function commit(client: TestClient, members: Did[], fields: Record<string, unknown> = {}, group_id = GROUP) {
  const body = { kind: 'sk_dist_v1', groupId: GROUP, groupName: 'Ferns', members, createdBy: members[0], ...fields };
  const payload_hex = Buffer.from(JSON.stringify(body)).toString('hex');
  client.send({ action: 'GroupCommit', data: { group_id, epoch: 1, payload_hex } });
  return payload_hex;
}
const log = async (client: TestClient, after_seq = 0) => {
  client.send({ action: 'GroupSync', data: { group_id: GROUP, after_seq } });
  return client.next('GROUP_SYNC');
};
const received = (client: TestClient) =>
  client.events.flatMap((one) => (one.event === 'GROUP_COMMIT' ? [one.data.seq] : []));

test('commits of one moment get one order for all, and outsiders get none', async () => {
  const dataDir = temporaryFolder();
  let gateway = await runGateway({ dataDir });
  const [ann, bob, eve] = (await Promise.all(
    [1, 2, 3].map(() => connectTestClient(gateway.origin)),
  )) as never as TestClient[];
  const members = [ann!.did, bob!.did];
  const first = commit(ann!, members);
  await bob!.next('GROUP_COMMIT');
  commit(ann!, members, { groupName: 'Mosses' });
  commit(bob!, members, { groupName: 'Lichens' });
  commit(eve!, [...members, eve!.did]);
  commit(ann!, members, {}, 'did:quor:group:ffffffffffffffff');
  await Promise.all([ann, bob, eve].map((client) => client!.receipt()));
  await ann!.next('GROUP_COMMIT', ({ data }) => data.seq === 3);
  expect([received(ann!), received(bob!), received(eve!)]).toEqual([[1, 2, 3], [1, 2, 3], []]);
  expect(await log(eve!)).toMatchObject({ group_id: GROUP, latest_seq: 0, commits: [] });

  gateway = await runGateway({ dataDir: asIfKilled(dataDir) });
  const again = await connectTestClient(gateway.origin, { identity: bob!.identity });
  const whole = await log(again);
  expect(whole.latest_seq).toBe(3);
  expect(whole.commits[0]).toEqual({ group_id: GROUP, seq: 1, term: 1, sender_did: ann!.did, payload_hex: first });
  expect((await log(again, 2)).commits.map(({ seq }) => seq)).toEqual([3]);
  commit(again, members);
  expect((await again.next('GROUP_COMMIT')).data.seq).toBe(4);
});

test('whom a member names in a message belongs to the group, whom a commit bans does not', async () => {
  const gateway = await runGateway();
  const [ann, bob, eve] = (await Promise.all(
    [1, 2, 3].map(() => connectTestClient(gateway.origin)),
  )) as never as TestClient[];
  const members = [ann!.did, bob!.did];
  const name = (by: TestClient, dids: Did[]) =>
    by.send({
      action: 'RelayFanout',
      data: {
        recipients: [bob!.did],
        envelope: { type: 'GROUP_FANOUT', sender_did: by.did, group_id: GROUP, members: dids, at: Math.random() },
        notify: false,
      },
    });
  commit(ann!, members);
  name(eve!, [eve!.did]);
  await eve!.receipt();
  expect((await log(eve!)).latest_seq).toBe(0);
  name(ann!, [...members, eve!.did]);
  await ann!.receipt();
  expect((await log(eve!)).latest_seq).toBe(1);

  // The banned person still learns of it, also when they were away, and nothing after it.
  const ban = commit(ann!, members, { bannedDids: [eve!.did, ann!.did] });
  expect((await eve!.next('GROUP_COMMIT')).data.payload_hex).toBe(ban);
  name(bob!, [...members, eve!.did]);
  commit(eve!, members);
  commit(bob!, [...members, eve!.did]);
  await bob!.next('GROUP_COMMIT', ({ data }) => data.seq === 3);
  expect(await log(eve!)).toMatchObject({ latest_seq: 2, commits: [{ seq: 1 }, { seq: 2 }] });
  expect(received(eve!)).toEqual([2]);
  // The founder cannot be banned.
  expect((await log(ann!)).latest_seq).toBe(3);
});

test('only the founder and the admins whom the founder names shut somebody out', async () => {
  const dataDir = temporaryFolder();
  let gateway = await runGateway({ dataDir });
  let people = await Promise.all(Array.from({ length: 5 }, () => connectTestClient(gateway.origin)));
  const members = people.map(({ did }) => did);
  const [founder, admin, other, member, victim] = [0, 1, 2, 3, 4] as const;
  let seq = 0;
  const say = async (by: number, fields: Record<string, unknown>) => {
    commit(people[by]!, members, { createdBy: members[founder], ...fields });
    seq++;
    await people[founder]!.next('GROUP_COMMIT', ({ data }) => data.seq === seq);
  };
  const isIn = async (who: number) => (await log(people[who]!)).latest_seq === seq;

  await say(founder, {});
  await say(member, { bannedDids: [members[victim]], admins: [members[member]] });
  await say(member, { bannedDids: [members[victim]] });
  expect(await isIn(victim)).toBe(true);
  await say(founder, { admins: [members[admin], members[other]] });

  gateway = await runGateway({ dataDir: asIfKilled(dataDir) });
  people = await Promise.all(people.map(({ identity }) => connectTestClient(gateway.origin, { identity })));
  await say(admin, { bannedDids: [members[victim], members[other], members[founder]] });
  await say(founder, { admins: [] });
  await say(admin, { bannedDids: [members[member]] });
  expect(await Promise.all(members.map((_, who) => isIn(who)))).toEqual([true, true, true, true, false]);
});

test('a long log comes in pieces, and who takes none of them is cut off', async () => {
  const gateway = await runGateway();
  const ann = await connectTestClient(gateway.origin);
  for (let seq = 1; seq <= 4; seq++) {
    commit(ann, [ann.did], { notice: 'x'.repeat(250_000) });
    await ann.next('GROUP_COMMIT');
  }
  const first = await log(ann);
  expect([first.latest_seq, first.commits.map(({ seq }) => seq)]).toEqual([4, [1, 2, 3]]);
  expect((await log(ann, 3)).commits.map(({ seq }) => seq)).toEqual([4]);

  const deaf = await connectTestClient(gateway.origin, { identity: ann.identity });
  deaf.socket.pause();
  const ask = () => deaf.send({ action: 'GroupSync', data: { group_id: GROUP, after_seq: 0 } });
  for (let i = 0; i < 20; i++) ask();
  // Without reading it learns that the line is dead only when it writes.
  await expect
    .poll(() => {
      ask();
      return deaf.socket.readyState;
    })
    .not.toBe(1);
  deaf.socket.resume();
  await deaf.closed;
});

test('no member makes a group grow without end', async () => {
  const gateway = await runGateway();
  const [ann, eve] = [await connectTestClient(gateway.origin), await connectTestClient(gateway.origin)];
  commit(ann, [ann.did]);
  const crowd = (from: number) =>
    Array.from({ length: 250 }, (_, i) => `did:quor:${(from * 250 + i).toString(16).padStart(32, '0')}`);
  const name = (members: Did[]) =>
    ann.send({
      action: 'RelayFanout',
      data: {
        recipients: [eve.did],
        envelope: { type: 'GROUP_FANOUT', sender_did: ann.did, group_id: GROUP, members },
        notify: false,
      },
    });
  for (let i = 0; i < 20; i++) name(crowd(i));
  name([eve.did]);
  await ann.receipt();
  expect((await log(eve)).latest_seq).toBe(0);
});
