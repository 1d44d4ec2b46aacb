/**
 * Stores what the service worker needs to know while no page is open: the language of notifications and how much they tell, who is muted,
 * and which gateways there are. The worker reads this database for every push. It does not read the names of people, which are also stored.
 */
import { deviceSettings } from '../device/deviceSettings';
import { openSwContactsDb } from '../device/idb';
import { tellWorker } from '../device/serviceWorker';
import { normalizeDid } from './did';
import { formatDisplayName } from './displayNames';
import { getSiblingGateways } from './origin';
import type { Did } from './records';
import { getLocale, type Locale } from './translate';

export type ServiceWorkerContact = { did: Did; name: string; muted: boolean };

const finished = (transaction: IDBTransaction) =>
  new Promise<void>((resolve, reject) => {
    transaction.oncomplete = () => resolve();
    transaction.onabort = () => reject(transaction.error);
  });

export async function writeLocalePref(db: IDBDatabase, locale: string): Promise<void> {
  const transaction = db.transaction('prefs', 'readwrite');
  transaction.objectStore('prefs').put(locale === 'en' ? 'en' : 'zh', 'locale');
  await finished(transaction);
}

async function writeOtherPrefs(db: IDBDatabase): Promise<void> {
  const transaction = db.transaction('prefs', 'readwrite');
  const prefs = transaction.objectStore('prefs');
  // Other gateways that serve the same people. The service worker asks them about a push if its own gateway is unreachable.
  prefs.put(getSiblingGateways(), 'gateways');
  prefs.put(deviceSettings.notificationPrivacy.get(), 'privacy');
  await finished(transaction);
}

/** Stores the language for notifications. If it cannot be stored, notifications keep the language that they had. */
export async function syncLocaleToServiceWorker(locale: Locale = getLocale()): Promise<void> {
  try {
    await writeLocalePref(await openSwContactsDb(), locale);
  } catch (error) {
    console.warn('[ServiceWorkerContacts] language not written', error);
  }
}

/** Replaces all records of one store of the service worker's database. Writes nothing if they have not changed, which is the usual case. */
function replaceRecords(store: IDBObjectStore, wanted: ReadonlyMap<Did, unknown>, onChange: () => void): void {
  const [keys, values] = [store.getAllKeys(), store.getAll()];
  values.onsuccess = () => {
    const isSame = (did: IDBValidKey, i: number) => wanted.get(did as Did) === values.result[i];
    if (keys.result.length === wanted.size && keys.result.every(isSame)) return;
    store.clear();
    for (const [did, value] of wanted) store.put(value, did);
    onChange();
  };
}

/** Stores all contacts for the service worker. People who are not among them are removed. */
export async function syncContactsToServiceWorker(contacts: readonly ServiceWorkerContact[]): Promise<void> {
  const known = contacts.map((contact) => ({ ...contact, did: normalizeDid(contact.did) })).filter(({ did }) => did);
  const names = known.filter(({ name }) => name).map(({ did, name }) => [did, formatDisplayName(name, did)] as const);
  const muted = known.filter((contact) => contact.muted).map(({ did }) => [did, 1] as const);

  const db = await openSwContactsDb();
  const transaction = db.transaction(['names', 'muted'], 'readwrite');
  let hasChanged = false;
  const onChange = () => {
    hasChanged = true;
  };
  replaceRecords(transaction.objectStore('names'), new Map(names), onChange);
  replaceRecords(transaction.objectStore('muted'), new Map(muted), onChange);
  await finished(transaction);
  await writeLocalePref(db, getLocale());
  await writeOtherPrefs(db);

  if (!hasChanged) return;
  tellWorker({ type: 'CONTACTS_UPDATED', count: contacts.length });
}
