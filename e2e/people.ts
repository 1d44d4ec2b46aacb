/**
 * People whom no test has to sign up. They did so once, for real, before all tests: each test gets a copy of their devices and of
 * the gateway that knows them. `signUpPeople` makes them.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { Page } from 'playwright';

/** The two know each other, and nobody else. */
export const FRIENDS: [string, string] = ['ada_l', 'ben_k'];
export const STRANGERS = ['cal_m', 'dee_o', 'eve_p', 'fay_w'];

export const peoplesFolder = resolve(import.meta.dirname, '../build/people');
/** Stands for the address of whichever gateway a copy belongs to. */
export const PEOPLES_ORIGIN = 'http://people.invalid';

export const peoplesGateway = join(peoplesFolder, 'gateway');

/** How signing up ended, and for which build. */
export type PeoplesEnd = { build?: string; at: number; problem?: string };
export const PEOPLES_END = 'made.json';
/** Undefined while they sign up. */
export function howPeopleCame(): PeoplesEnd | undefined {
  const file = join(peoplesFolder, PEOPLES_END);
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : undefined;
}

const deviceOf = (name: string) => join(peoplesFolder, `${name}.json`);
export const hasDevice = (name: string): boolean => existsSync(deviceOf(name));

/**
 * Makes this page's device theirs, before the app is opened on it. Playwright would start another page to put back what was
 * stored, and that is a fifth of what a device costs.
 */
export async function bringDevice(page: Page, name: string, origin: string): Promise<void> {
  const { origins } = JSON.parse(readFileSync(deviceOf(name), 'utf8').replaceAll(PEOPLES_ORIGIN, origin));
  // This has the same address, and does not start the app.
  await page.goto(`${origin}/version.json`);
  await page.evaluate(putBack, origins[0] as Kept);
}

/** As Playwright writes it down, but for the bytes: where they stood, there is no `value`. */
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

/** Runs in the page. */
async function putBack({ localStorage: texts, indexedDB: databases }: Kept): Promise<void> {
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
