/**
 * Tests the app on a full phone: the browser stores nothing more, not even a smaller record in place of a larger one. Deleting data still
 * works.
 */
import { expect, test } from 'vitest';
import { decodeEnvelope } from '../src/protocol/messageEnvelope';
import { appIn } from './appInPage';
import { openSettings } from './steps';
import { type Person, startAppForFile } from './testApp';

const BYTES_PER_MB = 1_048_576;
const app = await startAppForFile();

const send = async ({ page }: Person, did: string, bodies: readonly string[]) =>
  (await appIn(page)).evaluate(
    async ({ services }, { did, bodies }) => {
      for (const body of bodies) await services.messageSender.send(did, { body });
    },
    { did, bodies },
  );
const didOf = async ({ page }: Person) => (await appIn(page)).evaluate(({ store }) => store.get().myIdentity!.did);
const rowsOf = async ({ page }: Person, did: string) => {
  const rows = await (await appIn(page)).evaluate(({ store }, did) => store.get().conversations[did] ?? [], did);
  return rows.flatMap(({ text, isSystem, status }) => (isSystem ? [] : [{ text: decodeEnvelope(text).body, status }]));
};
const textsOf = async (person: Person, did: string) => (await rowsOf(person, did)).map(({ text }) => text);
const numbered = (word: string, count: number) => Array.from({ length: count }, (_, i) => `${word} ${i + 1}`);

/** Stores records of `bytes` each. Resolves to true as soon as the browser refuses one, or to false after `most` + 1 records. */
const storeUntilRefused = ({ bytes, most }: { bytes: number; most: number }) =>
  new Promise<boolean>((resolve) => {
    const opening = indexedDB.open('halvex-app-v1', 1);
    opening.onsuccess = () => {
      const next = (left: number) => {
        const transaction = opening.result.transaction('kv', 'readwrite');
        transaction.objectStore('kv').put(crypto.getRandomValues(new Uint8Array(bytes)), `test:${bytes}:${left}`);
        transaction.oncomplete = () => (left ? next(left - 1) : end(false));
        transaction.onabort = () => end(true);
      };
      const end = (isRefused: boolean) => {
        opening.result.close();
        resolve(isRefused);
      };
      next(most);
    };
  });

const reopen = async ({ page }: Person) => {
  await page.goto(app.origin);
  await page.getByRole('heading', { name: /^Chats/ }).waitFor();
};

test('on a full device the app still works and says so; messages that could not be stored arrive when there is space again', async () => {
  const [ada, ben] = await app.twoUsers();
  const [adaDid, benDid] = [await didOf(ada), await didOf(ben)];
  await (await appIn(ben.page)).evaluate(async ({ services }, size) => {
    const bytes = crypto.getRandomValues(new Uint8Array(65_536));
    const content = new Blob(Array(size / bytes.length).fill(bytes), { type: 'image/png' });
    await services.mediaCache.put({ cid: 'aa', key: 'bb' }, content);
  }, 8 * BYTES_PER_MB);
  await ben.page.goto(`${app.origin}/security.html`);
  const devtools = await ben.context.newCDPSession(ben.page);
  /** Sets the browser's quota below the space that is already in use. */
  async function fillDisk(excess: number) {
    const { usage } = await devtools.send('Storage.getUsageAndQuota', { origin: app.origin });
    await devtools.send('Storage.overrideQuotaForOrigin', { origin: app.origin, quotaSize: usage - excess });
  }
  await fillDisk(100_000);
  // Retry, because the browser measures its free space only every half minute.
  await expect
    .poll(() => ben.page.evaluate(storeUntilRefused, { bytes: 100, most: 0 }), { interval: 1_000 })
    .toBe(true);

  await reopen(ben);
  const says = ben.page.getByRole('alert').filter({ hasText: 'This device is full' });
  await says.waitFor();
  const early = numbered('early', 5);
  await send(ada, benDid, early);
  await expect.poll(() => textsOf(ben, adaDid)).toEqual(early);
  const statuses = async (last: number) =>
    new Set((await rowsOf(ada, benDid)).slice(-last).map(({ status }) => status));
  // These messages could be stored, because the app keeps some space in reserve for a full disk.
  await expect.poll(() => statuses(early.length)).toEqual(new Set(['delivered']));

  // Now also fill the space that the app keeps in reserve.
  await fillDisk(3 * BYTES_PER_MB);
  expect(await ben.page.evaluate(storeUntilRefused, { bytes: 50_000, most: 100 })).toBe(true);
  await reopen(ben);
  await says.waitFor();
  const late = numbered('late', 10);
  await send(ada, benDid, late);
  await expect.poll(() => statuses(late.length)).toEqual(new Set(['sent']));
  expect(await textsOf(ben, adaDid)).toEqual(early);

  await openSettings(ben.page, 'Chat backup');
  const backup = ben.page.locator('[data-settings-section=backup]');
  await backup.getByLabel('Backup password').fill('long enough');
  await backup.getByLabel('I have saved this password somewhere safe').check();
  await backup.getByRole('button', { name: 'Export chat backup' }).click();
  await backup.getByText('Chat backup downloaded (5 messages)').waitFor();

  expect(await statuses(late.length)).toEqual(new Set(['sent']));
  await ben.page.getByRole('button', { name: 'Make room' }).click();
  const clear = ben.page.getByRole('button', { name: 'Clear media cache' });
  // The button that frees space is visible without scrolling.
  await expect.poll(async () => (await clear.boundingBox())?.y).toBeLessThan(700);
  await clear.click();
  // The app asks before it deletes files of which the gateway has no copy.
  const more = { name: /^Delete \d+ more$/ };
  await ben.page.getByRole('button', more).click();
  await ben.page.getByRole('alertdialog').getByRole('button', more).click();
  await says.waitFor({ state: 'detached' });
  await expect.poll(() => textsOf(ben, adaDid)).toEqual([...early, ...late]);
  await expect.poll(() => statuses(late.length)).toEqual(new Set(['delivered']));
});
