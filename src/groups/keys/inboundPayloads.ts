/**
 * Receives signals about groups that one person sends to the user alone: invitations, keys, requests for keys, and requests to join the
 * group.
 */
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
  type GroupSignalTag,
  invitedPayload,
  kickPayload,
  missedPayload,
  unsupportedPayload,
} from '../../protocol/groups/groupPayloads';
import {
  type GroupPayload,
  type PayloadOf,
  parsePayload,
  readSharedState,
} from '../../protocol/groups/parseGroupPayload';
import { readOfChain } from '../../protocol/groups/readOfChain';
import { isGroupMember } from '../../protocol/groups/roles';
import { clampMessageId } from '../../protocol/messageEnvelope';
import type { GroupDeps } from '../groupServices';
import { takeJoinRefusal, takeJoinRequest } from '../joinRequests';
import type { GatewayQuestions } from './gatewayQuestions';
import type { GroupTimers } from './groupTimers';
import { type InboundGroupMessages, standingWith } from './inboundGroupMessages';
import type { KeySharing } from './keySharing';
import type { AnswerMessageRequest } from './olderMessages';
import type { PayloadOutbox } from './payloadOutbox';

const warn = (event: string, ...details: unknown[]) => console.warn(`[InboundDispatcher] ${event}`, ...details);

type Parts = {
  payloads: PayloadOutbox;
  sharing: KeySharing;
  sendTexts: AnswerMessageRequest;
  gatewayQuestions: GatewayQuestions;
  timers: GroupTimers;
  messages: InboundGroupMessages;
};

export function createInboundPayloads(
  deps: GroupDeps,
  { payloads, sharing, sendTexts, gatewayQuestions, timers, messages }: Parts,
) {
  const { store, services } = deps;
  const me = () => store.get().myIdentity?.did ?? '';

  /** Handles an invitation. It proves nothing, so the app reads the group's log, which says who is a member. */
  async function takeInvitation(payload: PayloadOf<'group_invite'>, arrival: Arrival): Promise<void> {
    const { groupId, groupName: name, members, createdBy, createdAt, avatarRef } = payload;
    const { senderDid } = arrival;
    if (!isGroupDid(groupId)) return;
    const { groupLogs } = services;
    const known = findGroup(store.get().groups, groupId);
    const standing = standingWith(store.get(), senderDid);
    let wasIn = false;
    async function ask(): Promise<boolean> {
      // What a stranger's invitation says about a group is not shown before the group's log confirms it.
      if (standing) await groupLogs.lookUp(groupId, { standing });
      else groupLogs.begin(groupId, { name, members, createdBy, createdAt, avatarRef });
      await groupLogs.whenRead(groupId);
      wasIn = isGroupMember(groupLogs.logged(groupId), me());
      return wasIn;
    }
    const show = () => showInvitation(payload, arrival, { known, standing, wasIn });
    if (known) await groupLogs.whenRead(groupId);
    else if (!(await gatewayQuestions.follow(groupId, senderDid, { isSettled: () => false, ask })) && !standing) {
      const isShown = gatewayQuestions.askLater(groupId, senderDid, ask).then(show);
      return void isShown.catch((error) => warn('invitation not shown yet', error));
    }
    return show();
  }

  /** `wasIn`: whether the user was a member when the group's log was read for the first time. */
  async function showInvitation(
    payload: PayloadOf<'group_invite'>,
    { senderDid, relayedAt }: Arrival,
    { known, standing, wasIn }: { known?: GroupRecord; standing: GroupRecord['standing']; wasIn: boolean },
  ): Promise<void> {
    const { groupId, inviteLink, timer, seq = 0, at } = payload;
    const { groupLogs } = services;
    if (inviteLink) await groupLogs.learn(groupId, { inviteLink });
    await gatewayQuestions.readUpTo(groupId, seq, senderDid);
    // The app is too old to read the group's log, so it does not know whether the user is a member. A stranger's group stays hidden until
    // the update.
    if (groupLogs.needsUpdate(groupId))
      return findGroup(store.get().groups, groupId) ? undefined : groupLogs.forget(groupId);
    if (timer) await timers.hear(groupId, timer, { by: senderDid, isNewHere: !known || known.standing === 'asked' });
    const logged = groupLogs.logged(groupId);
    // If a friend has added the user to a group, the group is shown before its log was read. If the user is removed meanwhile, the group
    // stays visible, so that the user learns of the removal.
    const hasSeen = known || (!standing && (wasIn || (logged && isBanned(logged.bannedDids, normalizeDid(me())))));
    if (!isGroupMember(logged, me())) return hasSeen ? undefined : groupLogs.forget(groupId);
    const isFromMember = isGroupMember(logged, senderDid);
    // If the sender of the invitation has left the group since, the invitation only counts if they had added the user.
    if (isFromMember || sameDid(groupLogs.broughtBy(groupId), senderDid)) await groupLogs.reveal(groupId);
    const isShown = findGroup(store.get().groups, groupId) !== undefined;
    if (!isShown) return groupLogs.forget(groupId);
    if (!isFromMember) return;
    // If a stranger's message arrived first, the group was marked as unconfirmed. A friend's invitation confirms it.
    if (!standing) store.set('contacts', (all) => withAnswered(all, groupId));
    // Add no notice about the invitation if the chat already says who let the user in, as it does after a request to join.
    const tellsOfEntry = ({ text }: ChatMessage) => {
      const said = parsePayload(text);
      return said.kind === 'group_invite' || (said.kind === 'group_add' && includesDid(said.added, me()));
    };
    if (messagesOf(store.get().conversations, groupId).some(tellsOfEntry)) return;
    // The group's first messages may have arrived before the invitation, so the notice about the invitation is dated by when the user was
    // added. The invitation contains that time.
    const rowId = Math.min(relayedAt, clampMessageId(at, relayedAt));
    const row = { ...systemRow(senderDid, rowId, invitedPayload(payload)), groupId };
    placeRows(store, [{ threadDid: groupId, message: row }]);
    services.otherTabs.post(groupId, row);
  }

  /**
   * Stores a sender key that its owner has sent. A key is accepted from anybody, because the app checks whether its owner may write in the
   * group when a message arrives.
   */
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
    const { inviteLink, timer } = readSharedState(parseFields(text) ?? {});
    // Only store the invite link if it is new. Every member sends it together with their sender key, so this device usually has it already.
    const isNewLink = inviteLink?.token !== findGroup(store.get().groups, groupId)?.inviteLink?.token;
    if (inviteLink && isNewLink) await groupLogs.learn(groupId, { inviteLink });
    // Don't wait until the timer for disappearing messages is stored: the group's log may have to be read before that, which must not delay
    // the next delivery.
    if (timer) timers.hear(groupId, timer, { by: senderDid }).catch((error) => warn('timer not noted', error));
    // Don't wait until the messages that need this key are decrypted. They may be waiting until the delivery of the key was handled, and
    // then both would wait forever.
    void messages
      .keyCame(groupId, { senderDid, chainId: distribution.chain_id })
      .catch((error) => warn('late messages not read', error));
  }

  async function takeRequest({ groupId, chainId, seq = 0, taken }: PayloadOf<'group_sk_request'>, senderDid: Did) {
    const { groupLogs } = services;
    if (!findGroup(store.get().groups, groupId)) return sharing.answerFormer(groupId, senderDid, chainId);
    await groupLogs.whenRead(groupId);
    await gatewayQuestions.readUpTo(groupId, seq, senderDid);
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
        return takeJoinRefusal(deps, payload, senderDid);
      case 'group_unsupported': {
        // The app is too old for this signal. Store a short notice instead of the signal's text, which could be so long that the
        // conversation cannot be saved any more.
        const row = systemRow(senderDid, arrival.relayedAt, unsupportedPayload(payload.protocolVersion));
        placeRows(store, [{ threadDid: senderDid, message: row }]);
        return services.otherTabs.post(senderDid, row);
      }
      default: {
        payload satisfies Exclude<GroupPayload, { kind: GroupSignalTag }>;
        const { kind, distribution } = parseFields(text) ?? {};
        const answer = kind === 'group_sk_response' ? readOfChain(distribution) : null;
        if (answer) return takeKey(answer, text, arrival);
        return warn('rejecting a payload about a group:', senderDid);
      }
    }
  };
}
