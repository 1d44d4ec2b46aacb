import { describe, expect, test } from 'vitest';
import type { Did } from '../../foundation/records';
import { applyCommit, emptyLog, type LoggedGroup } from '../../protocol/groups/applyCommit';
import { type Group, toRecord } from '../../protocol/groups/bans';
import type { GroupChange } from '../../protocol/groups/groupChange';
import { groupIdOf } from '../../protocol/groups/groupId';
import { getEntry } from '../../protocol/groups/immutableMap';
import { isRevocation } from '../../protocol/groups/revocations';
import { groupRoleOf } from '../../protocol/groups/roles';
import {
  fixKnownMembers,
  type GroupEntry,
  hasLeft,
  isActive,
  isIn,
  newEntry,
  nextToCommit,
  shownRecord,
  withOwnChange,
} from './groupEntry';
import type { ReadChange } from './missing';
import { type ReadCommit, readOn } from './readOn';
import { beginEntry, forgetEntry } from './standing';

const TEST_PEOPLE_DIDS = [1, 2, 3, 4, 5].map((n): Did => `did:quor:${n.toString(16).padStart(32, '0')}`);
/** Only a removed member ever adds this person, so nobody should see them in the group. */
const GUEST_DID: Did = `did:quor:${'f'.repeat(32)}`;
const TEST_GROUP_ID = groupIdOf(TEST_PEOPLE_DIDS[0]!, 'r');

/** A random generator (Mulberry32) that gives the same numbers for the same seed. */
function dice(seed: number) {
  let state = seed;
  const next = () => {
    state = (state + 0x6d2b79f5) | 0;
    let t = Math.imul(state ^ (state >>> 15), 1 | state);
    t = (t + Math.imul(t ^ (t >>> 7), 61 | t)) ^ t;
    return ((t ^ (t >>> 14)) >>> 0) / 2 ** 32;
  };
  return {
    chance: (odds: number) => next() < odds,
    pick: <T>(list: readonly T[]): T => list[Math.floor(next() * list.length)]!,
  };
}

/**
 * Plays random changes on five devices with a simulated gateway, and random trouble: the gateway is restored from an older copy; after
 * that, a person uses rights that they had already lost; the gateway inserts a removed member's commit, which adds somebody, into the
 * group's log before the removal; the owner goes offline and never returns.
 */
function play(seed: number, steps: number) {
  const { chance, pick } = dice(seed);
  let time = 0;
  let commits: ReadCommit[] = [];
  let copies: LoggedGroup[] = [emptyLog];
  const devices = new Map<Did, GroupEntry>();
  const truth = () => copies.at(-1)!;
  const away = new Set<Did>();
  /** For each person: which members were removed, as far as that person's device has read the group's log. */
  const removed = new Map<Did, Set<Did>>(TEST_PEOPLE_DIDS.map((me) => [me, new Set()]));
  /** The people who have read the group's log since the gateway was last restored. In this test, only these people make changes. */
  const current = new Set<Did>();
  let isForged = false;
  /** Ids of commits whose authors had already lost the right to make them. */
  const stolen = new Set<string>();
  /** Removed members whom this test lets add somebody after their removal, with the help of a harmful gateway. */
  const hosts = new Set<Did>();
  /**
   * Members who were removed against the rules. `witnesses`: the people whose devices know that the person who removed them had no right to
   * do so.
   */
  const robbed: { did: Did; witnesses: readonly Did[] }[] = [];
  /** People who left the group, or who were removed by a member with the right to do so. */
  const gone = new Set<Did>();

  function own(me: Did, change: GroupChange) {
    const entry = devices.get(me);
    if (entry) devices.set(me, withOwnChange(entry, { change, byName: '', at: ++time }, me).entry);
  }
  function sync(me: Did) {
    for (let i = 0; i < 100; i++) {
      const entry = devices.get(me);
      if (!entry || !isActive(entry)) return;
      const log = truth();
      const latest = log.record?.members.includes(me) ? log.seq : (getEntry(log.went, me)?.seq ?? 0);
      const after = Math.max(0, entry.log.seq - 1);
      const answer = { commits: commits.slice(after, Math.min(latest, after + 3)), latest };
      const { entry: next, state, applied } = readOn(entry, answer, me, ++time);
      devices.set(me, next);
      for (const { commit, verdict } of applied) {
        const { change, id = '' } = commit;
        if (typeof verdict !== 'string' && change && isRevocation(change))
          for (const did of verdict.record.members) removed.get(me)!.delete(did);
        if (change?.kind === 'kick' && verdict !== 'refused' && !stolen.has(id)) removed.get(me)!.add(change.did);
      }
      const back = (shownRecord(next, me)?.members ?? []).filter((did) => removed.get(me)!.has(did));
      expect(back, `seed ${seed}: who was removed stays out`).toEqual([]);
      if (state === 'read') return void current.add(me);
    }
    throw new Error(`${me} reads for ever`);
  }
  function commit(me: Did) {
    const entry = devices.get(me);
    if (!current.has(me)) return;
    const due = entry && nextToCommit(entry, me);
    const said = due && fixKnownMembers(entry, due.id);
    if (said) devices.set(me, said);
    const log = truth();
    if (!entry || !due) return;
    const { id, change } = due;
    const isOthers = 'by' in due && due.by !== me;
    const next: ReadCommit = {
      seq: log.seq + 1,
      by: { did: isOthers ? due.by : me },
      at: ++time,
      change: said!.due.find((own) => own.id === id)?.change ?? change,
      number: isOthers ? due.number : (getEntry(entry.log.numbers, me) ?? 0) + 1,
      id,
      top: `${id} ${time}`,
      payload: 'signed',
    };
    const { log: after, verdict } = applyCommit(TEST_GROUP_ID, log, next);
    if (!after.record || (isOthers && typeof verdict === 'string')) return;
    if (log.seq && !isIn(log.record, me) && !isIn(after.record, me)) return;
    commits.push(next);
    copies.push(after);
    if (next.change?.kind === 'kick') gone.add(next.change.did);
    if (next.change?.kind === 'leave') gone.add(next.by.did);
  }
  /**
   * A removed member signs a commit that adds somebody. The gateway inserts this commit into the group's log before the removal, perhaps in
   * the place of an earlier commit of that member.
   */
  function letInGuest(): boolean {
    const at = commits.findLastIndex(
      ({ change }, i) => change?.kind === 'kick' && copies[i + 1]!.record !== copies[i]!.record,
    );
    const did = at > 0 && (commits[at]!.change as { did: Did }).did;
    if (!did || !copies[at]!.record?.members.includes(did)) return false;
    hosts.add(did);
    const add: GroupChange = { kind: 'add', dids: [GUEST_DID], names: [''] };
    const former = chance(0.5) ? commits.findLastIndex(({ by }, i) => i > 0 && i < at && by.did === did) : -1;
    const place = former < 0 ? at : former;
    const late = {
      by: { did },
      at: ++time,
      change: add,
      number: (getEntry(copies[place]!.numbers, did) ?? 0) + 1,
      top: `late ${time}`,
    };
    const after = commits.slice(former < 0 ? at : former + 1);
    current.clear();
    [commits, copies] = [commits.slice(0, place), copies.slice(0, place + 1)];
    for (const one of [{ ...late, id: late.top, payload: 'signed' }, ...after]) {
      const next = { ...one, seq: commits.length + 1 };
      commits.push(next);
      copies.push(applyCommit(TEST_GROUP_ID, truth(), next).log);
    }
    return true;
  }
  /** The gateway is restored from an older copy. A person who has lost rights since that copy may use them again immediately. */
  function restore(lost: number) {
    const before = truth().record;
    [commits, copies] = [commits.slice(0, -lost), copies.slice(0, -lost)];
    current.clear();
    const now = truth().record;
    if (!before || !now || chance(0.5)) return;
    const roleIn = (record: Group, did: Did) =>
      isIn(record, did) ? ['member', 'admin', 'owner'].indexOf(groupRoleOf(did, record.createdBy, record.admins)) : -1;
    const former = TEST_PEOPLE_DIDS.find((did) => roleIn(now, did) > Math.max(0, roleIn(before, did)));
    if (!former) return;
    // By the restored log, this person still has rights that they had lost, and uses them with a modified app. So the test no longer
    // simulates their ordinary app.
    away.add(former);
    const witnesses = TEST_PEOPLE_DIDS.filter((did) => {
      const seen = devices.get(did) && shownRecord(devices.get(did)!, did);
      return seen?.members.length && roleIn(seen, former) <= Math.max(0, roleIn(before, former));
    });
    const wasOwner = now.createdBy === former;
    for (let i = 0; i < pick([1, 2, 3]); i++) {
      const did = pick(TEST_PEOPLE_DIDS.filter((one) => one !== former));
      const change = pick<GroupChange>([
        { kind: 'kick', did, name: '', known: [] },
        { kind: 'kick', did, name: '' },
        { kind: 'rename', name: 'Mine' },
        { kind: 'admins', dids: [did] },
        ...(wasOwner && chance(0.2)
          ? ([{ kind: 'transfer', did, name: '' }, { kind: 'dissolve' }] satisfies GroupChange[])
          : []),
      ]);
      const id = `stolen ${++time}`;
      const log = truth();
      const next = { seq: log.seq + 1, by: { did: former }, at: time, change, id, top: id, payload: 'signed' };
      const number = (getEntry(log.numbers, former) ?? 0) + pick([1, 9]);
      const { log: after, verdict } = applyCommit(TEST_GROUP_ID, log, { ...next, number });
      commits.push({ ...next, number });
      copies.push(after);
      stolen.add(id);
      if (change.kind === 'kick' && isIn(log.record, did) && typeof verdict !== 'string')
        robbed.push({ did, witnesses });
      // If an owner has named two successors, nobody can tell which one was first.
      if ((change.kind === 'transfer' || change.kind === 'dissolve') && typeof verdict !== 'string') isForged = true;
    }
  }
  /** A member mentions the group to this person, whose app then reads the group's log. */
  const invite = (me: Did) => devices.set(me, beginEntry(devices.get(me), TEST_GROUP_ID, { name: 'Lab' }));

  const link = { hash: 'a'.repeat(64), expiresAt: 0 };
  devices.set(TEST_PEOPLE_DIDS[0]!, newEntry(TEST_GROUP_ID, { isWhole: true }));
  own(TEST_PEOPLE_DIDS[0]!, { kind: 'create', random: 'r', name: 'Lab', dids: TEST_PEOPLE_DIDS.slice(1, 4), link });

  for (let step = 0; step < steps; step++) {
    const [me, other] = [pick(TEST_PEOPLE_DIDS), pick(TEST_PEOPLE_DIDS)];
    const change = pick<GroupChange>([
      { kind: 'rename', name: `n${step}` },
      { kind: 'notice', text: `t${step}` },
      { kind: 'add', dids: [other], names: [''] },
      { kind: 'kick', did: other, name: '' },
      { kind: 'admins', dids: [pick(TEST_PEOPLE_DIDS), other] },
      { kind: 'transfer', did: other, name: '' },
      { kind: 'mute', did: other, name: '', expiresAt: pick([0, -1]) },
      { kind: 'mute_all', muteAll: chance(0.5) },
    ]);
    if (away.has(me)) continue;
    const before = devices.get(me)?.epoch ?? 0;
    const what = pick(['sync', 'sync', 'commit', 'commit', 'change']);
    if (what === 'sync') sync(me);
    else if (what === 'commit') commit(me);
    else if (chance(0.06)) {
      own(me, { kind: 'leave' });
      const left = devices.has(me) && forgetEntry(devices.get(me)!, me);
      if (left) devices.set(me, left);
    } else if (chance(0.15) && commits.length > 2) {
      restore(pick([1, 2, commits.length >> 1, commits.length]));
    } else if (chance(0.02)) away.add(truth().record?.createdBy ?? me);
    else if (chance(0.1)) isForged = letInGuest() || isForged;
    else if (change.kind === 'kick' && chance(0.5)) continue;
    else own(me, change);
    expect(devices.get(me)?.epoch ?? 0, 'an epoch never falls').toBeGreaterThanOrEqual(before);
    for (const did of truth().record?.members ?? []) if (!devices.has(did) || hasLeft(devices.get(did)!)) invite(did);
  }
  // Everybody comes online and synchronises until nobody has anything left to send.
  for (let i = 0; i < 60; i++)
    for (const me of TEST_PEOPLE_DIDS.filter((did) => !away.has(did))) {
      // A message that mentions the group arrives, so this device begins to read the group's log.
      if (isIn(truth().record, me)) devices.set(me, beginEntry(devices.get(me), TEST_GROUP_ID));
      sync(me);
      commit(me);
      sync(me);
    }
  return {
    record: truth().record,
    away,
    isForged,
    /** Whether each removal of a member who then added somebody is known to at least one device that still takes part in the test. */
    isWitnessed: [...hosts].every((did) => TEST_PEOPLE_DIDS.some((me) => !away.has(me) && removed.get(me)!.has(did))),
    isBack: robbed.every(
      ({ did, witnesses }) =>
        isForged ||
        gone.has(did) ||
        !witnesses.some((one) => !away.has(one) && !gone.has(one)) ||
        isIn(truth().record, did),
    ),
    shown: TEST_PEOPLE_DIDS.map((me) => devices.get(me) && shownRecord(devices.get(me)!, me)),
    devices,
  };
}

test('all members see the same group in the end, after random changes and restores of the gateway from old copies', () => {
  for (let seed = 1; seed <= (Number(process.env.SCHEDULES) || 400); seed++) {
    const { record, shown, devices, away, isForged, isBack, isWitnessed } = play(seed, 60);
    expect(isBack, `seed ${seed}: whoever was put out by somebody without a say is back`).toBe(true);
    for (const [i, me] of TEST_PEOPLE_DIDS.entries()) {
      const group = shown[i];
      if (away.has(me)) continue;
      const named = `seed ${seed}, person ${i}`;
      if (isWitnessed) expect(group?.members ?? [], `${named} and the guest`).not.toContain(GUEST_DID);
      if (isForged && group?.split) continue;
      // If the gateway has no log of the group, the app never sends that the user leaves, so this change still waits.
      if (group || isIn(record, me)) expect(devices.get(me)?.due ?? [], named).toEqual([]);
      if (!isIn(record, me)) expect(isIn(group, me), named).toBe(false);
      else {
        const same = { epoch: 1, lastCommitSeq: 0, split: undefined };
        expect({ ...group, ...same }, named).toEqual({ ...toRecord(record!), ...same });
      }
    }
  }
});

test('a member who opens the invite link on a new device is in the group as soon as its log was read', () => {
  const [ada, me] = [TEST_PEOPLE_DIDS[0]!, TEST_PEOPLE_DIDS[1]!];
  const link = { hash: 'a'.repeat(64), expiresAt: 0 };
  const made = (seq: number, change: GroupChange): ReadCommit => ({
    ...{ seq, by: { did: ada }, at: seq, number: seq, top: String(seq), change },
  });
  const founded = made(1, { kind: 'create', random: 'r', name: 'Lab', dids: [me], link });
  const asked = beginEntry(undefined, TEST_GROUP_ID, { name: 'Lab', createdBy: ada, standing: 'asked' });
  expect(shownRecord(asked, me)?.standing).toBe('asked');
  let { entry } = readOn(asked, { commits: [founded], latest: 1 }, me, 2);
  entry = readOn(entry, { commits: [made(2, { kind: 'rename', name: 'Lab 2' })], latest: 2 }, me, 3).entry;
  expect(shownRecord(entry, me)).toMatchObject({ name: 'Lab 2', members: [ada, me], standing: undefined });
});

test('a user who left a group is a member again only if the group’s log says that they left and were added afterwards', () => {
  const [ada, me] = [TEST_PEOPLE_DIDS[0]!, TEST_PEOPLE_DIDS[1]!];
  const link = { hash: 'a'.repeat(64), expiresAt: 0 };
  const founded: GroupChange = { kind: 'create', random: 'r', name: 'Lab', dids: [me], link };
  const notice: GroupChange = { kind: 'notice', text: 'Bring tea' };
  const leave: GroupChange = { kind: 'leave', known: [ada, me] };
  const added: GroupChange = { kind: 'add', dids: [me], names: [''] };
  const read = (entry: GroupEntry, ...changes: GroupChange[]) => {
    const commits = changes.map((change, i): ReadCommit => {
      const [seq, isMine] = [i + 1, change === leave];
      return { seq, by: { did: isMine ? me : ada }, at: seq, number: isMine ? 1 : seq, top: `${seq}`, change };
    });
    return readOn(entry, { commits, latest: commits.length }, me, 9).entry;
  };
  const left = read(newEntry(TEST_GROUP_ID), founded, notice, notice, notice, leave);
  expect(left.user.is).toBe('left');
  const cases: [is: string, log: GroupChange[]][] = [
    ['member', [founded, notice, notice, notice, leave, added]],
    // The gateway was restored from an older copy. Other members have handed in again the commit by which the user left.
    ['member', [founded, leave, added]],
    // The gateway was restored from an older copy, and nobody has handed in again the commit by which the user left.
    ['leaving', [founded, notice]],
    ['left', [founded, leave]],
  ];
  for (const [is, log] of cases)
    expect(read(beginEntry(left, TEST_GROUP_ID), ...log).user.is, `${log.length}`).toBe(is);
});

test('people who left a group stay out even if the gateway and this device have both lost the commits by which they left', () => {
  const [ada, bea, cal, dan] = TEST_PEOPLE_DIDS as [Did, Did, Did, Did];
  const link = { hash: 'a'.repeat(64), expiresAt: 0 };
  const made: ReadCommit[] = [];
  const add = (did: Did, change: GroupChange) => {
    const [seq, number] = [made.length + 1, made.filter(({ by }) => by.did === did).length + 1];
    made.push({ seq, by: { did }, at: seq, number, id: `${seq}`, top: `${seq}`, change, payload: 'f'.repeat(1_000) });
  };
  add(ada, { kind: 'create', random: 'r', name: 'Lab', dids: [bea, cal, dan], link });
  add(dan, { kind: 'leave' });
  add(ada, { kind: 'kick', did: cal, name: '' });
  const read = (entry: GroupEntry, commits: readonly ReadCommit[]) =>
    readOn(
      readOn(entry, { commits, latest: commits.length }, bea, 1).entry,
      { commits, latest: commits.length },
      bea,
      1,
    );
  const before = read(newEntry(TEST_GROUP_ID), made).entry;
  for (let i = 0; i < 1_200; i++) add(ada, { kind: 'rename', name: `Lab ${i}` });
  const long = read(before, made).entry;
  expect(shownRecord(long, bea)?.name).toBe('Lab 1199');
  expect(JSON.stringify(long).length).toBeLessThan(1_000_000);
  for (const entry of [before, long, { ...before, read: [] }]) {
    const again = read(entry, made.slice(0, 1)).entry;
    expect(shownRecord(again, bea)).toMatchObject({ members: [ada, bea], bannedDids: [cal] });
    expect(again.split?.strange).toBe(0);
  }
});

test('a removed member cannot add people to a group by signing a new commit in the place of one that the gateway lost', () => {
  const [ada, bea, cal, dan] = TEST_PEOPLE_DIDS as [Did, Did, Did, Did];
  const link = { hash: 'a'.repeat(64), expiresAt: 0 };
  const made = (seq: number, did: Did, number: number, change: GroupChange): ReadCommit => {
    const id = JSON.stringify(change);
    return { seq, by: { did }, at: seq, number, id, top: id, change, payload: 'signed' };
  };
  const founded = made(1, ada, 1, { kind: 'create', random: 'r', name: 'Lab', dids: [bea, cal], link });
  const add = (did: Did) => made(2, cal, 1, { kind: 'add', dids: [did], names: [''] });
  const removed = made(3, ada, 2, { kind: 'kick', did: cal, name: '', known: [ada, bea, cal, dan] });
  let entry = newEntry(TEST_GROUP_ID);
  for (const commits of [[founded, add(dan), removed], [founded], [founded], [founded, add(GUEST_DID), removed]])
    entry = readOn(entry, { commits, latest: commits.length }, bea, 9).entry;
  expect(entry.log.seq).toBe(3);
  expect(shownRecord(entry, bea)?.members).toEqual([ada, bea]);
});

test('if the gateway lost a removal and an admin repeats it, the people whom the removed member had added before are removed again, too', () => {
  const [ada, bea, cal, dan] = TEST_PEOPLE_DIDS as [Did, Did, Did, Did];
  const made: ReadCommit[] = [];
  const add = (did: Did, change: GroupChange) => {
    const [seq, number] = [made.length + 1, made.filter(({ by }) => by.did === did).length + 1];
    made.push({ seq, by: { did }, at: seq, number, id: `${seq}`, top: `${seq}`, change });
  };
  add(ada, {
    kind: 'create',
    random: 'r',
    name: 'Lab',
    dids: [bea, cal],
    link: { hash: 'a'.repeat(64), expiresAt: 0 },
  });
  add(ada, { kind: 'admins', dids: [bea] });
  add(cal, { kind: 'add', dids: [dan], names: [''] });
  const copy = made.slice();
  const stranger = (i: number): Did => `did:quor:${i.toString(16).padStart(32, 'e')}`;
  const known = Array.from({ length: 200 }, (_, i) => stranger(i));
  add(ada, { kind: 'kick', did: cal, name: '', known: [ada, bea, cal] });
  // Each removal also lists the members of whom its author knew, but the app stores only a limited number of these names. The next 30
  // removals list so many that the app deletes the list of Cal's removal.
  for (let i = 0; i < 30; i++) add(ada, { kind: 'kick', did: stranger(300 + i), name: '', known });
  const read = (entry: GroupEntry, commits: readonly ReadCommit[]) =>
    readOn(entry, { commits, latest: commits.length }, bea, 1).entry;
  const entry = read(read(read(newEntry(TEST_GROUP_ID), made), copy), copy);
  expect(shownRecord(entry, bea)?.members).toEqual([ada, bea]);
  const { change, by } = nextToCommit(entry, bea) as ReadChange;
  expect([by, change]).toMatchObject([bea, { kind: 'kick', did: cal }]);
  const { log } = applyCommit(TEST_GROUP_ID, entry.log, { seq: 4, by: { did: bea }, at: 9, change, number: 1 });
  expect(log.record?.members).toEqual([ada, bea]);
});

test('commits without an effect do not fill the storage of other members', () => {
  const [ada, bea, cal] = TEST_PEOPLE_DIDS as [Did, Did, Did];
  const link = { hash: 'a'.repeat(64), expiresAt: 0 };
  const founded: GroupChange = { kind: 'create', random: 'r', name: 'Lab', dids: [bea, cal], link };
  const dids = Array.from({ length: 200 }, () => bea);
  const again: GroupChange = { kind: 'add', dids, names: dids.map(() => 'x'.repeat(60)) };
  const commits = Array.from({ length: 100 }, (_, i): ReadCommit => {
    const [seq, did] = [i + 1, i ? cal : ada];
    return { seq, by: { did }, at: seq, number: seq, id: `${seq}`, top: `${seq}`, change: i ? again : founded };
  });
  const { entry } = readOn(newEntry(TEST_GROUP_ID), { commits, latest: commits.length }, bea, 1);
  expect(entry.log.seq).toBe(100);
  expect(JSON.stringify(entry).length).toBeLessThan(10_000);
});

test("the name of a group is shown in one line, even if its owner's app has sent a name with a line break", () => {
  const [owner] = TEST_PEOPLE_DIDS as [Did];
  const founding: GroupChange = {
    ...{ kind: 'create', random: 'r', name: 'Ann\u202e\n(owner)', dids: [] },
    link: { hash: '', expiresAt: 0 },
  };
  const { entry } = withOwnChange(
    newEntry(TEST_GROUP_ID, { isWhole: true }),
    { change: founding, byName: '', at: 1 },
    owner,
  );
  expect(shownRecord(entry, owner)?.name).toBe('Ann (owner)');
});

describe('nobody regains lost rights when the gateway is restored from an older copy', () => {
  const [ada, bea, cal, dan] = TEST_PEOPLE_DIDS as [Did, Did, Did, Did];
  const link = { hash: 'a'.repeat(64), expiresAt: 0 };
  const known = [ada, bea, cal, dan];
  type Made = [by: Did, number: number, change: GroupChange];
  const logOf = (made: readonly Made[]): ReadCommit[] =>
    made.map(([did, number, change], i) => {
      const id = `${number} ${JSON.stringify(change)}`;
      return { seq: i + 1, by: { did }, at: i + 1, number, id, top: id, change, payload: 'signed' };
    });
  const founded: Made = [ada, 1, { kind: 'create', random: 'r', name: 'Lab', dids: [bea, cal, dan], link }];
  const appointed: Made = [ada, 2, { kind: 'admins', dids: [cal] }];
  const out = (did: Did): GroupChange => ({ kind: 'kick', did, name: '', known });
  const handedOn: Made = [ada, 3, { kind: 'transfer', did: bea, name: '', known }];

  test.each<[string, { before: readonly Made[]; since: readonly Made[]; seen: object; held: number }]>([
    [
      'a removed admin cannot remove anybody',
      {
        before: [[ada, 3, out(cal)]],
        since: [
          [cal, 1, out(bea)],
          [cal, 2, out(dan)],
        ],
        seen: { createdBy: ada, members: [ada, bea, dan], bannedDids: [cal] },
        held: 0,
      },
    ],
    [
      'a former admin cannot remove anybody',
      {
        before: [[ada, 3, { kind: 'admins', dids: [], known }]],
        since: [[cal, 1, out(dan)]],
        seen: { members: [ada, bea, cal, dan], admins: [], bannedDids: [] },
        held: 0,
      },
    ],
    [
      'a former owner can neither replace the change of the owner by another one nor remove the new owner',
      {
        before: [handedOn, [bea, 1, out(ada)]],
        since: [
          [ada, 3, { kind: 'transfer', did: ada, name: '', known }],
          [ada, 9, { kind: 'rename', name: 'Mine' }],
          [ada, 10, out(bea)],
        ],
        seen: { createdBy: bea, members: [cal, dan, bea], bannedDids: [ada] },
        held: 0,
      },
    ],
    [
      'if a former owner names a second successor, devices that know the first one keep to that and say so',
      {
        before: [handedOn],
        since: [
          [ada, 9, { kind: 'transfer', did: cal, name: '' }],
          [cal, 1, { kind: 'dissolve' }],
        ],
        seen: { createdBy: bea, members: [ada, bea, cal, dan], isClosed: undefined },
        held: 1,
      },
    ],
  ])('after the gateway was restored from an older copy, %s', (_, { before, since, seen, held }) => {
    let entry = newEntry(TEST_GROUP_ID);
    let log = logOf([founded, appointed, ...before]);
    const read = () => {
      for (let i = 0; i < 3; i++) entry = readOn(entry, { commits: log, latest: log.length }, dan, 9).entry;
      return shownRecord(entry, dan);
    };
    read();
    log = logOf([founded, appointed, ...since]);
    expect(read()).toMatchObject(seen);
    // The gateway's log lacks some commits. The members hand them in again.
    for (let next = nextToCommit(entry, dan); next; next = nextToCommit(entry, dan)) {
      const { by, number, change } = next as ReadChange;
      log = logOf([...log.map((one): Made => [one.by.did, one.number!, one.change!]), [by, number, change]]);
      read();
    }
    expect(read()).toMatchObject({ ...seen, split: { held, missing: before.length } });
    // A new device, which knows only the gateway's log, sees the same group, unless the owner has named two successors.
    const fresh = readOn(newEntry(TEST_GROUP_ID), { commits: log, latest: log.length }, bea, 9).entry;
    if (!held) expect(shownRecord(fresh, bea)).toMatchObject(seen);
  });

  test('whether a commit is allowed depends on its own content, even if it has the id of an earlier commit', () => {
    const logWith = (by: Did, number: number, change: GroupChange) =>
      logOf([founded, appointed, [by, number, change]]).map((one) =>
        one.change === change ? { ...one, id: 'same' } : one,
      );
    const readAll = (entry: GroupEntry, commits: ReadCommit[]) =>
      readOn(entry, { commits, latest: commits.length }, ada, 9).entry;
    const readAfter = (former: ReadCommit[], log: ReadCommit[]) =>
      readAll(readAll(readAll(newEntry(TEST_GROUP_ID), former), log), log);

    const log = logWith(cal, 1, out(dan));
    const { record } = readAll(newEntry(TEST_GROUP_ID), log).log;
    expect(readAfter(logWith(cal, 1, out(bea)), log).log.record).toEqual(record);
    // This device has already read that Cal was removed, so his commit does not count.
    expect(readAfter(logWith(ada, 3, out(cal)), log).read.map(({ by }) => by)).not.toContain(cal);
  });
});
