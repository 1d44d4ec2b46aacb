/** Apps that are not like ours: some of the version before, and some that somebody has changed. */
import { parseFields, readFields } from '../../foundation/readers';
import type { Did, GroupId } from '../../foundation/records';
import type { GroupCommit } from '../../gateway/wire';
import type { TestUser } from '../../messaging/testing/testUser';
import type { GroupChange } from '../../protocol/groups/groupChange';
import { claimOf, encodeCommit, type UnsignedCommit } from '../../protocol/groups/groupCommit';
import { joinPayload } from '../../protocol/groups/groupPayloads';
import { groupOf } from './people';

const toText = (hex: string) => Buffer.from(hex, 'hex').toString();
const toHex = (text: string) => Buffer.from(text).toString('hex');

/**
 * From now on this app neither says nor reads what the version before did not know of: that somebody comes back with their mute. And with
 * each change it sends a copy of the group.
 */
export function behaveAsBefore(user: TestUser): void {
  const { gateway, crypto } = user.services.session!;
  /** What was signed, by what this app reads of it. */
  const signed = new Map<string, string>();

  function asRead(commit: GroupCommit): GroupCommit {
    const fields = parseFields(toText(commit.payload_hex));
    const { keepsMutes, ...change } = readFields(fields?.change) ?? {};
    if (!keepsMutes) return commit;
    const payload_hex = toHex(JSON.stringify({ ...fields, change }));
    const [read, written] = [payload_hex, commit.payload_hex].map((hex) => claimOf(commit.group_id, hex)?.signed ?? '');
    signed.set(read!, written!);
    return { ...commit, payload_hex };
  }
  const check = crypto.checkCommits;
  crypto.checkCommits = (commits) => check(commits.map((one) => ({ ...one, text: signed.get(one.text) ?? one.text })));
  // biome-ignore lint/complexity/useLiteralKeys: what comes by the line
  const { onGroupCommit, onGroupSync } = { ...gateway['callbacks'] };
  gateway.onGroupCommit((commit) => onGroupCommit?.(asRead(commit)));
  gateway.onGroupSync((answer) => onGroupSync?.({ ...answer, commits: answer.commits.map(asRead) }));

  const submit = gateway.submitGroupCommit.bind(gateway);
  gateway.submitGroupCommit = (groupId, epoch, payloadHex) => {
    const { proof, change, byName } = parseFields(toText(payloadHex)) as unknown as UnsignedCommit;
    const { signature: _, ...claims } = proof as typeof proof & { signature: string };
    if (claims.identityKey !== crypto.ed25519Hex) return submit(groupId, epoch, payloadHex);
    const { keepsMutes: __, ...said } = change as GroupChange & { keepsMutes?: true };
    const { members, bannedDids, createdBy, admins, name: groupName } = groupOf(user, groupId) ?? {};
    const copy = { groupName, members, createdBy, bannedDids, admins };
    void encodeCommit({ ...copy, groupId, byName, change: said, proof: claims }, crypto.signCommit).then((payload) =>
      submit(groupId, epoch, payload),
    );
    return true;
  };
}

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
