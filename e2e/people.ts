/** Users who sign up only once for all tests. Each test gets a copy of their devices, and of the gateway that knows them. */
import { existsSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { Page } from 'playwright';

/** These two users are friends, and have no other contacts. */
export const TEST_USERS_WHO_ARE_FRIENDS: [string, string] = ['ada_l', 'ben_k'];
export const TEST_USERS_WITHOUT_FRIENDS = ['cal_m', 'dee_o', 'eve_p', 'fay_w'];

export const peopleFolder = resolve(import.meta.dirname, '../build/people');
/** In the stored data of the test users, this stands for the gateway's address, which differs in each test. */
export const GATEWAY_ADDRESS_PLACEHOLDER_IN_SAVED_TEST_USERS = 'http://people.invalid';

export const peopleGatewayFolder = join(peopleFolder, 'gateway');

/** The build with which the test users signed up, and when. `problem` is the error if they could not sign up. */
export type SignUpResult = { build?: string; at: number; problem?: string };
export const TEST_USERS_SIGN_UP_RESULT_FILE = 'made.json';
/** Reads the result of signing up the test users. Undefined while they are still signing up. */
export function readSignUpResult(): SignUpResult | undefined {
  const file = join(peopleFolder, TEST_USERS_SIGN_UP_RESULT_FILE);
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : undefined;
}

const deviceOf = (name: string) => join(peopleFolder, `${name}.json`);
export const hasDevice = (name: string): boolean => existsSync(deviceOf(name));

/**
 * Copies a user's stored data into this page, before the app is opened. Playwright's own function would open another page for this, which
 * takes longer.
 */
export async function copyDevice(page: Page, name: string, origin: string): Promise<void> {
  const { origins } = JSON.parse(
    readFileSync(deviceOf(name), 'utf8').replaceAll(GATEWAY_ADDRESS_PLACEHOLDER_IN_SAVED_TEST_USERS, origin),
  );
  // Open a file at the app's address that does not start the app, because the data has to be stored first.
  await page.goto(`${origin}/version.json`);
  await page.evaluate(restoreStoredData, origins[0] as Kept);
}

/** Stored data in Playwright's format. A record with binary data has no `value`, because such data is not copied. */
type Kept = {
  localStorage: { name: string; value: string }[];
  indexedDB: { name: string; version: number; stores: KeptStore[] }[];
};
type KeptStore = {
  name: string;
  keyPath?: string;
  autoIncrement: boolean;
  indexes: { name: string; keyPath: string; unique: boolean; multiEntry: boolean }[];
  records: { key?: string; value?: unknown }[];
};

/** Puts a test user's stored data into the browser. Runs in the page, not in Node. */
async function restoreStoredData({ localStorage: texts, indexedDB: databases }: Kept): Promise<void> {
  for (const { name, value } of texts) localStorage.setItem(name, value);
  const putBackDatabase = ({ name, version, stores }: Kept['indexedDB'][number]) =>
    new Promise<void>((resolve, reject) => {
      const opening = indexedDB.open(name, version);
      opening.onerror = () => reject(opening.error);
      opening.onupgradeneeded = () => {
        for (const { name, keyPath, autoIncrement, indexes, records } of stores) {
          const store = opening.result.createObjectStore(name, { keyPath, autoIncrement });
          for (const { name, keyPath, ...options } of indexes) store.createIndex(name, keyPath, options);
          for (const { key, value } of records) if (value !== undefined) store.put(value, key);
        }
      };
      opening.onsuccess = () => {
        opening.result.close();
        resolve();
      };
    });
  await Promise.all(databases.map(putBackDatabase));
}
