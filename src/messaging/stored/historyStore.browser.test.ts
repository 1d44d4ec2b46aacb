import { afterEach, expect, test } from 'vitest';
import { createStores, deleteIdbDatabase, sharedIdb } from '../../device/idb';
import { createKv, type Kv, kv } from '../../device/kv';
import type { Conversations } from '../../foundation/records';
import { onWindowEvent } from '../../foundation/windowEvents';
import { appendMessages, setOutgoingStatus } from '../conversations';
import { applyRecall } from '../messageReducers';
import { BEA, CAL, message, person, T } from '../testing/fixtures';
import { createContactStore } from './contactStore';
import { draftFor } from './drafts';
import { createHistoryStore, HISTORY_KEY } from './historyStore';

afterEach(() => {
  localStorage.clear();
  return deleteIdbDatabase('halvex-app-v1');
});

const DEE = `did:quor:${'d'.repeat(32)}`;

let time = T;
/** Each tab has its own database connection and state. */
const openTab = (kv: Kv = createKv(sharedIdb('halvex-app-v1', 1, createStores('kv')))) =>
  createHistoryStore({ kv, contactStore: createContactStore({ kv, now: () => time }), now: () => time });

const texts = (conversations: Conversations, did = BEA) => conversations[did]?.map(({ text }) => text);

test('saved messages are loaded again, without fields that are only for the running app', async () => {
  const tab = openTab();
  await tab.loadConversations();
  const own = message(T + 1, 'b', { isSelf: true, status: 'sent', isSystem: false, reactions: [], editedAt: 0 });
  await tab.saveConversations({
    [BEA.toUpperCase()]: [{ ...own, recalledText: 'x' }, message(T, 'a', { claimedId: T - 9 })],
    'did:quor:agent:do-ruziz': [message(T)],
    [CAL]: [],
  });
  const { isSystem, reactions, editedAt, ...stored } = own;
  expect(await openTab().loadConversations()).toStrictEqual({
    [BEA]: [message(T, 'a', { claimedId: T - 9 }), stored],
    [CAL]: [],
  });
});

test('invalid messages in a stored conversation are left out', async () => {
  await kv.put(`${HISTORY_KEY}:${BEA}`, [message(T + 2, 'c'), null, { id: 'x' }, message(T, 'a')]);
  await kv.put(`${HISTORY_KEY}:${CAL}`, 'broken');
  expect(texts(await openTab().loadConversations())).toEqual(['a', 'c']);
});

test('no messages are written before the stored ones have loaded, nor after signing out', async () => {
  const first = openTab();
  await first.loadConversations();
  await first.saveConversations({ [BEA]: [message(T)] });

  const failing = openTab({
    ...createKv(sharedIdb('halvex-app-v1', 1, createStores('kv'))),
    getMany: () => Promise.reject(new Error('slow disk')),
  });
  await expect(failing.loadConversations()).rejects.toThrow('slow disk');
  await expect(failing.saveConversations({})).rejects.toThrow('not loaded');
  await expect(failing.saveContacts([])).rejects.toThrow('not loaded');
  expect(await openTab().loadConversations()).toEqual({ [BEA]: [message(T)] });

  await first.clearAll();
  await expect(first.saveConversations({ [BEA]: [message(T)] })).rejects.toThrow('not loaded');
  expect((await kv.getMany({ prefix: HISTORY_KEY })).size).toBe(0);
});

test("two tabs keep each other's new messages, deletions and statuses", async () => {
  const [a, b] = [openTab(), openTab()];
  let [inA, inB] = [await a.loadConversations(), await b.loadConversations()];
  inA = await a.saveConversations(
    appendMessages(inA, BEA, [
      message(T, 'old'),
      message(T + 1, 'gone'),
      message(T + 2, 'mine', { isSelf: true, status: 'sending' }),
    ]),
  );
  inB = await b.saveConversations(inB, [BEA]);
  expect(inB).toEqual(inA);

  // Each tab changes the conversation before it knows of the other tab's change.
  inA = { [BEA]: inA[BEA]!.filter(({ text }) => text !== 'gone') };
  inA = setOutgoingStatus(appendMessages(inA, BEA, message(T + 5, 'from a')), BEA, T + 2, 'delivered');
  inB = setOutgoingStatus(appendMessages(inB, BEA, message(T + 4, 'from b')), BEA, T + 2, 'sent');
  [inA, inB] = await Promise.all([a.saveConversations(inA), b.saveConversations(inB)]);
  inA = await a.saveConversations(inA, [BEA]);

  expect(texts(inA)).toEqual(['old', 'mine', 'from b', 'from a']);
  expect(inA[BEA]?.[1]?.status).toBe('delivered');
  expect(inB).toEqual(inA);
  expect(await openTab().loadConversations()).toEqual(inA);
  // Saving unchanged conversations neither reads nor writes anything, and returns the same object.
  expect(await a.saveConversations(inA)).toBe(inA);
});

test('two messages that got the same id in two tabs are both kept', async () => {
  const [a, b] = [openTab(), openTab()];
  await Promise.all([a.loadConversations(), b.loadConversations()]);
  await a.saveConversations({ [BEA]: [message(T, 'first', { isSelf: true }), message(T + 1)] });
  const joined = await b.saveConversations({ [BEA]: [message(T, 'second', { isSelf: true })] });
  expect(joined[BEA]?.map(({ id, claimedId, text }) => [id, claimedId, text])).toEqual([
    [T, undefined, 'first'],
    [T + 2, T, 'second'],
    [T + 1, undefined, `text ${T + 1}`],
  ]);
  // A message that both tabs have is stored only once, although it was unsent in one of them.
  await a.saveConversations({ [CAL]: applyRecall([message(T, 'same')], T, BEA) }, [BEA]);
  expect((await b.saveConversations({ ...joined, [CAL]: [message(T, 'same')] }))[CAL]).toHaveLength(1);
});

test('a message that was deleted right before the page closed stays deleted', async () => {
  const [closed, next] = [openTab(), openTab()];
  await closed.loadConversations();
  await closed.saveConversations({ [BEA]: [message(T), message(T + 1)] });
  closed.deleteForGood(BEA.toUpperCase(), [T + 1]);
  const left = await next.loadConversations();
  expect(left).toEqual({ [BEA]: [message(T)] });
  // The gateway delivers the deleted message again.
  expect(await next.saveConversations({ [BEA]: [message(T), message(T + 1)] })).toEqual(left);
  expect(await kv.get(`${HISTORY_KEY}:${BEA}`)).toHaveLength(1);
});

test('a chat that is deleted in one tab is also deleted in the other, unless a new message arrived there', async () => {
  const [a, b] = [openTab(), openTab()];
  await a.loadConversations();
  await a.saveConversations({ [BEA]: [message(T)], [CAL]: [message(T)] });
  const inB = await b.loadConversations();
  await a.saveConversations({});
  const joined = await b.saveConversations(appendMessages(inB, CAL, message(T + 1)), [BEA]);
  expect(joined).toEqual({ [CAL]: [message(T + 1)] });
  expect(await openTab().loadConversations()).toEqual(joined);
});

test('a tab does not delete messages that it has read from the disk but not shown yet', async () => {
  const [a, b] = [openTab(), openTab()];
  const inA = await a.loadConversations();
  await b.loadConversations();
  await b.saveConversations({ [BEA]: [message(T)] });
  expect(await a.loadConversations()).toEqual({ [BEA]: [message(T)] });
  const joined = await a.saveConversations(appendMessages(inA, BEA, message(T + 1)));
  expect(joined[BEA]).toHaveLength(2);

  // Make this tab forget the conversations that it has loaded, as when the app starts again in the same page.
  a.forget();
  await expect(a.saveConversations({})).rejects.toThrow('not loaded');
  expect(await a.saveConversations(await a.loadConversations())).toEqual(joined);
});

test('changes of contacts from two tabs are joined, and an event is sent only if something has changed', async () => {
  const [a, b] = [openTab(), openTab()];
  let events = 0;
  const stop = onWindowEvent('halvex:contacts:saved', () => events++);
  await Promise.all([a.loadContacts(), b.loadContacts()]);
  await a.saveContacts([]);
  expect(events).toBe(1);
  const bea = person(BEA, 'Bea', { subscriberCount: 1, remark: ' ', memberDids: undefined });
  await a.saveContacts([bea, person(CAL, 'Cal')]);
  expect(await kv.get('halvex_contacts_v1')).toStrictEqual([
    { did: BEA, name: 'Bea', updatedAt: time },
    { did: CAL, name: 'Cal', updatedAt: time },
  ]);
  await b.saveContacts([]);
  const contacts = await b.loadContacts();
  events = 0;

  await a.saveContacts([{ ...bea, muted: true, subscriberCount: 2 }]);
  await a.saveContacts([{ ...bea, muted: true, subscriberCount: 3 }]);
  expect(events).toBe(1);
  const joined = await b.saveContacts(contacts.map((contact) => ({ ...contact, pinned: true })));
  expect(joined).toEqual([expect.objectContaining({ did: BEA, muted: true, pinned: true })]);
  stop();
});

test('an older copy of the account adds missing contacts, but does not bring back deleted ones', async () => {
  const tab = openTab();
  await tab.loadContacts();
  const stranger = person(DEE, 'User dddd', { unconfirmed: true });
  await tab.saveContacts([person(BEA, 'Bea'), person(CAL, 'Cal')]);
  await tab.saveContacts([stranger]);
  const copy = [
    person(BEA, 'Bea', { updatedAt: time }),
    person(CAL, 'Cal', { updatedAt: time + 10 }),
    person(DEE, 'Dee'),
  ];
  await tab.restoreKnown({ contacts: copy, verified: { [BEA]: { digits: '1', verifiedAt: 1 } } });
  // The older copy of the account has a change of Cal's contact that was made after this device deleted it, so Cal comes back. Its only
  // change of Bea's contact was made before that, so Bea stays deleted.
  expect((await tab.loadContacts()).map(({ name }) => name).sort()).toEqual(['Cal', 'Dee']);
  expect(await tab.loadVerified()).toEqual({});
  const { contacts = [] } = (await tab.loadKnown()) ?? {};
  expect(contacts.filter((contact) => contact.isDeleted).map(({ did }) => did)).toEqual([BEA]);
});

test('contacts, drafts and safety numbers that are stored under several spellings of one DID are merged', async () => {
  const alias = BEA.toUpperCase();
  await kv.put('halvex_contacts_v1', [
    person(alias, 'Bea', { pinned: true, archived: true, memberDids: [CAL], pinnedAt: 5, tags: ['a'] }),
    null,
    person(CAL, 'Cal'),
    person(BEA, ' ', { remark: '', memberDids: [], pinnedAt: 3, tags: ['b', 'a'] }),
  ]);
  await kv.put('halvex_verified_v1', {
    [alias]: { digits: '1', verifiedAt: 5 },
    [BEA]: { digits: '2', verifiedAt: 5 },
    [CAL]: 'x',
  });
  await kv.put('halvex_drafts_v1', { [alias]: ' hi ', [BEA]: ' ', [CAL]: 7 });
  const tab = openTab();
  const [bea, cal] = await tab.loadContacts();
  expect(bea).toMatchObject({ did: BEA, name: 'Bea', pinned: true, memberDids: [CAL], pinnedAt: 5, tags: ['a', 'b'] });
  expect([bea?.archived, cal?.name]).toEqual([undefined, 'Cal']);
  expect(await tab.loadVerified()).toEqual({ [BEA]: { digits: '2', verifiedAt: 5 } });
  expect(draftFor(await tab.loadDrafts(), alias)).toBe(' hi ');
  await tab.clearVerified(alias);
  expect(await tab.loadVerified()).toEqual({});
});

test('the encryption session with a person is reset automatically at most ten times in ten minutes', async () => {
  const tab = openTab();
  time = T;
  for (let i = 0; i < 10; i++) {
    expect(await tab.canAutoReset(BEA)).toBe(true);
    await tab.recordAutoReset(BEA.toUpperCase());
  }
  time = T + 600_000;
  expect(await tab.canAutoReset(BEA)).toBe(false);
  time++;
  expect(await tab.canAutoReset(BEA)).toBe(true);
  await tab.recordAutoReset(BEA);
  expect(await kv.get('halvex_auto_reset_v1')).toEqual({ [BEA]: { count: 1, windowStart: time } });
  await tab.clearAutoReset(BEA);
  expect(await kv.get('halvex_auto_reset_v1')).toEqual({});
});
