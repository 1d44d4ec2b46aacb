/** Reads what the pages have stored for the service worker: the language, how much notifications tell, who is muted, and the gateways. */
import { openSwContactsDb } from '../device/idb';
import { readList, readText } from '../foundation/readers';

const MAX_GATEWAYS_ASKED_FOR_NOTIFICATION_SENDER = 100;

async function read(store: 'muted' | 'prefs', key: string): Promise<unknown> {
  const request = (await openSwContactsDb()).transaction(store).objectStore(store).get(key);
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

/** If the stored language and muted people cannot be read, notifications are shown all the same: in Chinese, and also for muted people. */
export const contacts = {
  lookupLocale: async (): Promise<'en' | 'zh'> =>
    (await read('prefs', 'locale').catch(() => undefined)) === 'en' ? 'en' : 'zh',
  isStealthy: async (): Promise<boolean> => (await read('prefs', 'privacy').catch(() => undefined)) === 'stealth',
  /** The gateways that serve the same people as the one from which this service worker was loaded. */
  lookupGateways: async (): Promise<readonly string[]> =>
    readList(await read('prefs', 'gateways').catch(() => null), MAX_GATEWAYS_ASKED_FOR_NOTIFICATION_SENDER, (origin) =>
      readText(origin),
    ) ?? [],
  isMutedDid: async (did: string): Promise<boolean> =>
    Boolean(did && (await read('muted', did.trim().toLowerCase()).catch(() => false))),
};
export type Contacts = typeof contacts;
