/** Tests locking an account, signing out and in again, signing up offline, and unlocking by fingerprint. */
import type { Page } from 'playwright';
import { test } from 'vitest';
import { fetchCloudCopy } from '../src/vault/cloudCopy';
import { hashAppLockPin } from '../src/vault/storedPins';
import {
  leaveThread,
  openThread,
  passWelcome,
  reload,
  rowsOf,
  signOut,
  signUp,
  TEST_ACCOUNT_PASSWORD,
  unlock,
  write,
} from './steps';
import { startAppForFile } from './testApp';

const app = await startAppForFile();
const [ada, ben] = await app.twoUsers();
const did = await didOf(ada.page);

const chats = (page: Page) => page.getByRole('heading', { name: /^Chats/ });
/** The DID for which the gateway has given this page a login token. */
async function didOf(page: Page): Promise<string> {
  const tokens = await page.waitForFunction(() => localStorage.halvex_daemon_tokens_v2);
  return Object.keys(JSON.parse(await tokens.jsonValue()))[0]?.split('::')[1] ?? '';
}

/** What stays in local storage after signing out: the account, encrypted with its password, and settings of the device. */
const LOCAL_STORAGE_KEYS_LEFT_AFTER_SIGNING_OUT = [
  'halvex_vault_v2',
  'halvex_clock_correction_v1',
  'halvex_push_prompt_done',
  'halvex_onboarding_done',
  'halvex_current_device_v1',
  // This entry of the local storage may stay after signing out, because it only contains hashes of the keys that the user has published.
  'halvex_published_keys_v1',
];

/** Runs in the page, and returns everything that the browser stores for the app. */
async function readStorage() {
  const done = <T>(request: IDBRequest<T>) =>
    new Promise<T>((resolve, reject) => {
      request.onsuccess = () => resolve(request.result);
      request.onerror = () => reject(request.error);
    });
  const databases = [];
  for (const { name } of await indexedDB.databases()) {
    const database = await done(indexedDB.open(name!));
    for (const store of database.objectStoreNames) {
      const records = database.transaction(store).objectStore(store);
      databases.push(name, store, await done(records.getAllKeys()), await done(records.getAll()));
    }
    database.close();
  }
  return {
    local: Object.keys(localStorage),
    session: Object.keys(sessionStorage),
    databases: JSON.stringify(databases),
    caches: await caches.keys(),
  };
}

test.concurrent('after 15 idle minutes the vault is locked, but the app stays open, also in a new tab', async ({
  expect,
}) => {
  const { page, context } = await app.newDevice('gus_m');
  await page.clock.install();
  await page.reload();
  await signUp(page, 'gus_m');
  const locked = page.evaluate(
    () =>
      new Promise((resolve) => {
        addEventListener('halvex:vault:zeroized', (event) => resolve((event as CustomEvent).detail), { once: true });
      }),
  );
  await page.clock.fastForward('15:01');
  expect(await locked).toMatchObject({ isAutoLock: true });
  await chats(page).waitFor();

  await page.close();
  const next = await context.newPage();
  await next.goto(app.origin);
  await chats(next).waitFor();
});

test.concurrent('signing out reaches every tab and deletes all data but the locked vault; the password brings back the account and friends', async ({
  expect,
}) => {
  const { page, context } = ada;
  const other = await context.newPage();
  await other.goto(app.origin);
  await chats(other).waitFor();
  // Bring this tab to the front, because browsers draw a background tab only once a second.
  await page.bringToFront();

  await openThread(page, ben.name);
  await write(page, 'blue heron');
  // Wait until the gateway has the message, because signing out deletes messages that wait to be sent.
  await page.getByRole('img', { name: 'Delivered' }).waitFor();
  await leaveThread(page);
  await signOut(page);
  await other.getByRole('heading', { name: /Unlock Halvex/ }).waitFor();
  const { local, databases, ...rest } = await page.evaluate(readStorage);
  const isKept = (key: string) =>
    LOCAL_STORAGE_KEYS_LEFT_AFTER_SIGNING_OUT.includes(key) || key.startsWith('halvex_device_roster_v1_');
  expect(local.filter((key) => !isKept(key))).toEqual([]);
  // The app's own files stay in the cache, so that the app still starts without a network.
  expect(rest).toEqual({ session: [], caches: ['halvex-cache-v59'] });
  // Signing out has deleted these databases. The sign-in screen has created some of them again, but without any personal data.
  for (const secret of [did, ada.name, ben.name, 'blue heron']) expect(databases).not.toContain(secret);

  await unlock(page);
  expect(await didOf(page)).toBe(did);
  await openThread(page, ben.name);
  await write(page, 'I am back');
  await openThread(ben.page, ada.name);
  await expect.poll(() => rowsOf(ben.page)).toEqual(['blue heron', 'I am back']);
  await leaveThread(page);
});

test.concurrent('a new user can sign up offline; if the handle turns out to be taken, they choose another one', async ({
  expect,
}) => {
  const { page, context } = await app.newDevice('fay_s');
  await passWelcome(page);
  // Wait until the service worker has stored the app for offline use.
  await expect.poll(() => page.evaluate(async () => Boolean(await caches.match('/kept-build')))).toBe(true);
  await context.setOffline(true);
  await signUp(page, 'fay_s');
  await app.newUser('fay_s');
  await context.setOffline(false);
  const question = page.getByRole('alertdialog', { name: '@fay_s belongs to somebody else' });
  // The handle that the user typed is already taken. After "Cancel", they have no handle until they choose another one.
  await question.getByRole('button', { name: 'Cancel' }).click();
  await page.getByRole('button', { name: 'Me', exact: true }).click();
  await page.getByRole('button', { name: 'Sign out' }).waitFor();
  expect(await page.getByText('@fay_s').count()).toBe(0);
  await reload(page);
  await question.getByRole('textbox').fill('fay_t');
  await question.getByRole('button', { name: 'Save' }).click();
  // The app needs the password to store the new handle. After a reload, the password is no longer in memory, so the app asks for it.
  await page.getByRole('alertdialog').locator('input').fill(TEST_ACCOUNT_PASSWORD);
  await page.keyboard.press('Enter');
  await page.getByText('@fay_t').waitFor();
  const copy = () => fetchCloudCopy({ httpBase: app.origin }, 'fay_t', TEST_ACCOUNT_PASSWORD);
  await expect.poll(copy, { interval: 300 }).toMatchObject({ quorId: 'fay_t' });
});

test.concurrent('after a refused fingerprint, both the PIN and another fingerprint unlock the app', async ({
  expect,
}) => {
  // Browsers allow unlocking by fingerprint only on sites with a certificate, and on `localhost`.
  const { page, context } = await app.newDevice('ike_o', `http://localhost:${app.gateway.port}/`);
  const devtools = await context.newCDPSession(page);
  await devtools.send('WebAuthn.enable');
  const { authenticatorId } = await devtools.send('WebAuthn.addVirtualAuthenticator', {
    options: { protocol: 'ctap2', transport: 'internal', hasUserVerification: true, isUserVerified: false },
  });
  const finger = (isUserVerified: boolean) =>
    devtools.send('WebAuthn.setUserVerified', { authenticatorId, isUserVerified });
  await signUp(page, 'ike_o');

  await finger(true);
  const salt = '0f'.repeat(16);
  const lock = JSON.stringify({ v: 2, salt, hash: await hashAppLockPin('2468', salt) });
  await page.evaluate(async (lock) => {
    const credential = (await navigator.credentials.create({
      publicKey: {
        challenge: new Uint8Array(32),
        rp: { name: 'Halvex', id: 'localhost' },
        user: { id: new Uint8Array(8), name: 'dee', displayName: 'Dee' },
        pubKeyCredParams: [{ type: 'public-key', alg: -7 }],
        authenticatorSelection: { authenticatorAttachment: 'platform', userVerification: 'required' },
      },
    })) as PublicKeyCredential;
    const base64 = (bytes: ArrayBuffer) => btoa(String.fromCharCode(...new Uint8Array(bytes)));
    const key = (credential.response as AuthenticatorAttestationResponse).getPublicKey();
    localStorage.quor_payment_bio_cred_id_v1 = base64(credential.rawId);
    localStorage.quor_payment_bio_pubkey_v1 = JSON.stringify({ spkiBase64: base64(key!), alg: -7 });
    localStorage.halvex_biometric_enabled_v1 = '1';
    localStorage.halvex_app_lock_v1 = lock;
  }, lock);

  const prompt = page.getByRole('button', { name: 'Please verify biometrics to proceed' });
  /** Opens the locked app, which asks for the fingerprint immediately. The simulated device does not recognise the finger. */
  async function refuseFinger() {
    await finger(false);
    await page.evaluate(() => {
      delete localStorage.halvex_app_unlock_until_v1;
      sessionStorage.clear();
    });
    await page.reload();
    await prompt.waitFor();
    await expect.poll(() => prompt.isEnabled()).toBe(true);
  }
  async function mustBeOpen() {
    await page.getByText('App locked').waitFor({ state: 'detached' });
    await chats(page).waitFor();
  }
  await refuseFinger();
  await page.getByLabel('4–6 digits').fill('2468');
  await page.getByRole('button', { name: 'Unlock', exact: true }).click();
  await mustBeOpen();

  await refuseFinger();
  await finger(true);
  await prompt.click();
  await mustBeOpen();
});
