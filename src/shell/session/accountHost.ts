/** What the page lends the account's services: its stores, its directory, and the say over what runs. */
import type { AccountHost } from '../../crypto/vault/accountServices';
import { kvGet } from '../../foundation/kv';
import type { Contact } from '../../foundation/records';
import { CONTACTS_KEY } from '../../messaging/contactStore';
import { mergeContacts } from '../../messaging/mergeContacts';
import type { App } from '../services';

export function createAccountHost({ store, services }: App): AccountHost {
  return {
    port: {
      registerQuorId: (quorId, did, nickname) => services.quorIdService.registerQuorId(quorId, did, nickname),
      saveProfile: (profile) => services.profileStore.save({ ...services.profileStore.load(), ...profile }),
      async loadContacts() {
        const stored = await kvGet(CONTACTS_KEY);
        return Array.isArray(stored) ? mergeContacts(stored) : null;
      },
      async restoreContacts(carried) {
        const people = carried.map((contact): Contact => ({ avatarEmoji: '🛡️', ...contact, name: contact.name ?? '' }));
        if (store.get().storedStateLoaded) {
          store.set('contacts', (contacts) => mergeContacts([...people, ...contacts]));
          return services.stateSaver.save();
        }
        const { contactStore } = services;
        await contactStore.saveContacts(mergeContacts([...people, ...(await contactStore.loadContacts())]));
      },
    },
    currentDid: () => store.get().myIdentity?.did,
    stopSession: () => services.sessionRunner.stop(),
    async resetStores() {
      services.sessionRunner.forgetState();
      services.peerBundleCache.clear();
      services.profileStore.clear();
      await Promise.allSettled([services.messageOutbox.clear(), services.historyStore.clearAll()]);
    },
    checkAvailability: (quorId, did) => services.quorIdService.checkAvailability(quorId, did),
  };
}
