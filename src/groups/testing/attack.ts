import type { Did, GroupId } from '../../foundation/records';
import type { TestUser } from '../../messaging/testing/testUser';
import type { GroupChange } from '../../protocol/groups/groupChange';
import { encodeCommit } from '../../protocol/groups/groupCommit';
import { joinPayload } from '../../protocol/groups/groupPayloads';

const FAKE_MEMBERS_REMOVED_BY_TEST_ATTACKER = 40;

/** Signs a change of a group and sends it to the gateway, without the app's check whether the user may make it. */
export async function signChange(
  { name, services }: TestUser,
  groupId: GroupId,
  change: GroupChange,
  number: number,
): Promise<void> {
  const { crypto, gateway } = services.session!;
  const proof = { id: `${name} ${number}`, number, identityKey: crypto.ed25519Hex };
  gateway.submitGroupCommit(groupId, 1, await encodeCommit({ groupId, change, proof }, crypto.signCommit));
}

/**
 * Sends everything that a modified app can send to a group, whether its user is an admin, a member, a removed member or a stranger. Each
 * call needs a higher `start`, because the commits that it sends are numbered from there.
 */
export async function attack(user: TestUser, groupId: GroupId, others: readonly Did[], start: number): Promise<void> {
  const strangers = Array.from(
    { length: FAKE_MEMBERS_REMOVED_BY_TEST_ATTACKER },
    (_, i) => `did:quor:${(start + i).toString(16).padStart(32, '0')}`,
  );
  const changes: GroupChange[] = [
    ...strangers.map((did): GroupChange => ({ kind: 'kick', did, name: '' })),
    { kind: 'add', dids: [user.did], names: ['Me'] },
    { kind: 'admins', dids: [user.did, ...others] },
    { kind: 'transfer', did: user.did, name: 'Me' },
  ];
  for (const [i, change] of changes.entries()) await signChange(user, groupId, change, start + i);
  for (const did of others)
    await user.services.groupKeys.tell(did, joinPayload(groupId, user.did, user.name, 'guessed'), { notify: false });
}
