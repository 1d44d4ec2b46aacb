/** Apps that somebody has changed. */
import type { Did, GroupId } from '../../foundation/records';
import type { TestUser } from '../../messaging/testing/testUser';
import type { GroupChange } from '../../protocol/groups/groupChange';
import { encodeCommit } from '../../protocol/groups/groupCommit';
import { joinPayload } from '../../protocol/groups/groupPayloads';

const STRANGERS = 40;

/** Whatever somebody can do to a group whose app does as they please: as an admin, as a member, removed, or as a stranger. `start` rises. */
export async function attack(user: TestUser, groupId: GroupId, others: readonly Did[], start: number): Promise<void> {
  const { crypto, gateway } = user.services.session!;
  const strangers = Array.from(
    { length: STRANGERS },
    (_, i) => `did:quor:${(start + i).toString(16).padStart(32, '0')}`,
  );
  const changes: GroupChange[] = [
    ...strangers.map((did): GroupChange => ({ kind: 'kick', did, name: '' })),
    { kind: 'add', dids: [user.did], names: ['Me'] },
    { kind: 'admins', dids: [user.did, ...others] },
    { kind: 'transfer', did: user.did, name: 'Me' },
  ];
  for (const [i, change] of changes.entries()) {
    const proof = { id: `${user.name} ${start} ${i}`, number: start + i, identityKey: crypto.ed25519Hex };
    gateway.submitGroupCommit(groupId, 1, await encodeCommit({ groupId, change, proof }, crypto.signCommit));
  }
  for (const did of others)
    await user.services.groupKeys.tell(did, joinPayload(groupId, user.did, user.name, 'guessed'), { notify: false });
}
