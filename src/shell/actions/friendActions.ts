/** Sends and answers friend requests. They are not encrypted, because strangers have no encrypted session yet. */

import type { Services, Store } from '../../foundation/app';
import { parseContactInput } from '../../foundation/contactInput';
import { normalizeDid, PERSON_DID_PATTERN, sameDid } from '../../foundation/did';
import { didFallbackName } from '../../foundation/displayNames';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import type { Did, FriendRequest, Identity, PrekeyBundle } from '../../foundation/records';
import { openSheet } from '../../foundation/sheets';
import { translate } from '../../foundation/translate';
import { findContact, updateContact } from '../../messaging/contactList';
import { isBlocked, unblockPeer } from '../../messaging/contacts/blocklist';
import {
  buildFriendRequestEnvelope,
  declined,
  type FriendRequestAction,
  markFriendGrace,
  removeFriendRequest,
  requestTo,
  upsertFriendRequest,
  withdrawn,
} from '../../messaging/contacts/friendRequests';
import { addUnconfirmed, confirmContact } from '../../messaging/contacts/isConfirmedPeer';
import { decide } from './decide';

export type FriendActions = ReturnType<typeof createFriendActions>;

declare module '../../foundation/app' {
  interface Services {
    friendActions: FriendActions;
  }
}

type Deps = {
  store: Store;
  services: Pick<Services, 'session' | 'quorIdService' | 'overlays' | 'toast' | 'threads' | 'stateSaver'>;
};

export function createFriendActions(app: Deps) {
  const { store, services } = app;
  /** Friend requests and acceptances that are being sent now. Without this, two logins in a row would send them twice. */
  const underway = new Map<Did, Promise<boolean>>();

  function envelope(
    action: FriendRequestAction,
    recipientDid: Did,
    { did: senderDid, nickname }: Identity,
    more: { quorId?: string; bundle?: PrekeyBundle } = {},
  ) {
    const { myAvatar: avatarEmoji } = store.get();
    return buildFriendRequestEnvelope({ action, senderDid, recipientDid, nickname, avatarEmoji, ...more });
  }

  /**
   * Sends a friend request, or the answer to one. True once the gateway has it. Waits for the login if the page was just opened, for
   * example by an invite link.
   */
  async function relay(action: FriendRequestAction, recipientDid: Did): Promise<boolean> {
    const { session } = services;
    const { myIdentity, myQuorId: quorId, gatewayStatus } = store.get();
    if (!session || !myIdentity) return false;
    const { gateway, crypto } = session;
    if (!gateway.isReady() && !(gatewayStatus === 'wait' && (await gateway.waitForAuth()))) return false;
    // Do not send the user's handle and keys to a person whose friend request is declined.
    const ownBundle = async () => (await crypto.publicBundle().catch(() => undefined))?.bundle;
    const more = action === 'decline' ? {} : { quorId, bundle: await ownBundle() };
    const request = envelope(action, recipientDid, myIdentity, more);
    return (await gateway.sendEnvelopeAndWait(request)) !== false;
  }

  /** Removes all friend requests from and to this person. */
  const settle = (did: Did) => store.set('friendReqs', (requests) => removeFriendRequest(requests, did));

  async function send({ did, direction, ...request }: FriendRequest): Promise<boolean> {
    const isAsking = direction === 'out';
    if (!(await relay(isAsking ? 'req' : 'accept', did))) return false;
    if (isAsking)
      store.set('friendReqs', (requests) =>
        // Change the friend request only if it still exists. It may have been answered or withdrawn while it was being sent.
        requestTo(requests, did)
          ? upsertFriendRequest(requests, { ...request, did, direction, unsent: undefined })
          : requests,
      );
    else settle(did);
    return true;
  }

  async function sendDecline(did: Did): Promise<void> {
    if (await relay('decline', did)) declined.note(did, false);
  }

  /** Stores a friend request or an acceptance, so that it can still be sent after a reload. False if the storage is full. */
  function keep(request: FriendRequest): boolean {
    for (const people of [declined, withdrawn]) people.note(request.did, false);
    return decide(app, 'friendReqs', (requests) => upsertFriendRequest(requests, { ...request, unsent: true }));
  }

  function sendOnce(request: FriendRequest): Promise<boolean> {
    const running = underway.get(request.did) ?? send(request).finally(() => underway.delete(request.did));
    underway.set(request.did, running);
    return running;
  }

  const report = (isSent: boolean, done: 'toast.friendSent' | 'toast.friendAccepted') => {
    const isConnected = services.session?.gateway.isReady();
    services.toast(translate(isSent ? done : isConnected ? 'toast.friendRetry' : 'toast.friendQueued'));
  };

  const requestFrom = (did: Did) =>
    store.get().friendReqs.find((request) => request.direction === 'in' && sameDid(request.did, did));

  async function acceptFriend(did: Did): Promise<void> {
    if (!store.get().myIdentity) return;
    markFriendGrace(did, store.get().contacts);
    const request = requestFrom(did);
    const name = request?.name || didFallbackName(did);
    // A message from this person may have created a contact already. That contact becomes a friend, with the name from the request.
    const known = findContact(store.get().contacts, did);
    if (!known || known.unconfirmed)
      store.set('contacts', (all) => confirmContact(all, did, { name, avatarEmoji: request?.avatarEmoji ?? '🙂' }));
    services.threads.openThread(did);
    const answered = { did: normalizeDid(did), name, avatarEmoji: '🙂', status: 'pending', ts: Date.now() } as const;
    const answer: FriendRequest = { ...answered, ...request, direction: 'in' };
    const sayWhy = (error: unknown) => services.toast(errorMessageFor(error, 'profile.saveFail'));
    // Store the new friend before telling that person that their request was accepted. Otherwise a reload in between could lose the new
    // friend, who would still believe that the request was accepted.
    if (await services.stateSaver.saveOrFail().then(() => keep(answer), sayWhy))
      return report(await sendOnce(answer), 'toast.friendAccepted');
    // The new friend could not be stored, so this person is not a friend yet. Their friend request is still there.
    store.set('contacts', (all) => updateContact(all, did, (contact) => known ?? { ...contact, unconfirmed: true }));
  }

  /** Sends a friend request. `leadsTo` says what opens afterwards: the list of requests, or the chat with this person. */
  async function sendFriendRequest(
    input: string,
    displayName?: string,
    leadsTo: 'requests' | 'chat' = 'requests',
  ): Promise<void> {
    const { myIdentity, myQuorId } = store.get();
    if (!myIdentity) return;
    const parsed = parseContactInput(input) ?? { did: normalizeDid(input) };
    const found =
      !parsed.did && parsed.quorId
        ? await services.quorIdService.findUserRemote(parsed.quorId, myIdentity.did, myQuorId)
        : null;
    const did = normalizeDid(parsed.did || found?.did || '');
    if (!PERSON_DID_PATTERN.test(did))
      return services.toast(translate(found?.reason === 'unanswered' ? 'addFriend.unanswered' : 'addFriend.notFound'));
    if (sameDid(did, myIdentity.did)) return services.toast(translate('addFriend.self'));
    markFriendGrace(did, store.get().contacts);

    const { contacts, blockedPeers } = store.get();
    const contact = findContact(contacts, did);
    if (contact && !contact.isAi && !contact.unconfirmed) return services.threads.openThread(did);
    if (isBlocked(blockedPeers, did)) {
      const title = translate('confirm.unblockToAdd');
      if (!(await services.overlays.confirm({ title, confirmLabel: translate('common.confirm') }))) return;
      if (!decide(app, 'blockedPeers', (blocked) => unblockPeer(blocked, did))) return;
    }
    // This person has already sent the user a friend request. Accept it instead of sending another one.
    if (requestFrom(did)) return acceptFriend(did);

    const name = (displayName || found?.nickname || '').trim() || didFallbackName(did);
    // A link could claim somebody else's handle, so only the directory's entry counts.
    const quorId = found?.quorId || services.quorIdService.lookupQuorIdByDid(did) || undefined;
    const asked = { did, name, avatarEmoji: '🙂', quorId, status: 'pending', ts: Date.now() } as const;
    const request: FriendRequest = { ...asked, direction: 'out' };
    if (!keep(request)) return;
    if (leadsTo === 'chat') {
      store.set('contacts', (all) => addUnconfirmed(all, did, name));
      services.threads.openThread(did);
    } else openSheet(store, 'friendRequests', { hadRequests: true });
    services.session?.gateway.requestOnlinePeers();
    const isSent = await sendOnce(request);
    // If the friend request was answered before the gateway confirmed it, another toast has already told the user.
    if (requestTo(store.get().friendReqs, did)) report(isSent, 'toast.friendSent');
  }

  return {
    sendFriendRequest,
    acceptFriend,

    /**
     * Called after each login, and when the gateway has stored the user's keys. Sends the friend requests, and the answers to them, that
     * the user made offline.
     */
    async sendWaitingRequests(): Promise<void> {
      await Promise.all(
        store
          .get()
          .friendReqs.filter((request) => request.unsent)
          .map(sendOnce),
      );
      await Promise.all(declined.load().map(sendDecline));
    },

    /** Declines a friend request, or withdraws the user's own. */
    declineFriend(did: Did): void {
      const { myIdentity } = store.get();
      if (!myIdentity) return;
      const isOwn = requestTo(store.get().friendReqs, did) !== undefined;
      if (!decide(app, 'friendReqs', (requests) => removeFriendRequest(requests, did))) return;
      if (isOwn) withdrawn.note(did, true);
      // Hide the current toast, because its button may open the friend request that is being removed.
      store.set('appToast', null);
      declined.note(did, true);
      void sendDecline(normalizeDid(did));
    },
  };
}
