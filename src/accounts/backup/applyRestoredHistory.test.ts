import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createMemoryKv } from '../../device/testing/memoryKv';
import { stubPage } from '../../device/testing/stubPage';
import type { ChatMessage, Contact } from '../../foundation/records';
import { appendMessages, messagesOf } from '../../messaging/conversations';
import { buildBackupPayload, readBackupPayload } from '../../messaging/stored/backupStore';
import { createContactStore } from '../../messaging/stored/contactStore';
import { createHistoryStore } from '../../messaging/stored/historyStore';
import { createStateSaver } from '../../messaging/stored/stateSaver';
import { BEA, CAL, GROUP, ME, message, messagingStore, person, T } from '../../messaging/testing/fixtures';
import { encodeRichMessage } from '../../protocol/messageEnvelope';
import { applyRestoredHistory, type RestoreApp } from './applyRestoredHistory';

const DAN = `did:quor:${'d'.repeat(32)}`;

beforeEach(() => {
  stubPage();
  vi.stubGlobal('document', new EventTarget());
});
afterEach(() => vi.unstubAllGlobals());

/** A device with its stores; `isRunning` once an account is open there. */
async function device(contacts: Contact[] = [], rows: ChatMessage[] = [], isRunning = true) {
  const kv = createMemoryKv();
  const contactStore = createContactStore({ kv });
  const historyStore = createHistoryStore({ kv, contactStore, now: Date.now });
  const store = messagingStore();
  const begun: string[] = [];
  const renewed: string[] = [];
  const services = {
    contactStore,
    historyStore,
    stateSaver: createStateSaver({ store, historyStore }),
    groupLogs: { begin: (did: string) => void begun.push(did) },
    sessionRecovery: {
      resetAllPeerSessions: async (people: Contact[]) => {
        renewed.push(...people.map(({ did }) => did));
        return false;
      },
    },
  };
  const app = { store, services } as unknown as RestoreApp;
  if (isRunning) {
    await Promise.all([historyStore.loadContacts(), historyStore.loadConversations(), historyStore.loadDrafts()]);
    store.set('storedStateLoaded', true);
    store.set('contacts', contacts);
    store.set('conversations', (all) => appendMessages(all, BEA, rows));
    await services.stateSaver.save();
  }
  const texts = (did: string) => messagesOf(store.get().conversations, did).map(({ text }) => text);
  return { ...app, stores: historyStore, begun, renewed, texts };
}

const read = (payload: object) => readBackupPayload(JSON.parse(JSON.stringify(payload)))!;

test('what this device lacks is added, and what is here, or was deleted here, stays as it is', async () => {
  const old = [message(T, 'one'), message(T + 1, 'two'), message(T + 2, 'three'), message(T + 3, 'four')];
  const friends = [person(BEA, 'Bea', { remark: 'B' }), person(CAL, 'Cal'), person(GROUP, 'Trip', { isGroup: true })];
  const before = await device(friends, old);
  before.store.set('conversations', (all) => appendMessages(all, CAL, message(T, 'hi', { senderDid: CAL })));
  const payload = read(await buildBackupPayload(before, ME, 'Me'));

  const now = await device(
    [person(BEA, 'Bea Miller'), person(CAL, 'Cal'), person(DAN, 'Dan')],
    [message(T, 'one, but better', { isEdited: true }), old[1]!, message(T + 9, 'newest')],
  );
  await now.services.stateSaver.deleteMessages(BEA, [T + 1]);
  now.store.set('contacts', (all) => all.filter(({ did }) => did !== CAL));
  expect(await applyRestoredHistory(now, payload)).toEqual({ messages: 2, contacts: 1 });
  expect(now.texts(BEA)).toEqual(['one, but better', 'three', 'four', 'newest']);
  expect(now.texts(CAL)).toEqual([]);
  expect(now.store.get().contacts.map(({ name }) => name)).toEqual(['Bea Miller', 'Dan', 'Trip']);
  expect([now.begun, now.renewed]).toEqual([[GROUP], [BEA, GROUP]]);
  expect(await applyRestoredHistory(now, payload)).toEqual({ messages: 0, contacts: 0 });
});

test('a long chat that was cleared does not come back from a backup', async () => {
  const rows = Array.from({ length: 120 }, (_, i) => message(T + i));
  const phone = await device([person(BEA, 'Bea')], rows);
  const payload = read(await buildBackupPayload(phone, ME, 'Me'));
  await phone.services.stateSaver.deleteMessages(
    BEA,
    rows.map(({ id }) => id),
  );
  await applyRestoredHistory(phone, payload);
  expect(phone.texts(BEA)).toEqual([]);
});

test('strangers stay strangers, friends of the backup are friends, and what is over or was on its way says so', async () => {
  const rows = [
    message(T, encodeRichMessage({ body: 'gone', id: T, expireAt: T + 60_000 })),
    message(T + 1, 'cut off', { isSelf: true, status: 'sending' }),
  ];
  const before = await device([person(BEA, 'Bea'), person(CAL, 'Cal', { unconfirmed: true })], rows);
  const payload = read(await buildBackupPayload(before, ME, 'Me'));
  const phone = await device([person(BEA, 'somebody', { unconfirmed: true })]);
  await applyRestoredHistory(phone, payload);
  const [bea, cal] = [BEA, CAL].map((did) => phone.store.get().contacts.find((one) => one.did === did));
  expect([bea?.name, Boolean(bea?.unconfirmed), cal?.unconfirmed]).toEqual(['Bea', false, true]);
  expect(messagesOf(phone.store.get().conversations, BEA)).toMatchObject([{ text: 'cut off', status: 'failed' }]);
});

test('before the first session of an account, everything goes into the stores', async () => {
  const before = await device([person(BEA, 'Bea')], [message(T, 'one')]);
  const payload = read(await buildBackupPayload(before, ME, 'Me'));
  const phone = await device([], [], false);
  expect(await applyRestoredHistory(phone, payload)).toEqual({ messages: 1, contacts: 1 });
  expect(await phone.stores.loadContacts()).toMatchObject([{ did: BEA, name: 'Bea' }]);
  expect(await phone.stores.loadConversations()).toMatchObject({ [BEA]: [{ id: T, text: 'one' }] });
});
