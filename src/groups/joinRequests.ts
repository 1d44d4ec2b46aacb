/** Somebody shows a link, or is told that it does not open. */

import type { App } from '../foundation/app';
import { sharedNow } from '../foundation/clock';
import { includesDid, sameDid } from '../foundation/did';
import type { Did } from '../foundation/records';
import type { Arrival } from '../messaging/arrival';
import { findContact, findGroup, updateContact } from '../messaging/contactList';
import { opensGroup } from '../protocol/groups/groupId';
import { kickPayload } from '../protocol/groups/groupPayloads';
import type { PayloadOf } from '../protocol/groups/parseGroupPayload';
import { isGroupMember } from '../protocol/groups/roles';

/**
 * Lets in whoever shows the token that counts; everybody hears of it by the log. Any member may do that. Several were asked: whoever has
 * come and gone since needs nothing more.
 */
export async function takeJoinRequest(
  { store, services }: App,
  { groupId, memberName, token = '' }: PayloadOf<'group_join'>,
  { senderDid, relayedAt }: Arrival,
): Promise<void> {
  const known = () => findGroup(store.get().groups, groupId);
  const me = store.get().myIdentity?.did ?? '';
  if (!known() || sameDid(senderDid, me)) return;
  // The link may have been revoked since this device was last here.
  const { groupLogs } = services;
  await groupLogs.whenRead(groupId);
  // It may also be revoked right now.
  if (known()?.link && opensGroup(known()!, token, sharedNow()))
    await groupLogs.readUpTo(groupId, groupLogs.seqOf(groupId) + 1);
  const group = known();
  if (!group || group.isClosed || !isGroupMember(group, me) || isGroupMember(group, senderDid)) return;
  if (includesDid(group.bannedDids, senderDid)) {
    const answer = kickPayload(groupId, senderDid, memberName, me, '');
    return services.groupKeys.tell(senderDid, answer, { notify: false });
  }
  if ((groupLogs.wentAt(groupId, senderDid) ?? 0) > relayedAt) return;
  if (!opensGroup(group, token, sharedNow())) {
    console.warn('[Groups] not let in: the link does not count, or no longer', senderDid, groupId);
    return;
  }
  await groupLogs.change(groupId, { kind: 'add', dids: [senderDid], names: [memberName], byLink: true });
}

/** The user has asked to be let in, and whoever was asked says that they were removed before. Members learn that from the log. */
export function takeRefusal({ store }: App, { groupId }: PayloadOf<'group_kick'>, senderDid: Did): void {
  const group = findGroup(store.get().groups, groupId);
  if (group?.standing !== 'asked' || !includesDid([group.createdBy, ...(group.admins ?? [])], senderDid)) return;
  store.set('contacts', (all) =>
    findContact(all, groupId)
      ? updateContact(all, groupId, (contact) => ({ ...contact, removedFromGroup: true }))
      : all,
  );
}
