/** What the page left for the time when none is open: the language, and who is muted. */
import { openSwContactsDb } from '../device/idb';

async function read(store: 'muted' | 'prefs', key: string): Promise<unknown> {
  const request = (await openSwContactsDb()).transaction(store).objectStore(store).get(key);
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

/** A notification comes in any case: in Chinese, and from whoever it is. */
export const contacts = {
  lookupLocale: async (): Promise<'en' | 'zh'> =>
    (await read('prefs', 'locale').catch(() => undefined)) === 'en' ? 'en' : 'zh',
  isMutedDid: async (did: string): Promise<boolean> =>
    Boolean(did && (await read('muted', did.trim().toLowerCase()).catch(() => false))),
};
export type Contacts = typeof contacts;
