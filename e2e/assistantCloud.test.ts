/** The assistant with a key for a cloud service. The test answers in that service's place. */
import type { Route } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { signOut } from './steps';
import { type Person, startTestApp, type TestApp } from './testApp';

const KEY = 'sk-proof-77';

let app: TestApp;
let ada: Person;
const printed: string[] = [];
const asked: { url: string; key?: string; body: string }[] = [];
let answer: (route: Route) => Promise<unknown>;

const say = (status: number, body: object) => (route: Route) =>
  route.fulfill({ status, json: body, headers: { 'Access-Control-Allow-Origin': '*' } });

beforeAll(async () => {
  app = await startTestApp();
  [ada] = await app.twoUsers();
  ada.page.on('console', (line) => printed.push(line.text()));
  await ada.context.route(/^https:/, async (route) => {
    const request = route.request();
    asked.push({ url: request.url(), key: request.headers().authorization, body: request.postData() ?? '' });
    await answer(route);
  });
});
afterAll(() => app?.stop());

/** Every text that local storage and the databases of the page hold. */
const storedTexts = () =>
  ada.page.evaluate(async () => {
    const settled = <T>(request: IDBRequest<T>) =>
      new Promise<T>((resolve, reject) => {
        request.onsuccess = () => resolve(request.result);
        request.onerror = () => reject(request.error);
      });
    const found: unknown[] = [{ ...localStorage }, { ...sessionStorage }];
    for (const { name } of await indexedDB.databases()) {
      const db = await settled(indexedDB.open(name!));
      for (const store of db.objectStoreNames) {
        const all = db.transaction(store).objectStore(store);
        found.push(name, await settled(all.getAllKeys()), await settled(all.getAll()));
      }
      db.close();
    }
    return JSON.stringify(found);
  });

async function openKeySheet({ page }: Person) {
  await page.getByRole('button', { name: 'Me', exact: true }).click();
  await page.getByRole('button', { name: /GeekLab/ }).click();
  await page.getByRole('button', { name: /^Cloud key of the assistant/ }).click();
  return page.getByRole('dialog', { name: 'Cloud key of the assistant' });
}

test('developers test and store a key, and read who then gets the questions; signing out leaves no trace of it', async () => {
  const { page } = ada;
  await page.evaluate(() => localStorage.setItem('halvex_geek_mode', 'true'));
  await page.reload();
  const sheet = await openKeySheet(ada);
  await sheet.getByText('No key is stored.').waitFor();
  await sheet.getByLabel('API key').fill(KEY);
  await sheet.getByText('Once this key is stored, DeepSeek reads the questions').waitFor();

  answer = say(401, { error: { message: `No such key: ${KEY}` } });
  await sheet.getByRole('button', { name: 'Test' }).click();
  await sheet.getByText('No such key: …').waitFor();
  answer = say(200, { choices: [{ message: { content: 'Pong' } }] });
  await sheet.getByRole('button', { name: 'Test' }).click();
  await sheet.getByText('DeepSeek answers, and accepts this key.').waitFor();
  expect(asked.at(-1)).toMatchObject({
    url: 'https://api.deepseek.com/v1/chat/completions',
    key: `Bearer ${KEY}`,
    body: expect.stringContaining('Ping'),
  });

  await sheet.getByRole('button', { name: 'Store' }).click();
  await sheet.getByText('A key of DeepSeek is stored.').waitFor();
  expect(await storedTexts()).toContain('halvex_assistant_key_v1');
  expect(await storedTexts()).not.toContain(KEY);
  expect(printed.join('\n')).not.toContain(KEY);

  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  await signOut(page);
  expect(await storedTexts()).not.toContain('halvex_assistant_key_v1');
});
