/*
 * Runs the sync functions against a real IndexedDB database and reads its stores back, deleting
 * the database after each test.
 */
import { afterEach, expect, test } from 'vitest';
import { deleteIdbDatabase, openSwContactsDb } from '../device/idb';
import { syncContactsToServiceWorker, syncLocaleToServiceWorker } from './serviceWorkerContacts';

afterEach(() => deleteIdbDatabase('halvex-sw-contacts-v1'));

async function contents(store: string) {
  const objects = (await openSwContactsDb()).transaction(store).objectStore(store);
  const [keys, values] = [objects.getAllKeys(), objects.getAll()];
  // Requests of one transaction finish in order, so the keys are ready once the values are.
  await new Promise((done) => {
    values.onsuccess = done;
  });
  // Both lists come in key order, so equal positions belong together.
  return Object.fromEntries(keys.result.map((key, i) => [key, values.result[i]]));
}

test('the database of the service worker has the names of contacts, who is muted, and the language', async () => {
  // The first DID is trimmed and put in lower case, the nameless contact appears only under
  // 'muted', and the blank DID is dropped.
  await syncContactsToServiceWorker([
    { did: ' DID:quor:A ', name: 'Al', muted: false },
    { did: 'did:quor:b', name: '', muted: true },
    { did: ' ', name: 'Nobody', muted: true },
  ]);
  expect([await contents('names'), await contents('muted')]).toEqual([{ 'did:quor:a': 'Al' }, { 'did:quor:b': 1 }]);

  await syncLocaleToServiceWorker('zh');
  expect(await contents('prefs')).toEqual({ locale: 'zh', gateways: [], privacy: 'hide_content' });
  await syncLocaleToServiceWorker('en');
  await syncContactsToServiceWorker([]);
  expect([await contents('names'), await contents('muted')]).toEqual([{}, {}]);
});
