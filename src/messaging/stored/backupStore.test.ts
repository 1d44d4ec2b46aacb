import { afterEach, expect, test, vi } from 'vitest';
import { createMemoryKv } from '../../device/testing/memoryKv';
import { stubPage } from '../../device/testing/stubPage';
import type { ChatMessage, Contact } from '../../foundation/records';
import { BEA, CAL, GROUP_DID, message, messagingStore, person, T } from '../testing/fixtures';
import { toBackupContact } from './backupContact';
import { loadHistory, readBackupPayload } from './backupStore';
import { createContactStore } from './contactStore';
import { createHistoryStore } from './historyStore';
import { createStateSaver } from './stateSaver';

afterEach(() => vi.unstubAllGlobals());

const photo = { type: 'media_v1', cid: 'c', mime: 'image/webp', size: 1, name: 'a', key: 'k', iv: 'i' } as const;

test('contacts can be read from a backup, whether their fields have the names of the backup format or those of the app', () => {
  const bea: Contact = {
    ...person(BEA, 'Bea'),
    avatarEmoji: '🦊',
    avatarRef: photo,
    pinned: false,
    pinnedAt: 5,
    remark: '',
  };
  const trip: Contact = {
    ...person(GROUP_DID, 'Trip'),
    isGroup: true,
    memberDids: [BEA],
    expireAfterSec: 30,
    tags: ['x'],
  };
  const written = [bea, trip].map(toBackupContact);
  expect(written).toEqual([
    { did: BEA, name: 'Bea', avatar_emoji: '🦊', avatar_ref: photo, pinned_at: 5 },
    { did: GROUP_DID, name: 'Trip', is_group: true, member_dids: [BEA], expire_after_sec: 30 },
  ]);
  const contacts = readBackupPayload({ contacts: written })?.contacts;
  expect(contacts).toEqual(readBackupPayload({ contacts: [bea, trip] })?.contacts);
  expect(contacts).toMatchObject([{ avatarRef: photo }, { avatarEmoji: '🛡️', memberDids: [BEA] }]);
});

test('invalid contacts, groups and messages in a backup are left out, and the rest is read', () => {
  const good = message(T, 'good', { reactions: [{ emoji: '👍', dids: [BEA] }] });
  const rows = [
    null,
    7,
    { ...good, text: 7 },
    { ...good, id: 'x' },
    { ...good, id: -1 },
    { ...good, id: Number.MAX_SAFE_INTEGER },
    { ...good, id: T + 1, senderDid: undefined },
    { ...good, id: T + 2, reactions: 'many', editHistory: [7], status: 'lost', causalEntry: {}, expireAt: 'soon' },
    { ...good, id: T + 3, text: '{"type":"pending_media_v1","id":1,"name":"a.jpg"}' },
    good,
  ];
  const history = readBackupPayload({
    did: 7,
    contacts: [
      null,
      { did: 7 },
      { did: 'did:quor:agent:ruby' },
      { did: CAL, name: 7, avatar_ref: 'photo', member_dids: 'all' },
    ],
    conversations: { [BEA]: rows, [CAL]: 'none', 'did:quor:agent:ruby': [good], constructor: [good] },
    groups: [7, { id: BEA }, { id: GROUP_DID, members: [BEA, 7] }],
  });
  expect(history).toMatchObject({
    did: '',
    contacts: [{ did: CAL, name: '' }],
    groups: [{ id: GROUP_DID, members: [BEA] }],
  });
  expect(history?.contacts).toHaveLength(1);
  expect(Object.keys(history!.conversations)).toEqual([BEA]);
  expect(history!.conversations[BEA]!.map(({ id, reactions }) => [id, reactions?.length])).toEqual([
    [T, 1],
    [T + 2, undefined],
  ]);
  for (const nothing of [null, 7, 'text', []]) expect(readBackupPayload(nothing)).toBe(null);
});

test('a backup does not contain the text of a message that was unsent in another tab a moment ago', async () => {
  stubPage();
  vi.stubGlobal('document', new EventTarget());
  vi.stubGlobal('window', new EventTarget());
  const kv = createMemoryKv();
  async function openTab(rows: ChatMessage[]) {
    const historyStore = createHistoryStore({ kv, contactStore: createContactStore({ kv }), now: () => T });
    await Promise.all([historyStore.loadContacts(), historyStore.loadConversations(), historyStore.loadDrafts()]);
    const store = messagingStore({ storedStateLoaded: true, conversations: { [BEA]: rows } });
    const stateSaver = createStateSaver({ store, historyStore });
    return { store, stop: stateSaver.start(), services: { stateSaver, features: { backups: {} } as never } };
  }
  const said = message(T, 'never sent', { isSelf: true });
  const here = await openTab([said]);
  await here.services.stateSaver.save();
  const other = await openTab([said]);
  other.store.set('conversations', { [BEA]: [{ ...said, text: '', recalled: true }] });
  await other.services.stateSaver.save();
  await new Promise((told) => setTimeout(told, 20));
  const { conversations } = await loadHistory(here);
  expect(conversations[BEA]).toMatchObject([{ text: '', recalled: true }]);
  for (const { stop } of [here, other]) stop();
});
