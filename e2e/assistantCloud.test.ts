/** Tests the assistant with the API key of a cloud service. The test answers the requests in place of the service. */
import type { Route } from 'playwright';
import { expect, test } from 'vitest';
import { attach, inMessageMenu, leaveThread, makeGroup, message, openThread, signOut, write } from './steps';
import { type Person, startAppForFile } from './testApp';

const TEST_AI_SERVICE_API_KEY = 'sk-proof-77';
const AI_SERVICE_URL = 'https://api.deepseek.com/v1/chat/completions';

/**
 * The lists fill up over the whole file and are not cleared between tests. A later check therefore
 * also covers what earlier tests caused, and the tests depend on their order.
 */
const printed: string[] = [];
/** All requests to other servers. This includes redirects, which Playwright's routes don't see. */
const foreign: string[] = [];
/**
 * The requests that reached the route below, with the authorization header as the key. The first
 * test compares the whole list, and a later one reads just its last entry.
 */
const asked: { url: string; key?: string; body: string }[] = [];
/**
 * The route calls whatever function is stored here at that moment. A test must set it before it
 * causes a request, because it starts out undefined.
 */
let answer: (route: Route) => unknown;

const say = (status: number, body: object) => (route: Route) => route.fulfill({ status, json: body });

const app = await startAppForFile();
const [ada, ben] = await app.twoUsers();
await makeGroup(ada.page, 'Swimmers', [ben.name]);
await leaveThread(ada.page);
ada.page.on('console', (line) => printed.push(line.text()));
// Only addresses with https count as foreign. The listener sits on the context, so it also notices
// requests from other pages of Ada's.
ada.context.on('request', (request) => {
  if (request.url().startsWith('https:')) foreign.push(request.url());
});
// The request is noted before it is answered, so it is in the list even if the answer is an
// aborted connection.
await ada.context.route(/^https:/, async (route) => {
  const request = route.request();
  asked.push({ url: request.url(), key: request.headers().authorization, body: request.postData() ?? '' });
  await answer(route);
});

const answers = (text: string) =>
  ada.page.getByRole('article', { name: /^Private AI Assistant: / }).filter({ hasText: text });

/** Everything that local storage and the databases of the page contain, as text. */
const storedTexts = () =>
  ada.page.evaluate(async () => {
    // IndexedDB reports results through events. This turns one request into a promise, so that the
    // loops below can wait for it.
    const settled = <T>(request: IDBRequest<T>) =>
      new Promise<T>((resolve, reject) => {
        request.onsuccess = () => resolve(request.result);
        request.onerror = () => reject(request.error);
      });
    const found: unknown[] = [{ ...localStorage }, { ...sessionStorage }];
    for (const { name } of await indexedDB.databases()) {
      // Without a version number, the database opens at its current version, so reading causes no
      // upgrade.
      const db = await settled(indexedDB.open(name!));
      for (const store of db.objectStoreNames) {
        const all = db.transaction(store).objectStore(store);
        // The second request may follow the first in the same transaction, because the promise
        // continues while the success event is still being handled. A wait for anything else in
        // between would let the transaction end.
        found.push(name, await settled(all.getAllKeys()), await settled(all.getAll()));
      }
      // A connection left open would block a later deletion or upgrade of the database.
      db.close();
    }
    // Strings remain searchable in the result. An ArrayBuffer or a CryptoKey turns into "{}", so
    // the search says nothing about their contents.
    return JSON.stringify(found);
  });

async function openKeySheet({ page }: Person) {
  await page.getByRole('button', { name: 'Me', exact: true }).click();
  await page.getByRole('button', { name: /GeekLab/ }).click();
  await page.getByRole('button', { name: /^Cloud key of the assistant/ }).click();
  return page.getByRole('dialog', { name: 'Cloud key of the assistant' });
}

test('with an API key, the cloud service answers questions to the assistant, and a key that was stored unencrypted gets encrypted', async () => {
  const { page } = ada;
  // The key is put into local storage in plain text while the app is running, and the page isn't
  // reloaded. The app has to find it by the time the question is sent.
  await page.evaluate((key) => localStorage.setItem('halvex_gemini_api_key', key), TEST_AI_SERVICE_API_KEY);
  await openThread(page, ben.name);
  answer = say(200, { choices: [{ message: { content: 'First learn to float.' } }] });
  await write(page, '@ai 怎么学游泳');
  await answers('First learn to float.').waitFor();
  // Comparing the whole list also proves that one question causes exactly one request. The quotes
  // in the expected body show that the question stands there as a complete JSON string.
  expect(asked).toEqual([
    {
      url: AI_SERVICE_URL,
      key: `Bearer ${TEST_AI_SERVICE_API_KEY}`,
      body: expect.stringContaining('"@ai 怎么学游泳"'),
    },
  ]);
  const stored = await storedTexts();
  // The stored texts must have the entry for the encrypted key, and the plain key must be gone,
  // including from the entry written above.
  expect(stored).toContain('halvex_assistant_key_v1');
  expect(stored).not.toContain(TEST_AI_SERVICE_API_KEY);
});

test('if the cloud service refuses, redirects or is offline, the assistant answers on the device, and the console shows neither the API key nor the question', async () => {
  // Each question is paired with a way to fail. The first reply repeats the key and the question,
  // so an app that printed the error as received would reveal both. The second points to another
  // server, and the third breaks the connection.
  const faults: [string, typeof answer][] = [
    ['失眠', say(401, { error: { message: `No such key: ${TEST_AI_SERVICE_API_KEY}, asked 失眠` } })],
    ['怎么理财', (route) => route.fulfill({ status: 307, headers: { location: 'https://elsewhere.example/' } })],
    ['怎么向领导汇报工作', (route) => route.abort()],
  ];
  // Words from the device's own answers, in the order of the questions above: the answer to the
  // first question contains "4-7-8".
  const own = ['4-7-8', '四个钱罐', '结论先行'];
  for (const [i, [question, fault]] of faults.entries()) {
    answer = fault;
    await write(ada.page, `@ai ${question}`);
    await answers(own[i]!).waitFor();
    expect(printed.join('\n')).not.toMatch(new RegExp(`${TEST_AI_SERVICE_API_KEY}|${question}`));
  }
  // A followed redirect would add the other server's address. The set removes repeats, since
  // several questions went to the same address.
  expect(new Set(foreign)).toEqual(new Set([AI_SERVICE_URL]));
  // One line for each of the three failures. The list began before the first test, so the
  // successful answer there must have printed no such line.
  expect(printed.filter((line) => line.startsWith('[QuorBrain]'))).toHaveLength(3);
});

test('questions with a recovery phrase are not sent to the cloud service, nor are messages that are no questions: a file with "@ai" in its name, a forwarded "@ai" message, and the address mail@ai.com', async () => {
  const { page } = ada;
  // Earlier tests have already added addresses, so this test compares the count before and after.
  const before = foreign.length;
  await write(page, '@ai legal winner thank year wave sausage worth useful legal winner thank yellow');
  await answers('legal winner').waitFor();
  // The first question held twelve words in a row. This one has ten, in another order and within a
  // sentence that says two are lacking. The phrase must be recognised even when it is incomplete.
  await write(page, '@ai 我的助记词是 sausage wave year thank winner legal useful worth thank year，还少两个，怎么办');
  await answers('sausage wave').waitFor();
  await write(page, 'write to mail@ai.com');
  await attach(page, 'Encrypted File', {
    name: 'plan @ai .pdf',
    mimeType: 'application/pdf',
    buffer: Buffer.from('%PDF-'),
  });
  await page.getByText('plan @ai .pdf').first().waitFor();
  await openThread(ben.page, ada.name);
  // Ben asks this on another device, whose requests the listener doesn't record. Ada's app merely
  // receives and forwards it, and must not ask the service in either case.
  await write(ben.page, '@ai 你好');
  await message(page, '@ai 你好').waitFor();
  await inMessageMenu(page, '@ai 你好', 'Forward');
  await page.getByRole('dialog', { name: 'Forward to' }).getByRole('button', { name: 'Swimmers' }).click();
  await leaveThread(ben.page);
  await openThread(ben.page, 'Swimmers');
  // The count is compared once the forwarded message has arrived, so a request caused by
  // forwarding has had time to show up.
  await ben.page.getByText('Forwarded from').waitFor();
  expect(foreign.length).toBe(before);
  await leaveThread(page);
});

test('developers can test and store an API key, and read which service gets the questions; signing out deletes the key', async () => {
  const { page } = ada;
  // The setting is written directly to local storage, and the reload lets the app start with it
  // before the test looks for the developers' page.
  await page.evaluate(() => localStorage.setItem('halvex_geek_mode', 'true'));
  await page.reload();
  const sheet = await openKeySheet(ada);
  // This is the key from the first test. It has survived the reload, so the app can read its own
  // encrypted entry.
  await sheet.getByText('A key of DeepSeek is stored.').waitFor();
  await sheet.getByRole('button', { name: 'Delete key' }).click();
  await sheet.getByText('No key is stored.').waitFor();
  await sheet.getByLabel('API key').fill(TEST_AI_SERVICE_API_KEY);
  await sheet.getByText('Once this key is stored, DeepSeek reads the questions').waitFor();

  // The service's reply contains the whole key, but the sheet must show "…" in its place.
  answer = say(401, { error: { message: `No such key: ${TEST_AI_SERVICE_API_KEY}` } });
  await sheet.getByRole('button', { name: 'Test' }).click();
  await sheet.getByText('No such key: …').waitFor();
  answer = say(200, { choices: [{ message: { content: 'Pong' } }] });
  await sheet.getByRole('button', { name: 'Test' }).click();
  await sheet.getByText('DeepSeek answers, and accepts this key.').waitFor();
  // Testing sends a real question with the key from the field, before that key has been stored.
  expect(asked.at(-1)).toMatchObject({
    url: AI_SERVICE_URL,
    key: `Bearer ${TEST_AI_SERVICE_API_KEY}`,
    body: expect.stringContaining('Ping'),
  });

  await sheet.getByRole('button', { name: 'Store' }).click();
  await sheet.getByText('A key of DeepSeek is stored.').waitFor();
  expect(await storedTexts()).toContain('halvex_assistant_key_v1');
  expect(await storedTexts()).not.toContain(TEST_AI_SERVICE_API_KEY);
  expect(printed.join('\n')).not.toContain(TEST_AI_SERVICE_API_KEY);

  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  await signOut(page);
  expect(await storedTexts()).not.toContain('halvex_assistant_key_v1');
});
