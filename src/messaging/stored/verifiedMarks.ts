/** Notes that the user has compared a person's safety number. */
import type { Store } from '../../foundation/app';
import { sharedNow } from '../../foundation/clock';
import { normalizeDid } from '../../foundation/did';
import type { Did } from '../../foundation/records';
import { updateContact } from '../contactList';
import { removeDidEntry } from '../conversations';
import type { HistoryStore } from './historyStore';

type App<K extends keyof HistoryStore> = { store: Store; services: { historyStore: Pick<HistoryStore, K> } };

export async function markVerified(app: App<'saveVerified'>, did: Did, digits: string): Promise<void> {
  const { store, services } = app;
  store.set('verifiedPeers', (all) => ({ ...all, [normalizeDid(did)]: { digits, verifiedAt: sharedNow() } }));
  await services.historyStore.saveVerified(store.get().verifiedPeers);
}

export async function unmarkVerified({ store, services }: App<'clearVerified'>, did: Did): Promise<void> {
  store.set('verifiedPeers', (all) => removeDidEntry(all, did));
  // Store when the user has taken back the confirmation of this person's safety number. Without this date, older copies of the account
  // would mark the person as verified again.
  store.set('contacts', (all) => updateContact(all, did, (contact) => ({ ...contact, unverifiedAt: sharedNow() })));
  await services.historyStore.clearVerified(did);
}
