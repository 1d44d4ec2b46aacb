import { describe, expect, test, vi } from 'vitest';
import type { Did, GroupId, GroupTimer } from '../../foundation/records';
import type { GroupChange } from '../../protocol/groups/groupChange';
import { encodeCommit } from '../../protocol/groups/groupCommit';
import { groupIdOf } from '../../protocol/groups/groupId';
import { type GroupEntry, newEntry } from './groupEntry';
import { createLogReader } from './logReader';
import { type ReadCommit, readOn } from './readOn';

const [ANN, BOB] = [1, 2].map((n): Did => `did:quor:${String(n).repeat(32)}`) as [Did, Did];
const TEST_GROUP_ID = groupIdOf(ANN, 'r');
const otherDevice = { isKnown: () => false };

test('a commit that the gateway lost is not forgotten if a new commit arrives before the app has read the log again', async () => {
  const link = { hash: 'a'.repeat(64), expiresAt: 0 };
  const made = (seq: number, change: ReadCommit['change']): ReadCommit => ({
    ...{ seq, by: { did: ANN }, at: seq, number: seq, id: `${seq}`, top: `${seq}`, payload: 'signed', change },
  });
  const founded = made(1, { kind: 'create', random: 'r', name: 'Lab', dids: [BOB], link });
  const renamed = made(2, { kind: 'rename', name: 'Mosses' });
  let entry: GroupEntry = newEntry(TEST_GROUP_ID);
  for (const commits of [[founded, renamed], [founded], [founded]])
    entry = readOn(entry, { commits, latest: commits.length }, BOB, 9).entry;
  expect(entry.missing).toHaveLength(1);

  // The page was reloaded. Before the app has read the group's log again, a new commit of another member arrives.
  const entries = {
    me: () => BOB,
    get: () => entry,
    update: async (_: GroupId, change: (old: GroupEntry) => GroupEntry) => (entry = change(entry)),
  };
  const services = {
    otherDevice,
    session: { crypto: { checkCommits: async () => [false] }, gateway: { isReady: () => false } },
  };
  const store = { get: () => ({ isCryptoLeader: true }) };
  const reader = createLogReader({ store, services, entries, now: () => 9, taken: () => {} } as never);
  reader.takeCommit({ group_id: TEST_GROUP_ID, seq: 2, term: 1, sender_did: ANN, payload_hex: '7b7d', taken_at: 9 });
  await vi.waitFor(() => expect(entry.log.seq).toBe(2), 60_000);
  expect(entry.missing).toHaveLength(1);
});

test('the whole log is read again if its last commit was accepted at another time than before', async () => {
  const payload = async (number: number, change: GroupChange) => {
    const proof = { id: `${number}`, number, identityKey: 'a'.repeat(64) };
    return encodeCommit({ groupId: TEST_GROUP_ID, change, proof }, async () => `${number}`.repeat(128));
  };
  const link = { hash: 'a'.repeat(64), expiresAt: 0 };
  const founded = await payload(1, { kind: 'create', random: 'r', name: 'Lab', dids: [BOB], link });
  const renamed = await payload(2, { kind: 'rename', name: 'Mosses' });
  let entry: GroupEntry = newEntry(TEST_GROUP_ID);
  const entries = {
    me: () => BOB,
    get: () => entry,
    update: async (_: GroupId, change: (old: GroupEntry) => GroupEntry) => (entry = change(entry)),
  };
  const crypto = { checkCommits: async (all: unknown[]) => all.map(() => true) };
  const services = { otherDevice, session: { crypto, gateway: { isReady: () => false } } };
  const store = { get: () => ({ isCryptoLeader: true, conversations: {} }), set: () => {} };
  const reader = createLogReader({ store, services, entries, now: () => 9, taken: () => {} } as never);
  const sync = (...commits: [seq: number, payload_hex: string, taken_at: number][]) =>
    reader.takeSync({
      ...{ group_id: TEST_GROUP_ID, latest_seq: 2 },
      commits: commits.map(([seq, payload_hex, taken_at]) => ({
        ...{ group_id: TEST_GROUP_ID, seq, term: 1, sender_did: ANN, payload_hex, taken_at },
      })),
    });
  sync([1, founded, 1], [2, renamed, 2]);
  await vi.waitFor(() => expect(entry).toMatchObject({ isWhole: true, log: { seq: 2 } }), 60_000);
  sync([2, renamed, 2]);
  await vi.waitFor(() => expect(reader.hasRead(TEST_GROUP_ID)).toBe(true), 60_000);
  expect(entry.isWhole).toBe(true);
  const known = entry;
  sync([2, renamed, 7]);
  await vi.waitFor(() => expect(entry.isWhole).toBe(false), 60_000);

  // With the third commit, the gateway says when it accepted the second one. If the app knows a different time, the gateway's log has
  // changed, and the app reads it again.
  entry = known;
  const next = { group_id: TEST_GROUP_ID, seq: 3, term: 1, sender_did: ANN, payload_hex: renamed, taken_at: 8 };
  reader.takeCommit({ ...next, former_at: 7 });
  await vi.waitFor(() => expect(entry.isWhole).toBe(false), 60_000);
  entry = known;
  reader.takeCommit({ ...next, former_at: 2 });
  await vi.waitFor(() => expect(entry).toMatchObject({ isWhole: true, log: { seq: 3 } }), 60_000);
});

test('a commit with a number that an earlier commit already has makes the app read the group’s log again', async () => {
  const known = newEntry(TEST_GROUP_ID);
  const entry: GroupEntry = { ...known, log: { ...known.log, seq: 3 } };
  const syncGroupCommits = vi.fn(() => true);
  const services = { otherDevice, session: { gateway: { isReady: () => true, syncGroupCommits } } };
  const store = { get: () => ({ isCryptoLeader: true }) };
  const entries = { me: () => BOB, get: () => entry };
  const reader = createLogReader({ store, services, entries, now: () => 9, taken: () => {} } as never);
  reader.takeCommit({ group_id: TEST_GROUP_ID, seq: 2, term: 1, sender_did: ANN, payload_hex: '7b7d', taken_at: 9 });
  expect(syncGroupCommits.mock.calls).toEqual([[TEST_GROUP_ID, 2]]);
});

describe('how the long log of a group is read', () => {
  const LOG_LENGTH = 1_050;
  /** Makes each commit as long as one that contains a copy of the group. */
  const copy = 'a'.repeat(4_000);
  const link = { hash: 'a'.repeat(64), expiresAt: 0 };
  const logOf = (name: string) =>
    Promise.all(
      Array.from({ length: LOG_LENGTH }, async (_, i) => {
        const change: GroupChange = i
          ? { kind: 'rename', name: `${name} ${i}` }
          : { kind: 'create', random: 'r', name, dids: [BOB], link };
        const proof = { id: `${name} ${i}`, number: i + 1, identityKey: 'a'.repeat(64) };
        const payload_hex = await encodeCommit({ ...{ copy }, groupId: TEST_GROUP_ID, change, proof }, async () =>
          (name === 'Ferns' ? 'b' : 'c').repeat(128),
        );
        return { group_id: TEST_GROUP_ID, seq: i + 1, term: 1, sender_did: ANN, payload_hex, taken_at: i };
      }),
    );

  const both = Promise.all([logOf('Ferns'), logOf('Mosses')]);

  test.each<[when: string, question: number, name: string, timer?: GroupTimer]>([
    ['without any disturbance', 0, 'Ferns'],
    ['although another setting of the group is stored meanwhile, which is kept', 3, 'Ferns', { seconds: 60, setAt: 5 }],
    ['although the gateway is restored with another log before any part is stored', 3, 'Mosses'],
    ['although the gateway is restored with another log after a part is stored', 7, 'Mosses'],
    ['although the connection breaks before any part is stored', 3, 'Ferns'],
    ['although the connection breaks after a part is stored', 7, 'Ferns'],
  ])('a long log is read completely and stored in few parts, %s', async (_, question, name, timer) => {
    const [ferns, mosses] = await both;
    let log = ferns;
    let entry: GroupEntry = newEntry(TEST_GROUP_ID);
    let [stored, questions] = [0, 0];
    const entries = {
      me: () => BOB,
      get: () => entry,
      all: () => [entry],
      update: async (_: GroupId, change: (old: GroupEntry) => GroupEntry) => {
        stored++;
        entry = change(entry);
      },
    };
    const answer = (after: number) => {
      if (++questions === question) {
        if (timer) entry = { ...entry, timer };
        else if (name === 'Ferns') return reader.afterLogin();
        else log = mosses;
      }
      reader.takeSync({ group_id: TEST_GROUP_ID, latest_seq: LOG_LENGTH, commits: log.slice(after, after + 100) });
    };
    const gateway = {
      isReady: () => true,
      syncGroupCommits: (_: GroupId, after: number) => Boolean(setTimeout(answer, 0, after)),
    };
    const crypto = { checkCommits: async (all: unknown[]) => all.map(() => true) };
    const store = { get: () => ({ isCryptoLeader: true, conversations: {} }), set: () => {} };
    const services = { otherDevice, session: { crypto, gateway } };
    const reader = createLogReader({ store, services, entries, now: () => 9, taken: () => {} } as never);
    reader.ask(TEST_GROUP_ID);
    await vi.waitFor(() => expect(reader.hasRead(TEST_GROUP_ID)).toBe(true), 30_000);
    expect(entry).toMatchObject({
      isWhole: true,
      log: { seq: LOG_LENGTH, record: { name: `${name} ${LOG_LENGTH - 1}` } },
    });
    expect(entry.timer).toEqual(timer);
    const ids = Array.from({ length: 1_000 }, (_, i) => `${name} ${LOG_LENGTH - 1_000 + i}`);
    expect(entry.read.map(({ id }) => id)).toEqual(ids);
    expect(stored).toBeLessThan(8);
  });
});
