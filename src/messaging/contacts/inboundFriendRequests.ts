/**
 * Handles friend requests, acceptances and refusals. None of these is signed, so anybody could forge them. They can create and answer
 * requests, and end a friendship that has just begun, but never change the name or picture of a friend.
 */

import type { Services, Store } from '../../foundation/app';
import { atMostEvery } from '../../foundation/atMostEvery';
import { bundleMatchesDid, normalizeDid, PERSON_DID_PATTERN, sameDid } from '../../foundation/did';
import { didFallbackName, displayNickname } from '../../foundation/displayNames';
import type { ChatMessage, Did, FriendRequest, Identity } from '../../foundation/records';
import { openSheet } from '../../foundation/sheets';
import { translate } from '../../foundation/translate';
import { findContact, updateContact } from '../contactList';
import { messagesOf } from '../conversations';
import type { Session } from '../session';
import {
  buildFriendRequestEnvelope,
  type FriendRequestAction,
  type FriendRequestEnvelope,
  friendGraceOf,
  markFriendGrace,
  removeFriendRequest,
  requestTo,
  upsertFriendRequest,
  withdrawn,
} from './friendRequests';
import { confirmContact, isConfirmedPeer } from './isConfirmedPeer';
import { changeKeptList } from './keptLists';
import type { QuorIdService } from './quorIdService';

const SHOW_FRIEND_REQUEST_TOAST_FOR_MS = 6_000;
/**
 * Limits how often strangers can disturb the user. Within this time, the list of friend requests opens by itself at most once, and each
 * stranger causes at most one notification.
 */
const MIN_INTERVAL_BETWEEN_FRIEND_REQUEST_NOTIFICATIONS_PER_SENDER_MS = 60_000;
const ASSUMED_LIFETIME_OF_UNDELIVERED_ENVELOPES_AT_GATEWAY_MS = 30 * 86_400_000;

export type InboundFriendRequestsDeps = {
  store: Store;
  services: {
    session: {
      crypto: Pick<Session['crypto'], 'setPeerBundle' | 'publicBundle' | 'prefetchBundles'>;
      gateway: Pick<Session['gateway'], 'sendEnvelopeAndWait'>;
    } | null;
    quorIdService: Pick<QuorIdService, 'askForHandle' | 'lookupProfile' | 'lookupQuorIdByDid'>;
    otherDevice: { mayTell(): boolean };
    peerSignals: Pick<Services['peerSignals'], 'maybeExchangeProfile'>;
    conversationActions: Pick<Services['conversationActions'], 'purgePeerLocal'>;
    platformPush: {
      showNotification(notification: { title: string; body: string; threadId: Did; onClick(): void }): Promise<unknown>;
    };
    toast(text: string, ms?: number, action?: { label: string; onPress(): void }): void;
    mayInterrupt(): boolean;
  };
  now(): number;
};

/** Handles a friend request. Resolves when the state is updated and the gateway has the user's answer, if there is one. */
export type TakeFriendRequest = (request: FriendRequestEnvelope) => Promise<void>;

export function createInboundFriendRequests({ store, services, now }: InboundFriendRequestsDeps): TakeFriendRequest {
  const mayOpen = atMostEvery(MIN_INTERVAL_BETWEEN_FRIEND_REQUEST_NOTIFICATIONS_PER_SENDER_MS, now);
  const mayNotify = atMostEvery(MIN_INTERVAL_BETWEEN_FRIEND_REQUEST_NOTIFICATIONS_PER_SENDER_MS, now);
  const openRequests = () => openSheet(store, 'friendRequests', { hadRequests: true });
  const forgetRequests = (did: Did) => store.set('friendReqs', (list) => removeFriendRequest(list, did));

  /**
   * Adds a friend. Until the friend's app sends the friend's own name, this device uses the name that it knew when the user sent the friend
   * request.
   */
  function befriend({ sender_did: did, avatar }: FriendRequestEnvelope) {
    const asked = requestTo(store.get().friendReqs, did);
    const name = asked?.name || didFallbackName(did);
    store.set('contacts', (all) => confirmContact(all, did, { name, avatarEmoji: avatar }));
    forgetRequests(did);
    if (asked) services.peerSignals.maybeExchangeProfile(did);
  }

  async function sendAcceptance(me: Identity, recipientDid: Did) {
    // The friend's app writes to the device whose keys it gets with the acceptance. So only add this device's keys if the user is using
    // this device. Without keys, that app asks the gateway for those of the device in use.
    const answer = services.otherDevice.mayTell() ? await services.session?.crypto.publicBundle() : undefined;
    const acceptance = buildFriendRequestEnvelope({
      action: 'accept',
      senderDid: me.did,
      recipientDid,
      nickname: me.nickname,
      avatarEmoji: store.get().myAvatar,
      quorId: store.get().myQuorId,
      bundle: answer?.bundle,
    });
    const isSent = await services.session?.gateway.sendEnvelopeAndWait({ ...acceptance, notify: false });
    if (!isSent) throw new Error('The acceptance was not sent');
  }

  function ask({ sender_did: did, nickname, avatar, quor_id }: FriendRequestEnvelope) {
    const request = { did, name: nickname, avatarEmoji: avatar, quorId: quor_id, ts: now() };
    const asked: FriendRequest = { ...request, direction: 'in', status: 'pending' };
    // If the device has no space to store the friend request, throw, so that the gateway keeps it and delivers it again.
    if (!changeKeptList(store, 'friendReqs', (list) => upsertFriendRequest(list, asked)))
      throw new Error('There is no room for a friend request');
    const view = { label: translate('toast.friendActionView'), onPress: openRequests };
    services.toast(
      translate('toast.friendIncoming', { name: displayNickname(nickname) }),
      SHOW_FRIEND_REQUEST_TOAST_FOR_MS,
      view,
    );
    if (services.mayInterrupt() && mayOpen()) openRequests();
    if (!mayNotify(normalizeDid(did))) return;
    const body = translate('addFriend.friendRequestNotif');
    const notification = { title: 'Tillwick', body, threadId: did, onClick: openRequests };
    services.platformPush.showNotification(notification).catch(() => undefined);
  }

  /**
   * How the app handles friend requests, acceptances and refusals. A request is accepted without asking the user if the user has sent one
   * to the same person, or if the two are friends already.
   */
  const actions: Record<
    FriendRequestAction,
    (request: FriendRequestEnvelope, me: Identity, isKnown: boolean) => void | Promise<void>
  > = {
    req(request, me, isKnown) {
      if (!isKnown) return ask(request);
      befriend(request);
      return sendAcceptance(me, request.sender_did);
    },
    accept(request, _me, isKnown) {
      // The user has withdrawn their friend request to this person, so ignore that it is accepted now.
      if (!isKnown && withdrawn.load().includes(normalizeDid(request.sender_did))) return;
      // This person accepts a friend request that this device has not sent. Another device of the user may have sent it, so ask the user
      // whether to become friends.
      if (!isKnown) return ask(request);
      markFriendGrace(request.sender_did, store.get().contacts);
      befriend(request);
      const { name } = findContact(store.get().contacts, request.sender_did) ?? {};
      services.toast(translate('toast.friendAcceptedPeer', { name: displayNickname(name) }));
    },
    async decline({ sender_did: did }) {
      forgetRequests(did);
      const { contacts, conversations } = store.get();
      const friend = findContact(contacts, did);
      if (!friend || friend.unconfirmed || hasAnswered(did)) return;
      // The other person withdrew their friend request while the user accepted it, so they are no friends. If they have exchanged messages
      // already, the chat stays.
      if (messagesOf(conversations, did).some(({ isSystem }) => !isSystem))
        store.set('contacts', (all) => updateContact(all, did, (contact) => ({ ...contact, unconfirmed: true })));
      else await services.conversationActions.purgePeerLocal(did, false);
      services.toast(
        translate('toast.friendWithdrawn', { name: displayNickname(friend.name) }),
        SHOW_FRIEND_REQUEST_TOAST_FOR_MS,
      );
    },
  };

  /**
   * Whether it is too late for this person to withdraw their friend request: they have written since, so their app knows of the friendship.
   * A withdrawal that arrives now may be forged by the gateway, because friend requests are not signed.
   */
  function hasAnswered(did: Did): boolean {
    const since = friendGraceOf(did) ?? 0;
    const isTheirs = ({ isSelf, isSystem, id }: ChatMessage) => !isSelf && !isSystem && id > since;
    return (
      now() - since > ASSUMED_LIFETIME_OF_UNDELIVERED_ENVELOPES_AT_GATEWAY_MS ||
      messagesOf(store.get().conversations, did).some(isTheirs)
    );
  }

  /**
   * Gives the public keys in a friend request to the crypto worker if they belong to the sender. If a person whom the user knows has a new
   * handle in the request, asks the directory for their handle, because the request may be forged.
   */
  function noteSender({ sender_did: did, bundle, quor_id }: FriendRequestEnvelope, isKnown: boolean) {
    const { session, quorIdService } = services;
    const ignore = () => undefined;
    if (bundle && bundleMatchesDid(did, bundle)) session?.crypto.setPeerBundle(did, bundle).catch(ignore);
    else if (isKnown) session?.crypto.prefetchBundles([did]).catch(ignore);
    if (isKnown && quor_id && quor_id !== quorIdService.lookupQuorIdByDid(did)) void quorIdService.askForHandle(did);
  }

  return async (request) => {
    const { myIdentity: me } = store.get();
    const { sender_did: sender, recipient_did: recipient, action } = request;
    if (!me || !sameDid(recipient, me.did) || sameDid(sender, me.did) || !PERSON_DID_PATTERN.test(sender)) return;
    const isKnown = isConfirmedPeer(store.get(), sender);
    noteSender(request, isKnown);
    await actions[action](request, me, isKnown);
  };
}
