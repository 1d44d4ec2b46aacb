/** What the account vault needs of the contact list, the profile and the directory of handles. */
import type { Kv } from '../../device/kv';
import type { Services, Store } from '../../foundation/app';
import { isGroupDid } from '../../foundation/did';
import type { Contact } from '../../foundation/records';
import type { AccountPort } from '../../vault/AccountVault';
import { CONTACTS_KEY } from './contactStore';
import { mergeContacts } from './mergeContacts';

type Deps = {
  store: Store;
  kv: Kv;
  services: Pick<Services, 'contactStore' | 'stateSaver' | 'profileStore' | 'quorIdService'>;
};

export const createAccountPort = ({ store, kv, services }: Deps): AccountPort => ({
  registerQuorId: (quorId, did, nickname) => services.quorIdService.registerQuorId(quorId, did, nickname),
  saveProfile: ({ nickname }) => services.profileStore.save({ ...services.profileStore.load(), nickname }),

  async loadContacts() {
    const stored = await kv.get(CONTACTS_KEY);
    return Array.isArray(stored) ? mergeContacts(stored) : null;
  },

  async restoreContacts(carried) {
    const restored = carried.map((contact): Contact => ({ ...contact, isGroup: isGroupDid(contact.did) || undefined }));
    // What is known here is newer.
    const add = (contacts: readonly Contact[]) => mergeContacts([...restored, ...contacts]);
    if (store.get().storedStateLoaded) {
      store.set('contacts', add);
      return services.stateSaver.save();
    }
    const { loadContacts, saveContacts } = services.contactStore;
    return saveContacts(add(await loadContacts()));
  },
});
