import { expect, test, vi } from 'vitest';
import type { Did } from '../foundation/records';
import { controlKinds } from '../messaging/controlKinds';
import type { GroupChange } from '../protocol/groups/groupChange';
import { groupIdOf, hashOfToken } from '../protocol/groups/groupId';
import { takeJoinRequest } from './joinRequests';
import { leavesSince, newEntry, shownRecord } from './logs/groupEntry';
import { type ReadCommit, readOn } from './logs/readOn';

const [ANN, BOB, CAL] = [1, 2, 3].map((n): Did => `did:quor:${String(n).repeat(32)}`) as [Did, Did, Did];
const TEST_GROUP_ID = groupIdOf(ANN, 'r');
const HOUR_MS = 3_600_000;

test('a person who keeps leaving a group can join it again by the invite link only a few times a day', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const commits: ReadCommit[] = [];
  const make = (by: Did, change: GroupChange, at: number) => {
    const seq = commits.length + 1;
    commits.push({ seq, by: { did: by }, at, change, number: seq, id: `${seq}`, top: `${seq}` });
  };
  const now = Date.now();
  const link = { hash: hashOfToken('t'), expiresAt: 0 };
  make(ANN, { kind: 'create', random: 'r', name: 'Lab', dids: [BOB, CAL], link }, now - 99 * HOUR_MS);

  async function isLetIn(): Promise<boolean> {
    const { entry } = readOn(newEntry(TEST_GROUP_ID), { commits, latest: commits.length }, BOB, now);
    const change = vi.fn();
    const groupLogs = {
      knowsLinkToken: () => true,
      ...{ whenRead() {}, readUpTo() {}, seqOf: () => 0, departedAt: () => 0, change },
      leavesSince: (_: string, did: Did, since: number) => leavesSince(entry, did, since),
    };
    const state = {
      groups: [shownRecord(entry, BOB)],
      myIdentity: { did: BOB },
      contacts: [{ did: TEST_GROUP_ID, isGroup: true }],
    };
    const app = { store: { get: () => state }, services: { groupLogs } } as never;
    const request = {
      kind: 'group_join',
      groupId: TEST_GROUP_ID,
      memberDid: CAL,
      memberName: 'Cal',
      token: 't',
    } as const;
    await takeJoinRequest(app, request, { senderDid: CAL, relayedAt: now } as never);
    return change.mock.calls.length > 0;
  }

  const leaveAndReturn = (at: number) => {
    make(CAL, { kind: 'leave' }, at);
    make(BOB, { kind: 'add', dids: [CAL], names: [''], byLink: true }, at);
  };
  for (let i = 0; i < 9; i++) leaveAndReturn(now - 30 * HOUR_MS);
  for (let i = 0; i < 3; i++) leaveAndReturn(now - HOUR_MS);
  make(CAL, { kind: 'leave' }, now - HOUR_MS);
  expect(await isLetIn()).toBe(true);
  make(BOB, { kind: 'add', dids: [CAL], names: [''], byLink: true }, now - HOUR_MS);
  make(CAL, { kind: 'leave' }, now - HOUR_MS);
  expect(await isLetIn()).toBe(false);
});

test('only a member who received the user’s request to join can say that the invite link is no longer valid, and only about that link', () => {
  const [hash, other] = ['t', 'u'].map(hashOfToken) as [string, string];
  const asked = { id: TEST_GROUP_ID, createdBy: ANN, admins: [BOB], standing: 'asked', link: { hash, expiresAt: 0 } };
  const isHeard = (senderDid: Did, said: string, group: object = asked) =>
    controlKinds.link_over.from(
      { kind: 'link_over', groupId: TEST_GROUP_ID, hash: said },
      { senderDid } as never,
      {
        groups: [group],
      } as never,
    );
  expect([ANN, BOB, CAL].map((did) => isHeard(did, hash))).toEqual([true, true, false]);
  expect([isHeard(ANN, other), isHeard(ANN, hash, { ...asked, standing: undefined })]).toEqual([false, false]);
});
