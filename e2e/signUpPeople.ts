import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { appIn } from './appInPage';
import { closeBrowser } from './browser';
import {
  GATEWAY_ADDRESS_PLACEHOLDER_IN_SAVED_TEST_USERS,
  peopleFolder,
  readSignUpResult,
  type SignUpResult,
  TEST_USERS_SIGN_UP_RESULT_FILE,
  TEST_USERS_WHO_ARE_FRIENDS,
  TEST_USERS_WITHOUT_FRIENDS,
} from './people';
import { type Person, startTestApp } from './testApp';

const DAY_MS = 86_400_000;
const unfinished = `${peopleFolder}.unfinished`;

/**
 * Signs up the test users once for each build, and again after a day. Deletes outdated users before anything else, so that no test uses
 * them.
 */
export async function signUpPeople(): Promise<void> {
  const build = readFileSync(resolve(peopleFolder, '../.built'), 'utf8');
  const last = readSignUpResult();
  if (last?.build === build && Date.now() - last.at < DAY_MS) return;
  rmSync(peopleFolder, { recursive: true, force: true });
  console.log('Signing up the people of the tests …');
  for (let triesLeft = 2; ; triesLeft--) {
    try {
      await signUpAnew();
      break;
    } catch (error) {
      if (!triesLeft) throw error;
      console.warn('Once more, since it failed:', error);
    }
  }
  writeSignUpResult({ build, at: Date.now() });
}

/** Tells the tests that wait for the test users that signing up has failed. */
export function reportSignUpFailure(error: unknown): void {
  console.error(error);
  writeSignUpResult({ at: Date.now(), problem: String(error) });
}

function writeSignUpResult(end: SignUpResult): void {
  mkdirSync(unfinished, { recursive: true });
  writeFileSync(join(unfinished, TEST_USERS_SIGN_UP_RESULT_FILE), JSON.stringify(end));
  rmSync(peopleFolder, { recursive: true, force: true });
  renameSync(unfinished, peopleFolder);
}

/** Signs up two users at a time. More would be too slow on a busy machine. */
async function signUpAnew(): Promise<void> {
  rmSync(unfinished, { recursive: true, force: true });
  mkdirSync(unfinished, { recursive: true });
  const app = await startTestApp({ dataDir: join(unfinished, 'gateway') });
  const keep = async (person: Person) => {
    const device = JSON.stringify(await keepDevice(person, app.origin), withoutBytes);
    writeFileSync(
      join(unfinished, `${person.name}.json`),
      device.replaceAll(app.origin, GATEWAY_ADDRESS_PLACEHOLDER_IN_SAVED_TEST_USERS),
    );
    await person.context.close();
  };
  try {
    await Promise.all((await app.twoUsers(TEST_USERS_WHO_ARE_FRIENDS)).map(keep));
    const waiting = [...TEST_USERS_WITHOUT_FRIENDS];
    const signUpNext = async () => {
      for (let name = waiting.shift(); name; name = waiting.shift()) await keep(await app.newUser(name));
    };
    await Promise.all([signUpNext(), signUpNext()]);
    // Delete the time that the gateway has stored. Otherwise a gateway that later starts with a copy of this database would believe that
    // its clock has jumped.
    await app.gateway.store.query("DELETE FROM secrets WHERE name = 'time'");
  } finally {
    await app.stop();
    await closeBrowser();
  }
}

/**
 * Leave out binary values. The only ones are the space that the app reserves for a full disk. This space is a hundred times larger than all
 * other data, and the app reserves it again.
 */
const withoutBytes = (name: string, value: unknown) => (name === 'valueEncoded' ? undefined : value);

async function keepDevice({ page, context }: Person, origin: string) {
  await (await appIn(page)).evaluate(({ services }) => services.sessionRunner.stop());
  // Leave the app, but stay at its address, where the stored data can be read.
  await page.goto(`${origin}/security.html`);
  await page.evaluate(storeKeysUnencrypted);
  return context.storageState({ indexedDB: true });
}

/**
 * Runs in the browser page, not in Node. Replaces encrypted records by plain ones, because their key cannot leave this browser. The app
 * reads plain records, too, and encrypts them at its next start.
 */
async function storeKeysUnencrypted(): Promise<void> {
  const done = <T>(request: IDBRequest<T>) =>
    new Promise<T>((resolve, reject) => {
      request.onsuccess = () => resolve(request.result);
      request.onerror = () => reject(request.error);
    });
  const database = await done(indexedDB.open('halvex-crypto-v2'));
  const records = () => database.transaction('kv', 'readwrite').objectStore('kv');
  const wrapKey: CryptoKey = await done(records().get('storage_wrap_key'));
  const bytes = (hex: string) => Uint8Array.from(hex.match(/../g) ?? [], (pair) => Number.parseInt(pair, 16));
  for (const key of await done(records().getAllKeys())) {
    const value = await done(records().get(key));
    const sealed = typeof value === 'string' && value.startsWith('{"hvEncrypted"') && JSON.parse(value);
    if (!sealed) continue;
    const plain = await crypto.subtle.decrypt({ name: 'AES-GCM', iv: bytes(sealed.iv) }, wrapKey, bytes(sealed.ct));
    await done(records().put(new TextDecoder().decode(plain), key));
  }
  await done(records().delete('storage_wrap_key'));
  database.close();
}
