import { expect, test } from 'vitest';
import type { Did } from '../../foundation/records';
import { applyCommit, emptyLog, type LoggedGroup } from '../../protocol/groups/applyCommit';
import type { GroupChange } from '../../protocol/groups/groupChange';
import { groupIdOf } from '../../protocol/groups/groupId';
import { beginEntry, forgetEntry, type GroupEntry, isIn, newEntry, shownRecord, withOwnChange } from './groupEntry';
import { type ReadCommit, readOn } from './readOn';

const PEOPLE = [1, 2, 3, 4, 5].map((n): Did => `did:quor:${n.toString(16).padStart(32, '0')}`);
const LAB = groupIdOf(PEOPLE[0]!, 'r');

/** Mulberry32: the same seed plays the same schedule. */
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

/** Five devices and a gateway that orders what they send, without anything between them. */
function play(seed: number, steps: number) {
  const { chance, pick } = dice(seed);
  let time = 0;
  let commits: ReadCommit[] = [];
  let copies: LoggedGroup[] = [emptyLog];
  const devices = new Map<Did, GroupEntry>();
  const truth = () => copies.at(-1)!;

  function own(me: Did, change: GroupChange) {
    const entry = devices.get(me);
    if (entry) devices.set(me, withOwnChange(entry, { change, byName: '', at: ++time }, me).entry);
  }
  function sync(me: Did) {
    for (let i = 0; i < 100; i++) {
      const entry = devices.get(me);
      if (!entry || (entry.goneAt !== undefined && !entry.due.length)) return;
      const log = truth();
      const latest = log.record?.members.includes(me) ? log.seq : (log.went[me]?.seq ?? 0);
      const after = Math.max(0, entry.log.seq - 1);
      const answer = { commits: commits.slice(after, Math.min(latest, after + 3)), latest };
      const { entry: next, state } = readOn(entry, answer, me, ++time);
      devices.set(me, next);
      if (state === 'read') return;
    }
    throw new Error(`${me} reads for ever`);
  }
  function commit(me: Did) {
    const entry = devices.get(me);
    const due = entry?.due[0];
    const log = truth();
    if (!entry || !due || (log.seq && !log.record?.members.includes(me))) return;
    const { id, change } = due;
    const number = (entry.log.numbers[me] ?? 0) + 1;
    const next: ReadCommit = {
      seq: log.seq + 1,
      by: { did: me },
      at: ++time,
      change,
      number,
      id,
      top: `${id} ${time}`,
    };
    const { log: after } = applyCommit(LAB, log, next);
    if (!after.record) return;
    commits.push(next);
    copies.push(after);
  }
  /** Somebody in the group tells them of it. */
  const invite = (me: Did) =>
    devices.set(me, beginEntry(devices.get(me), LAB, { name: 'Lab', lastCommitSeq: truth().seq }));

  const link = { hash: 'a'.repeat(64), expiresAt: 0 };
  devices.set(PEOPLE[0]!, newEntry(LAB, { isWhole: true }));
  own(PEOPLE[0]!, { kind: 'create', random: 'r', name: 'Lab', dids: PEOPLE.slice(1, 4), link });

  for (let step = 0; step < steps; step++) {
    const [me, other] = [pick(PEOPLE), pick(PEOPLE)];
    const change = pick<GroupChange>([
      { kind: 'rename', name: `n${step}` },
      { kind: 'notice', text: `t${step}` },
      { kind: 'add', dids: [other], names: [''] },
      { kind: 'kick', did: other, name: '' },
      { kind: 'admins', dids: [pick(PEOPLE), other] },
      { kind: 'transfer', did: other, name: '' },
      { kind: 'mute', did: other, name: '', expiresAt: pick([0, -1]) },
      { kind: 'mute_all', muteAll: chance(0.5) },
    ]);
    const before = devices.get(me)?.epoch ?? 0;
    const what = pick(['sync', 'sync', 'commit', 'commit', 'change']);
    if (what === 'sync') sync(me);
    else if (what === 'commit') commit(me);
    else if (chance(0.06)) {
      own(me, { kind: 'leave' });
      const left = devices.has(me) && forgetEntry(devices.get(me)!);
      if (left) devices.set(me, left);
    } else if (chance(0.05) && commits.length > 2) {
      // The gateway is brought back from an older copy.
      const kept = commits.length - pick([1, 2]);
      [commits, copies] = [commits.slice(0, kept), copies.slice(0, kept + 1)];
    } else if (change.kind === 'kick' && chance(0.8)) continue;
    else own(me, change);
    expect(devices.get(me)?.epoch ?? 0, 'an epoch never falls').toBeGreaterThanOrEqual(before);
    for (const did of truth().record?.members ?? [])
      if (!devices.has(did) || devices.get(did)!.goneAt !== undefined) invite(did);
  }
  // All come online, and go on until nobody has anything to say.
  for (let i = 0; i < 60; i++)
    for (const me of PEOPLE) {
      // A text comes in.
      if (isIn(truth().record, me)) devices.set(me, beginEntry(devices.get(me), LAB));
      sync(me);
      commit(me);
      sync(me);
    }
  return {
    record: truth().record,
    shown: PEOPLE.map((me) => devices.get(me) && shownRecord(devices.get(me)!, me)),
    devices,
  };
}

test('whatever people change, and whatever the gateway forgets, all see the same group in the end', () => {
  for (let seed = 1; seed <= (Number(process.env.SCHEDULES) || 400); seed++) {
    const { record, shown, devices } = play(seed, 60);
    for (const [i, me] of PEOPLE.entries()) {
      const group = shown[i];
      const named = `seed ${seed}, person ${i}`;
      expect(devices.get(me)?.due ?? [], named).toEqual([]);
      if (!isIn(record, me)) expect(isIn(group, me), named).toBe(false);
      else expect({ ...group, epoch: 1, lastCommitSeq: 0 }, named).toEqual({ ...record, epoch: 1, lastCommitSeq: 0 });
    }
  }
});

test('a member who opens the link on a new device is in as soon as the log was read', () => {
  const [ada, me] = [PEOPLE[0]!, PEOPLE[1]!];
  const link = { hash: 'a'.repeat(64), expiresAt: 0 };
  const made = (seq: number, change: GroupChange): ReadCommit => ({
    ...{ seq, by: { did: ada }, at: seq, number: seq, top: String(seq), change },
  });
  const founded = made(1, { kind: 'create', random: 'r', name: 'Lab', dids: [me], link });
  const asked = beginEntry(undefined, LAB, { name: 'Lab', createdBy: ada, standing: 'asked' });
  expect(shownRecord(asked, me)?.standing).toBe('asked');
  let { entry } = readOn(asked, { commits: [founded], latest: 1 }, me, 2);
  entry = readOn(entry, { commits: [made(2, { kind: 'rename', name: 'Lab 2' })], latest: 2 }, me, 3).entry;
  expect(shownRecord(entry, me)).toMatchObject({ name: 'Lab 2', members: [ada, me], standing: undefined });
});
