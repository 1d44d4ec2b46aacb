/** Somebody shows a link, or is told that it does not open. */
import type { App } from '../foundation/app';
import { sharedNow } from '../foundation/clock';
import { includesDid, normalizeDid, sameDid } from '../foundation/did';
import { givenName } from '../foundation/displayNames';
import type { Did } from '../foundation/records';
import type { Arrival } from '../messaging/arrival';
import { findContact, findGroup, hasAnswered, updateContact } from '../messaging/contactList';
import { encodeLinkOverControl } from '../protocol/controlMessage';
import { isBanned } from '../protocol/groups/bans';
import { hashOfToken, opensGroup } from '../protocol/groups/groupId';
import { joinPayload, kickPayload } from '../protocol/groups/groupPayloads';
import type { PayloadOf } from '../protocol/groups/parseGroupPayload';
import { isGroupMember, MAX_GROUP_MEMBERS } from '../protocol/groups/roles';

/** Whoever goes out and in all day makes the log long for everybody. */
const MOST_RETURNS_A_DAY = 5;
const DAY_MS = 86_400_000;

/**
 * Lets in whoever shows the token that counts; everybody hears of it by the log. Any member may do that. Several were asked: whoever has
 * come and gone since needs nothing more.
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
    if ((groupLogs.wentAt(groupId, senderDid) ?? 0) > relayedAt) return 'nothing to do';
    if (groupLogs.leavesSince(groupId, senderDid, sharedNow() - DAY_MS) >= MOST_RETURNS_A_DAY)
      return 'back often enough today';
    if (!opensGroup(group, token, sharedNow())) return 'the link does not count, or no longer';
    return group.members.length < MAX_GROUP_MEMBERS ? 'welcome' : 'full';
  }
  // The link may have been revoked since this device was last here, and also right now.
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
  // Whoever guesses gets no answer.
  const wasLink = verdict === 'the link does not count, or no longer' && groupLogs.knewLink(groupId, token);
  const isFull = verdict === 'full' || undefined;
  if (wasLink || isFull)
    await groupKeys.tell(senderDid, encodeLinkOverControl(groupId, hashOfToken(token), isFull), { notify: false });
}

/** This member begins a new session: a request that was encrypted for the former one may never have been read. */
export async function askToJoinAgain({ store, services }: App, did: Did): Promise<void> {
  const { groups, myIdentity: me } = store.get();
  for (const { id, standing, createdBy, admins = [], inviteLink } of groups) {
    if (!me || standing !== 'asked' || !inviteLink || !includesDid([createdBy, ...admins], did)) continue;
    await services.groupKeys.tell(did, joinPayload(id, me.did, me.nickname, inviteLink.token), { asksFor: id });
  }
}

/**
 * The user has asked to be let in, and the owner says that they were removed before. Other members whom a link names have no say in it,
 * and the owner is only who the last link says. So this ends that request, and the user may follow another link.
 */
export function takeRefusal({ store }: App, { groupId }: PayloadOf<'group_kick'>, senderDid: Did): void {
  const group = findGroup(store.get().groups, groupId);
  if (group?.standing !== 'asked' || !sameDid(group.createdBy, senderDid)) return;
  store.set('contacts', (all) =>
    findContact(all, groupId)
      ? updateContact(all, groupId, (contact) => ({ ...contact, removedFromGroup: true }))
      : all,
  );
}
