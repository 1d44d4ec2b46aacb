/**
 * What the service worker must know when no page is open: the language of its notifications and how much they tell, the names of
 * people, who is muted, and which gateways there are. It reads this database itself for every push.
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
  // Who could say what a push is about while the first one is away.
  prefs.put(getSiblingGateways(), 'gateways');
  prefs.put(deviceSettings.notificationPrivacy.get(), 'privacy');
  await finished(transaction);
}

/** Without it notifications keep the language they had. */
export async function syncLocaleToServiceWorker(locale: Locale = getLocale()): Promise<void> {
  try {
    await writeLocalePref(await openSwContactsDb(), locale);
  } catch (error) {
    console.warn('[ServiceWorkerContacts] language not written', error);
  }
}

/** Makes a store hold exactly these records. Most calls find that it does already. */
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

/** `contacts` is everybody who counts; whoever is missing is forgotten. */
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
