/*
 * Checks what the user sees and what is kept while the stored chats are still being loaded.
 * `fillDisk` writes conversations to a key-value store in memory, and `start` loads them through a
 * wrapper that holds back each part until the test releases it. Between the parts, a test can let
 * messages arrive, open a chat, cancel, or change the disk as another tab would. Only
 * `loadStoredState` and the modules around the store are real; services such as receipts just note
 * that they were called.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { Kv, KvRecords } from '../../device/kv';
import { createMemoryKv } from '../../device/testing/memoryKv';
import { stubPage } from '../../device/testing/stubPage';
import type { Conversations } from '../../foundation/records';
import { appendMessages, markRead } from '../../messaging/conversations';
import { seenRows } from '../../messaging/receiving/storedReceipts';
import { createUnread } from '../../messaging/receiving/unread';
import { createContactStore } from '../../messaging/stored/contactStore';
import { createHistoryStore, HISTORY_KEY } from '../../messaging/stored/historyStore';
import { BEA, CAL, ME, message, messagingStore, person, T } from '../../messaging/testing/fixtures';
import { encodeRichMessage } from '../../protocol/messageEnvelope';
import { createThreads } from '../actions/threads';
import { chatRows } from '../home/chatRows';
import { shellStore } from '../testing/shellStore';
import { loadStoredState } from './loadStoredState';

beforeEach(() => {
  stubPage();
  onTestFinished(() => void vi.unstubAllGlobals());
});

/**
 * Each call gives a store of its own over the same disk, which is how the tests play another tab
 * or a later start of the app.
 */
const openHistory = (kv: Kv) => createHistoryStore({ kv, contactStore: createContactStore({ kv }), now: () => T });

/**
 * Together with BEA and CAL these make 42 conversations, enough for them to arrive in more than
 * one part. The hexadecimal number is padded to 32 digits, so 10 becomes 31 zeros and an "a".
 */
const others = Array.from({ length: 40 }, (_, i) => `did:quor:${i.toString(16).padStart(32, '0')}`);
const unread = (id: number, text: string) => message(id, text, { isUnread: true });
/**
 * The ids also set the order of the chat list: CAL ends with T + 5, BEA with T + 2 and the others
 * with T. So the list begins with CAL, with two unread messages, and then BEA.
 */
const STORED_CONVERSATIONS: Conversations = {
  ...Object.fromEntries(others.map((did) => [did, [message(T, 'long ago', { senderDid: did })]])),
  [BEA]: [message(T, 'a'), message(T + 1, 'b'), message(T + 2, 'c')],
  [CAL]: [message(T, 'x'), unread(T + 4, 'y'), unread(T + 5, 'z')],
};

async function fillDisk(threads = STORED_CONVERSATIONS): Promise<Kv> {
  const kv = createMemoryKv();
  const history = openHistory(kv);
  // A history store refuses to save conversations before it has loaded them, so even an empty disk
  // is loaded first.
  await history.loadConversations();
  await history.loadContacts();
  await history.saveConversations(threads);
  await history.saveContacts(Object.keys(threads).map((did) => person(did, did.slice(-4))));
  return kv;
}

/**
 * Stands for an outbox without waiting messages, and serves for both text and media.
 */
const nothingWaits = { getAll: async (): Promise<object[]> => [] };

/** Starts to load the stored state. Stored conversations arrive only when the test calls `readOn` or `readAll`. */
function start(disk: Kv, store = shellStore({ myIdentity: null }), messageOutbox = nothingWaits) {
  // Each entry releases one held read, the oldest first.
  const held: (() => void)[] = [];
  const kv: Kv = {
    ...disk,
    async getMany(selection) {
      // Reads before it waits, so a held part keeps the content the disk had when it was
      // requested, even if another tab changes the disk meanwhile.
      const records: KvRecords = await disk.getMany(selection);
      // Only reads with keys under the history prefix wait. Others pass at once, so the chat list
      // can appear before any conversation has arrived.
      if ([...records.keys()].some((key) => key.startsWith(`${HISTORY_KEY}:`)))
        await new Promise<void>((next) => held.push(next));
      return records;
    },
  };
  const historyStore = openHistory(kv);
  const told: string[] = [];
  const tell = (what: string) => () => void told.push(what);
  const services = {
    historyStore,
    messageOutbox,
    mediaOutbox: nothingWaits,
    stateSaver: { onSaved: () => {} },
    peerSignals: { maybeExchangeProfile: tell('profile') },
    receipts: { readAll: tell('read') },
    otherTabs: { postRead: () => {} },
    incoming: { arrived: () => {}, seen: () => {} },
    conversationActions: { clearUnread: (did: string) => store.set('conversations', (all) => markRead(all, did)) },
  };
  const unread = createUnread({ store, services, isVisible: () => true } as never);
  const threads = createThreads({ store, services: { ...services, unread } } as never);
  onTestFinished(unread.start());
  const identity = { did: ME, nickname: 'Me', createdAt: 0 };
  const session = new AbortController();
  const run = { identity, signal: session.signal, lives: { load: async () => {} } };
  // The callback sets `myIdentity` in the store, which is the sign that `isListed` waits for. That
  // is why the store starts with null there.
  const whole = loadStoredState({ store, services: { ...services, unread, threads } } as never, run as never, () =>
    store.set('myIdentity', identity),
  );
  // Takes the first two rows as the home screen would show them, each as its preview and its
  // number of unread messages.
  const list = () =>
    chatRows(store.get(), { showArchived: false, today: T, locale: 'en' })
      .slice(0, 2)
      .map(({ preview, unread }) => [preview, unread]);
  return {
    store,
    historyStore,
    threads,
    told,
    list,
    whole,
    end: () => session.abort(),
    isListed: () => vi.waitFor(() => expect(store.get().myIdentity).not.toBeNull(), 60_000),
    /** Lets the next `pieces` parts of the stored conversations arrive. */
    readOn: async (pieces = 1) => {
      // Waits until a read is really held before releasing it, because the next part may be
      // requested only after the previous one was handled.
      for (let i = 0; i < pieces; i++) {
        await vi.waitFor(() => expect(held).not.toEqual([]), 60_000);
        held.shift()?.();
      }
    },
    async readAll() {
      // Keeps releasing, since new reads can be held after earlier ones were let go. Without this,
      // `whole` would never resolve.
      const timer = setInterval(() => held.shift()?.());
      await whole;
      clearInterval(timer);
    },
  };
}

const texts = (conversations: Conversations, did = BEA) => conversations[did]?.map(({ text }) => text);

test('the chat list appears before the conversations are loaded, and messages that arrive meanwhile are kept', async () => {
  const disk = await fillDisk();
  const { store, historyStore, list, isListed, readAll } = start(disk);
  await isListed();
  const before = [
    ['z', 2],
    ['c', 0],
  ];
  expect(list()).toEqual(before);
  expect(store.get().storedStateLoaded).toBe(false);
  // Saving now would store chats that are only partly loaded, so the history store must reject it.
  await expect(historyStore.saveConversations(store.get().conversations)).rejects.toThrow('not loaded');

  // Arrives while BEA's stored messages are still held back. Loading must put "a", "b" and "c"
  // before it instead of replacing it.
  store.set('conversations', (all) => appendMessages(all, BEA, message(T + 9, 'd')));
  await readAll();
  expect(texts(store.get().conversations)).toEqual(['a', 'b', 'c', 'd']);
  expect(list()).toEqual([
    ['d', 0],
    ['z', 2],
  ]);
  // The message that came in between must not cost any of the 42 conversations.
  expect(Object.keys(store.get().conversations)).toHaveLength(Object.keys(STORED_CONVERSATIONS).length);
  await historyStore.saveConversations(store.get().conversations);
  // A new store over the same disk proves that the merged state was written, not just kept in
  // memory.
  expect(await openHistory(disk).loadConversations()).toEqual(store.get().conversations);
});

test('messages that were read just before the page closed do not appear as unread when the app is opened again', async () => {
  const disk = await fillDisk();
  // The disk still marks both messages as unread. Only this separate record says that the user has
  // seen them.
  seenRows.add(CAL, [T + 4, T + 5]);
  const { list, isListed, readAll } = start(disk);
  await isListed();
  expect(list()[0]).toEqual(['z', 0]);
  // The count must stay 0 once the full messages with their old unread marks have been loaded.
  await readAll();
  expect(list()[0]).toEqual(['z', 0]);
});

test('messages that the user read in one tab do not become unread again when the leading tab, which stored them as unread, is closed', async () => {
  const disk = await fillDisk();
  const thread = { inThread: true, activeContactDid: CAL, isCryptoLeader: false };
  // This tab is not the leading one and knows only "z", so it can mark only that message as seen.
  const store = messagingStore({ ...thread, conversations: { [CAL]: [message(T + 5, 'z')] } });
  const services = {
    incoming: { seen() {} },
    offlineCatchUp: { countMessage() {} },
    otherTabs: { postRead() {} },
    receipts: { readAll() {} },
    stateSaver: { onSaved() {} },
  };
  const other = createUnread({ store, services, isVisible: () => true } as never);
  other.bumpUnread(CAL, { id: T + 5 });
  other.maybeSendReceiptForThread(CAL);
  const { list, readAll } = start(disk);
  await readAll();
  // The other tab has shown only the last message, "z". The one before it, "y", is still unread, although its id is lower.
  expect(list()[0]).toEqual(['z', 1]);
});

test('a waiting message that is deleted in another tab while this tab loads does not appear again', async () => {
  const textOf = (id: number) => encodeRichMessage({ body: 'good night', id });
  // Has the same body as the waiting message below, but another id, so the two can be told apart
  // only by their ids.
  const sent = message(T + 9, textOf(T + 9), { isSelf: true, status: 'sent' });
  const disk = await fillDisk({ [BEA]: [message(T, 'a'), sent] });
  // When this tab first reads the outbox, this message still waits there. Before it reads the outbox again, the user deletes the message in
  // another tab.
  const getAll = vi.fn(nothingWaits.getAll);
  // Answers only the first read in this way. Later reads fall back to the empty outbox, as if the
  // message had been deleted meanwhile.
  getAll.mockResolvedValueOnce([{ id: T + 1, conversationId: BEA, text: textOf(T + 1) }]);
  const { store, readAll } = start(disk, undefined, { getAll });
  await readAll();
  // `toMatchObject` also compares the length of the list, so a returning T + 1 would make this
  // fail.
  expect(store.get().conversations[BEA]).toMatchObject([{ id: T }, { id: T + 9, status: 'sent' }]);
});

test('a chat that the user taps while messages are loading is loaded first, but its read receipts wait until all chats are loaded', async () => {
  const { store, threads, told, isListed, readOn, readAll } = start(await fillDisk());
  await isListed();
  // Stands for the user's tap: the chat cannot open yet, so the wish is kept in the store until
  // its messages are there.
  store.set('wantedThread', CAL);
  // The stored conversations arrive in parts. The first part was already being loaded when the user tapped the chat. The second part
  // contains that chat.
  await readOn(2);
  await vi.waitFor(() => expect(store.get()).toMatchObject({ inThread: true, activeContactDid: CAL }), 60_000);
  // The divider stands at the first unread message, "y" with T + 4, although most of the loading
  // is still to come.
  expect(store.get()).toMatchObject({ storedStateLoaded: false, unreadDividerId: T + 4 });
  expect(texts(store.get().conversations, CAL)).toEqual(['x', 'y', 'z']);
  // Text typed during loading must survive the rest of it, which is checked at the end.
  store.set('composer', (now) => ({ ...now, text: 'I am' }));
  expect(told).toEqual([]);

  await readAll();
  threads.openWanted();
  // Each was held back while loading and must now have happened exactly once, although the chat
  // was already open.
  expect(told).toEqual(['profile', 'read']);
  expect(store.get()).toMatchObject({ composer: { did: CAL, text: 'I am' }, unreadByDid: {}, wantedThread: null });
  expect(store.get().conversations).toMatchObject({
    [BEA]: STORED_CONVERSATIONS[BEA],
    [CAL]: [{ text: 'x' }, { text: 'y' }, { text: 'z' }],
  });
});

test('if loading the stored messages is cancelled, the next attempt keeps new messages, but does not bring back deleted ones', async () => {
  const disk = await fillDisk();
  const first = start(disk);
  await first.isListed();
  first.store.set('conversations', (all) => appendMessages(all, BEA, message(T + 9, 'just came')));
  // Cancels while stored conversations are still held back, so the store keeps a partly loaded
  // state along with the new message.
  first.end();
  first.store.set('myIdentity', null);
  // This tab has stopped loading. Another tab now deletes some messages, and stores that one was unsent.
  const other = openHistory(disk);
  // Skips "a", so `unsent` is "b" and `last` is "c". Saving them below deletes "a", keeps "b",
  // marks "c" as recalled and empties CAL's chat.
  const [, unsent, last] = (await other.loadConversations())[BEA]!;
  await other.saveConversations({
    ...STORED_CONVERSATIONS,
    [BEA]: [unsent!, { ...last!, text: '', recalled: true }],
    [CAL]: [],
  });

  // Reuses the store of the cancelled attempt, so what that attempt left in memory meets the newer
  // content of the disk.
  const next = start(disk, first.store);
  await next.readAll();
  // The disk decides about stored messages, so "a" stays deleted and "c" stays recalled. "just
  // came" was never on the disk and must be kept from memory.
  expect(next.store.get().conversations[BEA]).toMatchObject([{ text: 'b' }, { recalled: true }, { text: 'just came' }]);
  // Accepts a missing conversation as well as an empty one, since both show that no deleted
  // message came back.
  expect(next.store.get().conversations[CAL] ?? []).toEqual([]);
});
