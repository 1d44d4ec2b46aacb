/** What one member sends another: invitations, keys, requests for them, and requests to be let in. */
import type { SenderKeyDistribution } from '../../crypto/actions';
import { includesDid, isGroupDid, normalizeDid, sameDid } from '../../foundation/did';
import { givenName } from '../../foundation/displayNames';
import { parseFields } from '../../foundation/readers';
import type { ChatMessage, Did, GroupRecord } from '../../foundation/records';
import type { Arrival } from '../../messaging/arrival';
import { findGroup, withAnswered } from '../../messaging/contactList';
import { messagesOf } from '../../messaging/conversations';
import { placeRows } from '../../messaging/placeMessages';
import { isUnreadableError } from '../../messaging/receiving/sessionRecovery';
import { systemRow } from '../../messaging/systemRow';
import { isBanned } from '../../protocol/groups/bans';
import {
  invitedPayload,
  kickPayload,
  type LetterTag,
  missedPayload,
  unsupportedPayload,
} from '../../protocol/groups/groupPayloads';
import { type GroupPayload, type PayloadOf, parsePayload, readSoFar } from '../../protocol/groups/parseGroupPayload';
import { readOfChain } from '../../protocol/groups/readOfChain';
import { isGroupMember } from '../../protocol/groups/roles';
import { clampMessageId } from '../../protocol/messageEnvelope';
import type { GroupDeps } from '../groupServices';
import { takeJoinRequest, takeRefusal } from '../joinRequests';
import type { GroupTimers } from './groupTimers';
import type { Hearsay } from './hearsay';
import { type InboundGroupMessages, standingWith } from './inboundGroupMessages';
import type { KeySharing } from './keySharing';
import type { TextAnswers } from './olderTexts';
import type { PayloadOutbox } from './payloadOutbox';

const warn = (event: string, ...details: unknown[]) => console.warn(`[InboundDispatcher] ${event}`, ...details);

type Parts = {
  payloads: PayloadOutbox;
  sharing: KeySharing;
  sendTexts: TextAnswers;
  hearsay: Hearsay;
  timers: GroupTimers;
  messages: InboundGroupMessages;
};

export function createInboundPayloads(
  deps: GroupDeps,
  { payloads, sharing, sendTexts, hearsay, timers, messages }: Parts,
) {
  const { store, services } = deps;
  const me = () => store.get().myIdentity?.did ?? '';

  /** The log alone says who belongs to the group: an invitation only has it read. */
  async function takeInvitation(payload: PayloadOf<'group_invite'>, arrival: Arrival): Promise<void> {
    const { groupId, groupName: name, members, createdBy, createdAt, avatarRef } = payload;
    const { senderDid } = arrival;
    if (!isGroupDid(groupId)) return;
    const { groupLogs } = services;
    const known = findGroup(store.get().groups, groupId);
    const standing = standingWith(store.get(), senderDid);
    let wasIn = false;
    async function ask(): Promise<boolean> {
      // What strangers say of a group is not shown before the log says so, too.
      if (standing) await groupLogs.lookUp(groupId, { standing });
      else groupLogs.begin(groupId, { name, members, createdBy, createdAt, avatarRef });
      await groupLogs.whenRead(groupId);
      wasIn = isGroupMember(groupLogs.logged(groupId), me());
      return wasIn;
    }
    const show = () => showInvitation(payload, arrival, { known, standing, wasIn });
    if (known) await groupLogs.whenRead(groupId);
    else if (!(await hearsay.follow(groupId, senderDid, { isSettled: () => false, ask })) && !standing) {
      const isShown = hearsay.askLater(groupId, senderDid, ask).then(show);
      return void isShown.catch((error) => warn('invitation not shown yet', error));
    }
    return show();
  }

  /** `wasIn`: when its log was first read. */
  async function showInvitation(
    payload: PayloadOf<'group_invite'>,
    { senderDid, relayedAt }: Arrival,
    { known, standing, wasIn }: { known?: GroupRecord; standing: GroupRecord['standing']; wasIn: boolean },
  ): Promise<void> {
    const { groupId, inviteLink, timer, seq = 0, at } = payload;
    const { groupLogs } = services;
    if (inviteLink) await groupLogs.learn(groupId, { inviteLink });
    await hearsay.readUpTo(groupId, seq, senderDid);
    // Only an update can tell whether the user is in. A stranger's group is not shown before.
    if (groupLogs.needsUpdate(groupId))
      return findGroup(store.get().groups, groupId) ? undefined : groupLogs.forget(groupId);
    if (timer) await timers.hear(groupId, timer, { by: senderDid, isNewHere: !known || known.standing === 'asked' });
    const logged = groupLogs.logged(groupId);
    // Whoever is removed while this is being read has seen the group already: a friend's is shown before its log is there.
    const hasSeen = known || (!standing && (wasIn || (logged && isBanned(logged.bannedDids, normalizeDid(me())))));
    if (!isGroupMember(logged, me())) return hasSeen ? undefined : groupLogs.forget(groupId);
    const isFromMember = isGroupMember(logged, senderDid);
    // Whoever has added somebody may leave at once.
    if (isFromMember || sameDid(groupLogs.broughtBy(groupId), senderDid)) await groupLogs.reveal(groupId);
    const isShown = findGroup(store.get().groups, groupId) !== undefined;
    if (!isShown) return groupLogs.forget(groupId);
    if (!isFromMember) return;
    // A message of somebody else may have come first.
    if (!standing) store.set('contacts', (all) => withAnswered(all, groupId));
    // Of whoever had asked to join, the log has said already who let them in.
    const tellsOfEntry = ({ text }: ChatMessage) => {
      const said = parsePayload(text);
      return said.kind === 'group_invite' || (said.kind === 'group_add' && includesDid(said.added, me()));
    };
    if (messagesOf(store.get().conversations, groupId).some(tellsOfEntry)) return;
    // The first messages may have come before.
    const rowId = Math.min(relayedAt, clampMessageId(at, relayedAt));
    const row = { ...systemRow(senderDid, rowId, invitedPayload(payload)), groupId };
    placeRows(store, [{ threadDid: groupId, message: row }]);
    services.otherTabs.post(groupId, row);
  }

  /** Any key may come: whose messages count is judged when they do. */
  async function takeKey(distribution: SenderKeyDistribution, text: string, { senderDid }: Arrival): Promise<void> {
    const { session, groupLogs } = services;
    if (!session) throw new Error('Not connected');
    const groupId = distribution.group_id;
    if (!sameDid(distribution.sender_did, senderDid))
      return warn('rejecting group_sk_dist sender mismatch:', senderDid);
    try {
      await session.crypto.groupAcceptDistribution(distribution);
    } catch (error) {
      if (!isUnreadableError(error)) throw error;
      return warn('accept group_sk_dist failed', error);
    }
    const { inviteLink, timer } = readSoFar(parseFields(text) ?? {});
    // It comes with the key of every member.
    const isNewLink = inviteLink?.token !== findGroup(store.get().groups, groupId)?.inviteLink?.token;
    if (inviteLink && isNewLink) await groupLogs.learn(groupId, { inviteLink });
    // The log may have yet to be read: nothing else waits for it.
    if (timer) timers.hear(groupId, timer, { by: senderDid }).catch((error) => warn('timer not noted', error));
    // Whoever wrote may have to wait for their turn behind this very key.
    void messages
      .keyCame(groupId, { senderDid, chainId: distribution.chain_id })
      .catch((error) => warn('late messages not read', error));
  }

  async function takeRequest({ groupId, chainId, seq = 0, taken }: PayloadOf<'group_sk_request'>, senderDid: Did) {
    const { groupLogs } = services;
    if (!findGroup(store.get().groups, groupId)) return sharing.answerFormer(groupId, senderDid, chainId);
    await groupLogs.whenRead(groupId);
    await hearsay.readUpTo(groupId, seq, senderDid);
    if (taken) {
      if (isGroupMember(findGroup(store.get().groups, groupId), senderDid)) await sendTexts(groupId, senderDid, taken);
      return;
    }
    const group = sharing.openGroup(groupId);
    if (!isGroupMember(findGroup(store.get().groups, groupId), me()))
      return sharing.answerFormer(groupId, senderDid, chainId);
    if (includesDid(group?.bannedDids, senderDid)) {
      warn('rejecting sk_request from banned peer:', senderDid);
      const name = givenName(senderDid, store.get().contacts);
      await payloads.tell(senderDid, kickPayload(groupId, senderDid, name, me(), ''));
    } else if (group && isGroupMember(group, senderDid)) {
      if (!(await sharing.answer(group, senderDid, chainId)))
        await payloads.tell(senderDid, missedPayload(groupId, { lostKey: chainId }));
    } else warn('rejecting sk_request from non-member:', senderDid);
  }

  return async (text: string, arrival: Arrival): Promise<void> => {
    const payload: GroupPayload = parsePayload(text);
    const { senderDid } = arrival;
    switch (payload.kind) {
      case 'group_invite':
        return takeInvitation(payload, arrival);
      case 'group_sk_dist':
        return takeKey(payload.distribution, text, arrival);
      case 'group_sk_request':
        return takeRequest(payload, senderDid);
      case 'group_missed':
        return messages.takeMissed(payload, arrival);
      case 'group_join':
        return takeJoinRequest(deps, payload, arrival);
      case 'group_kick':
        return takeRefusal(deps, payload, senderDid);
      case 'group_unsupported': {
        // Not the text itself: a conversation with too much in it cannot be stored, and no other with it.
        const row = systemRow(senderDid, arrival.relayedAt, unsupportedPayload(payload.protocolVersion));
        placeRows(store, [{ threadDid: senderDid, message: row }]);
        return services.otherTabs.post(senderDid, row);
      }
      default: {
        payload satisfies Exclude<GroupPayload, { kind: LetterTag }>;
        const { kind, distribution } = parseFields(text) ?? {};
        const answer = kind === 'group_sk_response' ? readOfChain(distribution) : null;
        if (answer) return takeKey(answer, text, arrival);
        return warn('rejecting a payload about a group:', senderDid);
      }
    }
  };
}
