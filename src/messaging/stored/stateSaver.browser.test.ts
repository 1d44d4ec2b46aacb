import { afterEach, expect, test, vi } from 'vitest';
import { createStores, deleteIdbDatabase, sharedIdb } from '../../device/idb';
import { createKv } from '../../device/kv';
import { ENVELOPE_PREFIX, limitText } from '../../protocol/messageEnvelope';
import { appendMessages } from '../conversations';
import { standingAt } from '../messageOrder';
import { BEA, CAL, ME, message, messagingStore, person, T } from '../testing/fixtures';
import { createContactStore } from './contactStore';
import { createHistoryStore } from './historyStore';
import { createStateSaver } from './stateSaver';
import { joinConversations } from './storedConversations';
import { markVerified, unmarkVerified } from './verifiedMarks';

const undo: (() => void)[] = [];
afterEach(async () => {
  for (const stop of undo.splice(0)) stop();
  vi.restoreAllMocks();
  localStorage.clear();
  await deleteIdbDatabase('halvex-app-v1');
});

/** A simulated tab with its own database connection and state. */
async function openTab() {
  const kv = createKv(sharedIdb('halvex-app-v1', 1, createStores('kv')));
  const historyStore = createHistoryStore({ kv, contactStore: createContactStore({ kv }), now: () => T });
  const store = messagingStore();
  const saver = createStateSaver({ store, historyStore });
  undo.push(saver.start());
  const load = async () => {
    const [contacts, conversations, drafts] = await Promise.all([
      historyStore.loadContacts(),
      historyStore.loadConversations(),
      historyStore.loadDrafts(),
      historyStore.loadVerified(),
    ]);
    store.set('contacts', contacts);
    store.set('drafts', drafts);
    store.set('conversations', (arrived) => joinConversations({}, conversations, arrived));
    store.set('storedStateLoaded', true);
  };
  const append = (id: number) => store.set('conversations', (all) => appendMessages(all, BEA, message(id)));
  const saved = () => new Promise<void>((done) => saver.onSaved(done));
  const ids = () => store.get().conversations[BEA]?.map(({ id }) => id);
  return { store, services: { historyStore }, saver, load, append, saved, ids };
}

const stored = async () => {
  const tab = await openTab();
  await tab.load();
  return tab.ids();
};

test('a message that arrives while the stored state is loading is kept, and confirmed only after it is stored', async () => {
  const first = await openTab();
  await first.load();
  first.append(T);
  await first.saved();

  const tab = await openTab();
  tab.append(T + 1);
  let confirmed = false;
  tab.saver.onSaved(() => (confirmed = true));
  await tab.saver.save();
  expect(confirmed).toBe(false);
  await tab.load();
  await tab.saver.save();
  expect([confirmed, tab.ids(), await stored()]).toEqual([true, [T, T + 1], [T, T + 1]]);
});

test('a thousand messages of the greatest length do not stop other conversations from being stored', async () => {
  // Use a character that becomes six characters in an encoded message, so that the messages are as long as possible.
  const body = '\u0001'.repeat(40_000);
  const longest = limitText(ENVELOPE_PREFIX + JSON.stringify({ b: body, i: T }));
  const tab = await openTab();
  await tab.load();
  for (let i = 0; i < 1_000; i++)
    tab.store.set('conversations', (all) => appendMessages(all, BEA, message(T + i, longest)));
  tab.store.set('conversations', (all) => appendMessages(all, CAL, message(T, 'hello')));
  await tab.saver.saveOrFail();
  const other = await openTab();
  await other.load();
  expect(other.store.get().conversations[CAL]).toHaveLength(1);
  expect(other.ids()?.at(-1)).toBe(T + 999);
});

test('the state is saved immediately when the page is hidden', async () => {
  const tab = await openTab();
  await tab.load();
  // Stop all timers, because they do not run any more in a page that is being closed.
  const timer = vi.spyOn(globalThis, 'setTimeout').mockReturnValue(0 as never);
  tab.append(T);
  tab.store.set('drafts', { [BEA]: 'dear' });
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  document.dispatchEvent(new Event('visibilitychange'));
  timer.mockRestore();
  await vi.waitFor(async () => {
    const other = await openTab();
    await other.load();
    expect([other.ids(), other.store.get().drafts]).toEqual([[T], { [BEA]: 'dear' }]);
  }, 30_000);
});

test('a draft is stored even if the user never stops typing', async () => {
  const [tab, next] = await Promise.all([openTab(), openTab()]);
  await tab.load();
  const writeOn = async () => {
    tab.store.set('composer', (old) => ({ ...old, did: BEA, text: `${old.text}x` }));
    expect(await next.services.historyStore.loadDrafts()).toEqual({ [BEA]: expect.stringMatching(/^x+$/) });
  };
  await vi.waitFor(writeOn, { interval: 50, timeout: 30_000 });
});

test('two tabs show the same messages, contacts and drafts, whichever changes them', async () => {
  const [a, b] = await Promise.all([openTab(), openTab()]);
  await Promise.all([a.load(), b.load()]);
  for (let i = 0; i < 10; i++) (i % 2 ? a : b).append(T + i);
  a.store.set('contacts', [person(BEA, 'Bea', { muted: true })]);
  const all = Array.from({ length: 10 }, (_, i) => T + i);
  await expect.poll(() => [a.ids(), b.ids(), b.store.get().contacts[0]?.muted]).toEqual([all, all, true]);
  expect(await stored()).toEqual(all);

  const drafts = () => [a, b].map(({ store }) => store.get().drafts);
  a.store.set('drafts', { [BEA]: 'tea?' });
  await expect.poll(drafts).toEqual([{ [BEA]: 'tea?' }, { [BEA]: 'tea?' }]);
  b.store.set('drafts', {});
  await expect.poll(drafts).toEqual([{}, {}]);

  const verified = () => [a, b].map(({ store }) => store.get().verifiedPeers[BEA]?.digits);
  await markVerified(a, BEA.toUpperCase(), '12345');
  await expect.poll(verified).toEqual(['12345', '12345']);
  await unmarkVerified(b, BEA);
  await expect.poll(verified).toEqual([undefined, undefined]);
});

test('a message deleted in one tab does not come back from another tab that has just received it', async () => {
  const [a, b] = await Promise.all([openTab(), openTab()]);
  await Promise.all([a.load(), b.load()]);
  a.append(T);
  await a.saved();
  for (const id of [T + 1, T + 2]) for (const tab of [a, b]) tab.append(id);
  await a.saver.deleteMessages(BEA, [T + 1]);
  await b.saver.save();
  await expect
    .poll(() => [a.ids(), b.ids()])
    .toEqual([
      [T, T + 2],
      [T, T + 2],
    ]);
  expect(await stored()).toEqual([T, T + 2]);
});

test('when the gateway has accepted a message of the user, all tabs show it at the same place in the conversation', async () => {
  const [a, b] = await Promise.all([openTab(), openTab()]);
  await Promise.all([a.load(), b.load()]);
  // Both tabs have received the message, and neither has stored it yet.
  for (const { store } of [a, b])
    store.set('conversations', (all) => appendMessages(all, BEA, message(T, 'mine', { isSelf: true })));
  a.append(T + 5);
  await expect.poll(b.ids).toEqual([T, T + 5]);
  a.saver.changeMessages([{ did: BEA, id: T, to: { causalEntry: standingAt(T + 60_000, ME) } }]);
  await expect.poll(b.ids).toEqual([T + 5, T]);
  await b.saved();
  expect(await stored()).toEqual([T + 5, T]);
});

test('after a failed save, the app tries again, and confirms no received message until a save succeeds', async () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {});
  const tab = await openTab();
  await tab.load();
  const put = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError');
  });
  tab.append(T);
  let confirmed = false;
  tab.saver.onSaved(() => (confirmed = true));
  await tab.saver.save();
  expect([confirmed, error.mock.calls.length]).toEqual([false, 1]);
  put.mockRestore();
  await tab.saver.save();
  expect([confirmed, await stored()]).toEqual([true, [T]]);
});
