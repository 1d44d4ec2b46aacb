import { expect, test, vi } from 'vitest';
import type { Did, GroupId } from '../../foundation/records';
import { groupIdOf } from '../../protocol/groups/groupId';
import { type GroupEntry, newEntry } from './groupEntry';
import { createLogReader } from './logReader';
import { type ReadCommit, readOn } from './readOn';

const [ANN, BOB] = [1, 2].map((n): Did => `did:quor:${String(n).repeat(32)}`) as [Did, Did];
const LAB = groupIdOf(ANN, 'r');

test('what the gateway lost is not given up before it has said what it takes', async () => {
  const link = { hash: 'a'.repeat(64), expiresAt: 0 };
  const made = (seq: number, change: ReadCommit['change']): ReadCommit => ({
    ...{ seq, by: { did: ANN }, at: seq, number: seq, id: `${seq}`, top: `${seq}`, payload: 'signed', change },
  });
  const founded = made(1, { kind: 'create', random: 'r', name: 'Lab', dids: [BOB], link });
  const renamed = made(2, { kind: 'rename', name: 'Mosses' });
  let entry: GroupEntry = newEntry(LAB);
  for (const commits of [[founded, renamed], [founded], [founded]])
    entry = readOn(entry, { commits, latest: commits.length }, { me: BOB, takesAll: true }, 9).entry;
  expect(entry.missing).toHaveLength(1);

  // The page was loaded anew. Others commit something before the gateway answers.
  const entries = {
    me: () => BOB,
    get: () => entry,
    update: async (_: GroupId, change: (old: GroupEntry) => GroupEntry) => (entry = change(entry)),
  };
  const services = { session: { crypto: { checkCommits: async () => [false] }, gateway: { isReady: () => false } } };
  const store = { get: () => ({ isCryptoLeader: true }) };
  const reader = createLogReader({ store, services, entries, now: () => 9, taken: () => {} } as never);
  reader.takeCommit({ group_id: LAB, seq: 2, term: 1, sender_did: ANN, payload_hex: '7b7d', taken_at: 9 });
  await vi.waitFor(() => expect(entry.log.seq).toBe(2));
  expect(entry.missing).toHaveLength(1);
});
