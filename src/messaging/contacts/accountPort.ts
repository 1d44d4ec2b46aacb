/** Gives `src/vault`, the code that stores and moves accounts, access to the user's contacts, profile and handle. */
import { deviceSettings } from '../../device/deviceSettings';
import type { Services, Store } from '../../foundation/app';
import type { People } from '../../foundation/records';
import { dispatchWindowEvent } from '../../foundation/windowEvents';
import type { AccountPort } from '../../vault/accountPort';
import { findContact } from '../contactList';
import { markRead, messagesOf } from '../conversations';
import { createDeletedMoments } from '../stored/deletedMoments';
import { sinceOf } from '../stored/joinContact';
import { joinOwnProfile } from '../stored/profileStore';
import { isBlocked, storedBlocklist } from './blocklist';
import { awaitsAnswer, removeFriendRequest, storedRequests } from './friendRequests';
import { confirmContact } from './isConfirmedPeer';
import { areAlike, joinPeople, readPeople } from './people';

/** If a friend request arrives later than this after its sender became a friend, it is a new one. */
const IGNORE_FRIEND_REQUEST_AFTER_BECOMING_FRIENDS_FOR_MS = 60_000;

type Deps = {
  store: Store;
  services: Pick<Services, 'contactStore' | 'stateSaver' | 'profileStore' | 'quorIdService'>;
};

export function createAccountPort({ store, services }: Deps): AccountPort {
  const deletedMoments = createDeletedMoments();

  async function loadPeople() {
    if (store.get().storedStateLoaded) await services.stateSaver.save();
    const known = await services.contactStore.loadKnown();
    return (
      known &&
      readPeople({
        ...known,
        blocked: storedBlocklist.loadAll(),
        requests: storedRequests.loadAll(),
        self: [services.profileStore.load()],
        deletedMoments: deletedMoments.own(),
      })
    );
  }
  /**
   * Updates the user's profile on this device from the synchronised copy of the account, if the profile there is newer. If neither has a
   * date, this device's profile stays, unless the account is just being restored here: then the device only has a default profile.
   */
  function takeProfile({ self: [profile = {}] }: People, isArriving = false) {
    const known = services.profileStore.load();
    const next = { ...known, ...(isArriving ? joinOwnProfile(known, profile) : joinOwnProfile(profile, known)) };
    if (JSON.stringify(next) === JSON.stringify(known)) return;
    services.profileStore.save(next);
    const { nickname, avatarRef, presence } = next;
    if (presence && presence !== known.presence) deviceSettings.presenceMode.set(presence);
    if (nickname) store.set('myIdentity', (me) => me && { ...me, nickname });
    if (avatarRef && store.get().storedStateLoaded) store.set('myAvatarPhoto', avatarRef);
    dispatchWindowEvent('halvex:profile:arrived');
  }

  return {
    takeProfile: (people) => takeProfile(people),
    registerQuorId: (quorId, did, nickname) => services.quorIdService.registerQuorId(quorId, did, nickname),
    findHandle: async (did) => (await services.quorIdService.askForHandle(did))?.quorId ?? null,
    saveProfile({ nickname, avatarEmoji, avatarRef }) {
      const known = services.profileStore.load();
      // If the stored name or photo of the user has a date, the user has chosen it, here or on another device. So do not overwrite it with
      // the given one.
      services.profileStore.save({
        ...known,
        ...(!known.namedAt && { nickname }),
        ...(!known.picturedAt && {
          avatarEmoji: avatarEmoji ?? known.avatarEmoji,
          avatarRef: avatarRef ?? known.avatarRef,
        }),
      });
    },

    loadPeople,
    readPeople,
    joinPeople,
    areAlike,

    settleRequests({ contacts, requests }) {
      const { friendReqs, storedStateLoaded } = store.get();
      if (!storedStateLoaded) return;
      for (const { did, ts } of friendReqs.filter(awaitsAnswer)) {
        const isAnswered = requests.some(
          (one) => one.isDeleted && one.direction === 'in' && one.did === did && (one.updatedAt ?? 0) > ts,
        );
        const friend = contacts.find((one) => one.did === did && !one.isDeleted);
        // If a person accepts the user's friend request, all devices of the user get the acceptance. On devices that did not send the
        // request, the acceptance looks like a new friend request. So remove it if the person has become a friend on another device.
        const isAnswer = friend && sinceOf(friend) > ts - IGNORE_FRIEND_REQUEST_AFTER_BECOMING_FRIENDS_FOR_MS;
        if (!isAnswered && !isAnswer) continue;
        if (friend) {
          const { name, avatarEmoji = '🙂' } = friend;
          store.set('contacts', (all) => confirmContact(all, did, { name, avatarEmoji }));
        }
        store.set('friendReqs', (all) => removeFriendRequest(all, did, 'in'));
      }
    },

    async restorePeople(copy) {
      const { blocked, requests, ...known } = joinPeople(copy, (await loadPeople()) ?? readPeople(null));
      storedBlocklist.restore(blocked);
      storedRequests.restore(requests);
      deletedMoments.add(copy.deletedMoments);
      const { conversations, contacts: former } = store.get();
      await services.contactStore.restoreKnown(known, (did) =>
        messagesOf(conversations, did).some(({ isSystem }) => !isSystem),
      );
      takeProfile(copy, true);
      if (!store.get().storedStateLoaded) return;
      // The contacts are stored now, but this page still shows the former ones. So load them again.
      store.set('blockedPeers', storedBlocklist.load());
      store.set('friendReqs', storedRequests.load());
      store.set('verifiedPeers', await services.contactStore.loadVerified());
      await services.stateSaver.reread();
      // Chats of removed contacts are not shown, so their messages must not count as unread.
      const { contacts, blockedPeers } = store.get();
      const left = former.filter(({ did }) => isBlocked(blockedPeers, did) || !findContact(contacts, did));
      store.set('conversations', (all) => left.reduce((next, { did }) => markRead(next, did), all));
    },
  };
}
