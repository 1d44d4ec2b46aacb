/** What people rely on every day: each text once, in order, whatever happens to a page, a tab, a disk or the gateway. */
import type { Page } from 'playwright';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Did } from '../src/foundation/records';
import { appIn } from './appInPage';
import { type Person, startTestApp, type TestApp } from './testApp';

type Row = { id: number; text: string; status?: string; recalled?: boolean; reactions?: { emoji: string }[] };

let app: TestApp;
let ada: Person;
let ben: Person;
beforeAll(async () => {
  app = await startTestApp();
  [ada, ben] = await app.twoUsers();
});
afterAll(() => app?.stop());

const didOf = async (page: Page): Promise<Did> =>
  (await appIn(page)).evaluate(({ store }) => store.get().myIdentity!.did);

/** What stands in the conversation with the only friend, without notices. */
const rows = async (page: Page): Promise<Row[]> =>
  (await appIn(page)).evaluate(({ store }) => {
    const { conversations, contacts } = store.get();
    return (conversations[contacts[0]!.did] ?? [])
      .filter(({ isSystem }) => !isSystem)
      .map(({ id, text, status, recalled, reactions }) => {
        const body = text.startsWith('__hv:msg:v1:') ? JSON.parse(text.slice(12)).b : text;
        return { id, text: body, status, recalled, reactions };
      });
  });
const texts = async (page: Page) => (await rows(page)).map(({ text }) => text);

const send = async (page: Page, ...bodies: string[]) =>
  (await appIn(page)).evaluate(async ({ store, services }, bodies) => {
    const { did } = store.get().contacts[0]!;
    return Promise.all(bodies.map((body) => services.messageSender.send(did, { body })));
  }, bodies);

/** The app has started again with what it had stored. */
async function reopen(person: Person): Promise<Page> {
  person.page = await person.context.newPage();
  await person.page.goto(app.origin);
  return started(person.page);
}
async function started(page: Page): Promise<Page> {
  await page.getByRole('heading', { name: /^Chats/ }).waitFor();
  return page;
}

test('a text written without a gateway outlives a reload at once, and leaves a single time', async () => {
  await send(ada.page, 'first');
  await expect.poll(() => texts(ben.page)).toEqual(['first']);
  const { frames, switches } = app.gateway;
  switches.refuseConnections = true;
  app.gateway.cut();
  const before = frames.length;
  await expect.poll(() => send(ada.page, 'Hi there')).toEqual(['parked']);
  await ada.page.reload();
  await started(ada.page);
  expect(await rows(ada.page)).toMatchObject([{ text: 'first' }, { text: 'Hi there', status: 'sending' }]);

  switches.refuseConnections = false;
  await expect.poll(() => texts(ben.page), { timeout: 30_000 }).toEqual(['first', 'Hi there']);
  await expect.poll(async () => (await rows(ada.page)).at(-1)?.status).toBe('delivered');
  expect(frames.slice(before).filter(({ action, data }) => action === 'Relay' && data.notify)).toHaveLength(1);
  const waiting = (await appIn(ada.page)).evaluate(({ services }) => services.messageOutbox.getPendingCount());
  expect(await waiting).toBe(0);
});
