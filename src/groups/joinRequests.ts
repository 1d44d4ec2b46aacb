/** Handles requests to join a group by its invite link: lets people in, or refuses them. */
import type { App } from '../foundation/app';
import { sharedNow } from '../foundation/clock';
import { includesDid, normalizeDid, sameDid } from '../foundation/did';
import { givenName } from '../foundation/displayNames';
import type { Did } from '../foundation/records';
import type { Arrival } from '../messaging/arrival';
import { findContact, findGroup, hasAnswered, updateContact } from '../messaging/contactList';
import { encodeLinkOverControl } from '../protocol/controlMessage';
import { isBanned } from '../protocol/groups/bans';
import { hashOfToken, isValidInviteToken } from '../protocol/groups/groupId';
import { joinPayload, kickPayload } from '../protocol/groups/groupPayloads';
import type { PayloadOf } from '../protocol/groups/parseGroupPayload';
import { isGroupMember, MAX_GROUP_MEMBERS } from '../protocol/groups/roles';

/**
 * A person who has left the group this many times in a day is not let in again. Otherwise somebody who keeps leaving and joining would make
 * the group's log very long for all members.
 */
const GROUP_DEPARTURES_PER_DAY_THAT_PREVENT_REJOINING = 5;
const DAY_MS = 86_400_000;

/**
 * Adds a person who shows the token of the valid invite link. Several members receive the same request, so it is ignored if the person
 * has joined or left since.
 */
export async function takeJoinRequest(
  { store, services }: App,
  { groupId, memberName, token = '' }: PayloadOf<'group_join'>,
  { senderDid, relayedAt }: Arrival,
): Promise<void> {
  const { groupLogs, groupKeys } = services;
  const me = store.get().myIdentity?.did ?? '';
  if (!findGroup(store.get().groups, groupId) || sameDid(senderDid, me)) return;

  function judge() {
    const group = findGroup(store.get().groups, groupId);
    if (group?.isClosed) return 'the link does not count, or no longer';
    if (!group || !isGroupMember(group, me) || isGroupMember(group, senderDid)) return 'nothing to do';
    if (!hasAnswered(store.get(), groupId) || group.needsUpdate) return 'nothing to do';
    if (isBanned(group.bannedDids, normalizeDid(senderDid))) return 'removed';
    if ((groupLogs.departedAt(groupId, senderDid) ?? 0) > relayedAt) return 'nothing to do';
    if (
      groupLogs.leavesSince(groupId, senderDid, sharedNow() - DAY_MS) >= GROUP_DEPARTURES_PER_DAY_THAT_PREVENT_REJOINING
    )
      return 'back often enough today';
    if (!isValidInviteToken(group, token, sharedNow())) return 'the link does not count, or no longer';
    return group.members.length < MAX_GROUP_MEMBERS ? 'welcome' : 'full';
  }
  // Before letting the person in, read the group's log: the invite link may have been revoked while this device was offline, or just now.
  await groupLogs.whenRead(groupId);
  if (judge() === 'welcome') await groupLogs.readUpTo(groupId, groupLogs.seqOf(groupId) + 1);
  const verdict = judge();
  if (verdict === 'welcome')
    await groupLogs.change(groupId, { kind: 'add', dids: [senderDid], names: [memberName], byLink: true });
  else if (verdict === 'removed')
    await groupKeys.tell(
      senderDid,
      kickPayload(groupId, senderDid, givenName(senderDid, store.get().contacts), me, ''),
    );
  else console.warn('[Groups] not let in:', verdict, senderDid, groupId);
  // A request with a wrong token gets no answer, so that nobody can learn anything by guessing tokens. Only removed people were answered
  // above, even with a wrong token.
  const wasLink = verdict === 'the link does not count, or no longer' && groupLogs.knowsLinkToken(groupId, token);
  const isFull = verdict === 'full' || undefined;
  if (wasLink || isFull)
    await groupKeys.tell(senderDid, encodeLinkOverControl(groupId, hashOfToken(token), isFull), { notify: false });
}

/**
 * Called when this person has begun a new encryption session, for example on a new phone. If the user has asked them to be let into a
 * group, asks again, because the new phone could not read the earlier request.
 */
export async function repeatJoinRequests({ store, services }: App, did: Did): Promise<void> {
  const { groups, myIdentity: me } = store.get();
  for (const { id, standing, createdBy, admins = [], inviteLink } of groups) {
    if (!me || standing !== 'asked' || !inviteLink || !includesDid([createdBy, ...admins], did)) continue;
    await services.groupKeys.tell(did, joinPayload(id, me.did, me.nickname, inviteLink.token), { asksFor: id });
  }
}

/**
 * Called when a member refuses the user's request to join, because the user was removed from the group before. Only the owner's refusal
 * counts. A forged link may name a wrong owner, so the user can still open another invite link.
 */
export function takeJoinRefusal({ store }: App, { groupId }: PayloadOf<'group_kick'>, senderDid: Did): void {
  const group = findGroup(store.get().groups, groupId);
  if (group?.standing !== 'asked' || !sameDid(group.createdBy, senderDid)) return;
  store.set('contacts', (all) =>
    findContact(all, groupId)
      ? updateContact(all, groupId, (contact) => ({ ...contact, removedFromGroup: true }))
      : all,
  );
}
