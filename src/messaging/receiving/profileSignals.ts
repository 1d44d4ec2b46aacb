/**
 * Sends the user's profile, which is their name and photo, to friends, and applies the profiles that friends send. `sentProfiles` knows
 * which friends have the current one.
 */
import type { Store } from '../../foundation/app';
import { atMostEvery } from '../../foundation/atMostEvery';
import { normalizeDid } from '../../foundation/did';
import { readNickname } from '../../foundation/nickname';
import { isContactListDue } from '../../foundation/pendingDeviceTransfer';
import { createQueue } from '../../foundation/queues';
import type { Did, MediaDescriptor } from '../../foundation/records';
import { encodeProfileControl } from '../../protocol/controlMessage';
import { ensureContact, takesSignals, updateContact } from '../contactList';
import { isBlocked } from '../contacts/blocklist';
import { endFriendGrace } from '../contacts/friendRequests';
import { isConfirmedPeer } from '../contacts/isConfirmedPeer';
import type { SendResult } from '../sending/entrySender';
import type { SendControl } from '../sending/sendControl';
import { ProfileStore } from '../stored/profileStore';
import type { OtherDevice } from './otherDevice';
import { hasProfileVersion, noteProfileSent, profileVersionOf } from './sentProfiles';

const MIN_INTERVAL_BETWEEN_PROFILE_REPLIES_PER_PERSON_MS = 8_000;
/** The shortest time between sending the profile to all friends and doing so again. */
const MIN_PROFILE_BROADCAST_INTERVAL_MS = 600_000;
/** The longest pause between attempts to send the profile to a friend who cannot be reached. */
const MAX_PROFILE_SENDING_RETRY_DELAY_MS = 86_400_000;
/**
 * The account's copy at the gateway may have a newer name of the user. Sending the profile to friends waits for that copy, but at most
 * this long, because the gateway may never send it.
 */
const MAX_WAIT_FOR_ACCOUNT_COPY_BEFORE_SENDING_PROFILE_MS = 60_000;
/** The pauses before the second and third attempt to send the profile. */
const PROFILE_SENDING_RETRY_DELAYS_MS = [450, 900];

type Deps = {
  store: Store;
  services: { sendControl: SendControl; otherDevice: Pick<OtherDevice, 'mayTell'> };
  now(): number;
};

export function createProfileSignals({ store, services, now }: Deps) {
  const isExchangeDue = atMostEvery(MIN_INTERVAL_BETWEEN_PROFILE_REPLIES_PER_PERSON_MS, now);
  let lastBroadcastAt = Number.NEGATIVE_INFINITY;
  let retryMs = MIN_PROFILE_BROADCAST_INTERVAL_MS;
  let nextBroadcast: ReturnType<typeof setTimeout> | undefined;
  const next = createQueue();
  let awaitedSince: number | undefined;
  /** Whether the profile still has to wait for the account's copy at the gateway, which may have a newer name of the user. */
  function awaitsName(): boolean {
    awaitedSince = isContactListDue() ? (awaitedSince ?? now()) : undefined;
    return (
      awaitedSince !== undefined && Math.abs(now() - awaitedSince) < MAX_WAIT_FOR_ACCOUNT_COPY_BEFORE_SENDING_PROFILE_MS
    );
  }

  const isPerson = (did: Did) => takesSignals(store.get().contacts, did);
  const mayKnowProfile = (did: Did) =>
    isPerson(did) && !isBlocked(store.get().blockedPeers, did) && isConfirmedPeer(store.get(), did);

  function profile(): { text: string; version: string } {
    const { myIdentity, myAvatarPhoto } = store.get();
    const { nickname, avatarRef, namedAt = 0, picturedAt = 0 } = ProfileStore.load();
    const text = encodeProfileControl(nickname || myIdentity?.nickname || '', avatarRef ?? myAvatarPhoto ?? undefined);
    // The profile's version also depends on when the user chose the name and photo. If another device has sent a new name to friends, and
    // the user then returns to the old name, friends have to get the profile again.
    return { text, version: profileVersionOf(`${namedAt} ${picturedAt} ${text}`, now()) };
  }

  /** Sends the user's profile to one person. If there is no connection, resolves with "failed" and without an error. */
  async function sendProfileTo(peerDid: Did): Promise<SendResult> {
    if (!store.get().myIdentity || !mayKnowProfile(peerDid)) return { outcome: 'sent' };
    if (awaitsName()) return { outcome: 'failed' };
    const { text, version } = profile();
    for (const delayMs of [0, ...PROFILE_SENDING_RETRY_DELAYS_MS]) {
      if (delayMs) await new Promise((done) => setTimeout(done, delayMs));
      const delivery = await services.sendControl(peerDid, text);
      if (delivery.outcome === 'sent') noteProfileSent(peerDid, version);
      if (delivery.outcome !== 'failed' || delivery.error) return delivery;
    }
    return { outcome: 'failed' };
  }

  /**
   * Sends the profile to friends who do not have its current version, at most every ten minutes. If the profile changes again within that
   * time, it is sent when the time is over. If there is no connection, the profile is sent by the next call.
   */
  const broadcastProfile = (): Promise<void> =>
    next(async () => {
      clearTimeout(nextBroadcast);
      if (awaitsName()) {
        nextBroadcast = setTimeout(broadcastDue, MAX_WAIT_FOR_ACCOUNT_COPY_BEFORE_SENDING_PROFILE_MS);
        return;
      }
      const { version } = profile();
      const outdated = store
        .get()
        .contacts.filter(({ did }) => mayKnowProfile(did) && !hasProfileVersion(did, version));
      if (!outdated.length) return;
      const waitMs = lastBroadcastAt + MIN_PROFILE_BROADCAST_INTERVAL_MS - now();
      // If the time until the next broadcast of the profile seems longer than the whole interval, the clock was set back. Then don't wait.
      if (waitMs > 0 && waitMs <= MIN_PROFILE_BROADCAST_INTERVAL_MS) {
        nextBroadcast = setTimeout(broadcastDue, waitMs);
        return;
      }
      let isComplete = true;
      for (const { did } of outdated) {
        const { outcome, error } = await sendProfileTo(did);
        if (outcome !== 'failed') continue;
        if (!error) return;
        // This friend could not be reached, because their keys could not be fetched or their mailbox is full. Go on with the others.
        isComplete = false;
      }
      lastBroadcastAt = now();
      if (!isComplete) nextBroadcast = setTimeout(broadcastDue, retryMs);
      retryMs = isComplete
        ? MIN_PROFILE_BROADCAST_INTERVAL_MS
        : Math.min(2 * retryMs, MAX_PROFILE_SENDING_RETRY_DELAY_MS);
    });

  /**
   * Called when it is time for the next broadcast of the profile. Forgets the time of the last one: if the clock was set back since, it
   * would seem too recent for another broadcast.
   */
  function broadcastDue() {
    lastBroadcastAt = Number.NEGATIVE_INFINITY;
    void broadcastProfile();
  }

  return {
    sendProfileTo,
    broadcastProfile,

    /** Applies a name and photo that another person has sent. Ignores them if the person is not a friend. */
    applyPeerProfile(peerDid: Did, nickname: string, avatar?: MediaDescriptor): void {
      const name = readNickname(nickname);
      if (!name || !isPerson(peerDid) || !isConfirmedPeer(store.get(), peerDid)) return;
      // Apps send profiles only to friends, so this person's app knows of the friendship. Receipts would not prove that, because strangers
      // get them as well.
      endFriendGrace(peerDid);
      store.set('contacts', (all) =>
        updateContact(ensureContact(all, peerDid, name), peerDid, (contact) => {
          const isNews = contact.name !== name || (avatar && avatar.cid !== contact.avatarRef?.cid);
          return isNews ? { ...contact, name, avatarRef: avatar ?? contact.avatarRef } : contact;
        }),
      );
    },

    /**
     * Sends the user's profile to a person, for example as an answer to theirs. Without `force`, does so only every few seconds, because
     * two devices could otherwise answer each other for ever.
     */
    maybeExchangeProfile(peerDid: Did, force = false): void {
      const key = normalizeDid(peerDid);
      if (!isPerson(key) || !services.otherDevice.mayTell()) return;
      if (force || isExchangeDue(key)) void sendProfileTo(key);
    },
  };
}
