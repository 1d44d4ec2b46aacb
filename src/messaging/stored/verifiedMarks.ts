/** That the user compared somebody's safety number: noted in the state and on the device. */
import type { Store } from '../../foundation/app';
import { sharedNow } from '../../foundation/clock';
import { normalizeDid } from '../../foundation/did';
import type { Did } from '../../foundation/records';
import { updateContact } from '../contactList';
import { removeDidEntry } from '../conversations';
import type { HistoryStore } from './historyStore';

type App<K extends keyof HistoryStore> = { store: Store; services: { historyStore: Pick<HistoryStore, K> } };

/** `digits` are those that were compared, without spaces. */
export async function markVerified(app: App<'saveVerified'>, did: Did, digits: string): Promise<void> {
  const { store, services } = app;
  store.set('verifiedPeers', (all) => ({ ...all, [normalizeDid(did)]: { digits, verifiedAt: sharedNow() } }));
  await services.historyStore.saveVerified(store.get().verifiedPeers);
}

export async function unmarkVerified({ store, services }: App<'clearVerified'>, did: Did): Promise<void> {
  store.set('verifiedPeers', (all) => removeDidEntry(all, did));
  // Older copies of the account still say so.
  store.set('contacts', (all) => updateContact(all, did, (contact) => ({ ...contact, unverifiedAt: sharedNow() })));
  await services.historyStore.clearVerified(did);
}
