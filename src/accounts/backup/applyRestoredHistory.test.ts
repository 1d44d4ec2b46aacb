import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubPage } from '../../device/testing/stubPage';
import { sharedClock } from '../../foundation/clock';
import { translate } from '../../foundation/translate';
import { appendMessages, messagesOf, updateMessages } from '../../messaging/conversations';
import { applyRecall } from '../../messaging/messageReducers';
import { buildBackupPayload, readBackupPayload } from '../../messaging/stored/backupStore';
import { BEA, CAL, GROUP_DID, ME, message, person, T } from '../../messaging/testing/fixtures';
import { encodeRichMessage } from '../../protocol/messageEnvelope';
import { applyRestoredHistory } from './applyRestoredHistory';
import { readHistory } from './readHistory';
import { backupDevice } from './testing/backupDevice';

const DAN = `did:quor:${'d'.repeat(32)}`;

beforeEach(() => {
  stubPage();
  vi.stubGlobal('document', new EventTarget());
});
afterEach(() => vi.unstubAllGlobals());

const read = (payload: object) => readBackupPayload(JSON.parse(JSON.stringify(payload)))!;

test('restoring a backup adds missing messages and contacts, but neither changes existing ones nor brings back deleted ones', async () => {
  const old = [message(T, 'one'), message(T + 1, 'two'), message(T + 2, 'three'), message(T + 3, 'four')];
  const friends = [
    person(BEA, 'Bea', { remark: 'B' }),
    person(CAL, 'Cal'),
    person(GROUP_DID, 'Trip', { isGroup: true }),
  ];
  const before = await backupDevice(friends, old);
  before.store.set('conversations', (all) => appendMessages(all, CAL, message(T, 'hi', { senderDid: CAL })));
  const payload = read(await buildBackupPayload(before, ME, 'Me'));

  const now = await backupDevice(
    [person(BEA, 'Bea Miller'), person(CAL, 'Cal'), person(DAN, 'Dan')],
    [message(T, 'one, but better', { isEdited: true }), old[1]!, message(T + 9, 'newest')],
  );
  await now.services.stateSaver.deleteMessages(BEA, [T + 1]);
  now.store.set('contacts', (all) => all.filter(({ did }) => did !== CAL));
  expect(await applyRestoredHistory(now, payload)).toEqual({ messages: 2, contacts: 1 });
  expect(now.texts(BEA)).toEqual(['one, but better', 'three', 'four', 'newest']);
  expect(now.texts(CAL)).toEqual([]);
  expect(now.store.get().contacts.map(({ name }) => name)).toEqual(['Bea Miller', 'Dan', 'Trip']);
  expect([now.begun, now.renewed]).toEqual([[GROUP_DID], [BEA, GROUP_DID]]);
  expect(await applyRestoredHistory(now, payload)).toEqual({ messages: 0, contacts: 0 });
});

const numbered = (from: number, count: number) => Array.from({ length: count }, (_, i) => message(from + i));
const clear = ({ store, services }: Awaited<ReturnType<typeof backupDevice>>, most = Infinity) =>
  services.stateSaver.deleteMessages(
    BEA,
    messagesOf(store.get().conversations, BEA)
      .slice(0, most)
      .map(({ id }) => id),
  );

test('if a backup spells the DID of a conversation in two ways, the messages under both are restored', async () => {
  const conversations = { [BEA]: [message(T)], [BEA.toUpperCase()]: [message(T + 1)] };
  const history = await readHistory({ conversations });
  expect(history?.conversations[BEA]?.map(({ id }) => id)).toEqual([T, T + 1]);
});

test('messages of a cleared chat are restored from a backup only if the user agrees', async () => {
  const phone = await backupDevice([person(BEA, 'Bea')], numbered(T, 300));
  const payload = read(await buildBackupPayload(phone, ME, 'Me'));
  await clear(phone);
  expect(await applyRestoredHistory(phone, payload)).toEqual({ messages: 0, contacts: 0 });
  expect([phone.texts(BEA), phone.user.asked]).toEqual([[], [300]]);

  phone.user.agrees = true;
  expect(await applyRestoredHistory(phone, payload)).toEqual({ messages: 300, contacts: 0 });
  phone.stores.forget();
  expect((await phone.stores.loadConversations())[BEA]).toHaveLength(300);
  expect(await applyRestoredHistory(phone, payload)).toEqual({ messages: 0, contacts: 0 });
  expect(phone.user.asked).toHaveLength(2);
});

test('a message that its sender has unsent is never restored from a backup, not even as a quote', async () => {
  const reply = { id: T, senderDid: BEA, senderName: 'Bea', text: 'the PIN is 4711' };
  const answer = message(T + 1, encodeRichMessage({ body: 'ok', id: T + 1, reply }), { isSelf: true });
  const phone = await backupDevice([person(BEA, 'Bea')], [message(T, reply.text), answer]);
  const payload = read(await buildBackupPayload(phone, ME, 'Me'));
  phone.user.agrees = true;
  phone.store.set('conversations', (all) => updateMessages(all, BEA, (messages) => applyRecall(messages, T, BEA)));
  await phone.services.stateSaver.save();
  expect(await applyRestoredHistory(phone, payload)).toEqual({ messages: 0, contacts: 0 });
  expect(phone.texts(BEA)).toHaveLength(2);

  await clear(phone);
  expect(await applyRestoredHistory(phone, payload)).toEqual({ messages: 1, contacts: 0 });
  await phone.services.stateSaver.save();
  expect(phone.texts(BEA)).toEqual([expect.not.stringContaining('4711')]);
});

test('old messages that were never on this device are restored without a question, even if newer ones were deleted', async () => {
  const old = await backupDevice([person(BEA, 'Bea')], numbered(T, 300));
  const payload = read(await buildBackupPayload(old, ME, 'Me'));
  const phone = await backupDevice([person(BEA, 'Bea')], numbered(T + 1_000, 60));
  await clear(phone, 55);
  await clear(phone);
  expect(await applyRestoredHistory(phone, payload)).toEqual({ messages: 300, contacts: 0 });
  expect(phone.user.asked).toEqual([]);
});

test('if the user deleted every second message and the others were lost, a restore adds the lost ones and asks about the deleted ones', async () => {
  const phone = await backupDevice([person(BEA, 'Bea')], numbered(T, 200));
  const payload = read(await buildBackupPayload(phone, ME, 'Me'));
  for (let i = 0; i < 200; i += 2) await phone.services.stateSaver.deleteMessages(BEA, [T + i]);
  phone.store.set('conversations', {});
  await phone.services.stateSaver.save();
  expect(await applyRestoredHistory(phone, payload)).toEqual({ messages: 100, contacts: 0 });
  expect(phone.user.asked).toEqual([100]);
});

test('messages that the user deleted while the disk was full stay deleted, and a restore brings back no draft that may have been sent since', async () => {
  const phone = await backupDevice([person(BEA, 'Bea')], numbered(T, 200));
  phone.store.set('drafts', { [BEA]: 'see you', [CAL]: 'never sent' });
  const payload = read(await buildBackupPayload(phone, ME, 'Me'));
  const { updateMany } = phone.kv;
  phone.kv.updateMany = async () => {
    throw new DOMException('', 'QuotaExceededError');
  };
  await clear(phone, 80);
  phone.kv.updateMany = updateMany;
  // Clear the history store's cache, so that it reads the messages from the disk again, as after a restart of the app.
  phone.stores.forget();
  expect((await phone.stores.loadConversations())[BEA]).toHaveLength(120);

  phone.store.set('drafts', {});
  phone.store.set('conversations', (all) => appendMessages(all, BEA, message(T + 999, 'see you', { isSelf: true })));
  await applyRestoredHistory(phone, payload);
  expect(phone.store.get().drafts).toEqual({ [CAL]: 'never sent' });
});

test('a backup made on a full disk includes messages that could not be stored', async () => {
  const phone = await backupDevice([person(BEA, 'Bea')], [message(T, 'stored')]);
  const { updateMany } = phone.kv;
  phone.kv.updateMany = async () => {
    throw new DOMException('', 'QuotaExceededError');
  };
  phone.store.set('conversations', (all) => appendMessages(all, BEA, message(T + 1, 'unstored')));
  const { contacts, conversations } = read(await buildBackupPayload(phone, ME, 'Me'));
  expect([contacts[0]?.name, conversations[BEA]?.map(({ text }) => text)]).toEqual(['Bea', ['stored', 'unstored']]);
  phone.kv.updateMany = updateMany;
  await phone.services.stateSaver.saveOrFail();
});

test('a restore keeps friends and strangers apart, leaves out expired messages and marks those that were never sent as failed', async () => {
  const rows = [
    message(T, encodeRichMessage({ body: 'gone', id: T, expireAt: T + 60_000 })),
    message(T + 1, 'cut off', { isSelf: true, status: 'sending' }),
  ];
  const before = await backupDevice([person(BEA, 'Bea'), person(CAL, 'Cal', { unconfirmed: true })], rows);
  const payload = read(await buildBackupPayload(before, ME, 'Me'));
  const phone = await backupDevice([person(BEA, 'somebody', { unconfirmed: true })]);
  sharedClock.ask()({ ts: Date.now() });
  await applyRestoredHistory(phone, payload);
  const [bea, cal] = [BEA, CAL].map((did) => phone.store.get().contacts.find((one) => one.did === did));
  expect([bea?.name, Boolean(bea?.unconfirmed), cal?.unconfirmed]).toEqual(['Bea', false, true]);
  expect(messagesOf(phone.store.get().conversations, BEA)).toMatchObject([{ text: 'cut off', status: 'failed' }]);
});

test('restoring a backup during sign-in does not bring back a group whose chat was deleted before the backup', async () => {
  const group = { ...person(GROUP_DID, 'Trip'), isGroup: true };
  const before = await backupDevice([person(BEA, 'Bea'), group], [message(T, 'one', { isUnread: true })]);
  const groups = [GROUP_DID, `${GROUP_DID}0`].map((id) => ({ id, name: 'Trip', members: [ME, BEA] }));
  before.store.set('groups', groups as never);
  before.store.set('drafts', { [BEA]: 'I was about to say' });
  const payload = read(await buildBackupPayload(before, ME, 'Me'));
  const phone = await backupDevice([], [], false);
  expect(payload.groups.map(({ id }) => id)).toEqual(groups.map(({ id }) => id));
  expect(await applyRestoredHistory(phone, payload)).toEqual({ messages: 1, contacts: 2 });
  expect(phone.begun).toEqual([GROUP_DID]);
  expect(await phone.stores.loadContacts()).toMatchObject([{ did: BEA, name: 'Bea' }, { did: GROUP_DID }]);
  expect(await phone.stores.loadConversations()).toMatchObject({ [BEA]: [{ id: T, text: 'one', isUnread: true }] });
  expect(await phone.stores.loadDrafts()).toEqual({ [BEA]: 'I was about to say' });
});

test('a restore that fills the disk is undone, so that later messages can be stored', async () => {
  const before = await backupDevice(
    [person(BEA, 'Bea')],
    Array.from({ length: 50 }, (_, i) => message(T + i)),
  );
  const payload = read(await buildBackupPayload(before, ME, 'Me'));
  const phone = await backupDevice([], [message(T + 60, 'here')]);
  const { updateMany } = phone.kv;
  phone.kv.updateMany = (selection, change) =>
    updateMany(selection, (stored) => {
      const changes = [...change(stored)];
      if (JSON.stringify(changes).length > 2_000) throw new DOMException('full', 'QuotaExceededError');
      return changes;
    });
  await expect(applyRestoredHistory(phone, payload)).rejects.toThrow('full');
  phone.store.set('conversations', (all) => appendMessages(all, BEA, message(T + 61, 'new')));
  await phone.services.stateSaver.saveOrFail();
  expect((await phone.stores.loadConversations())[BEA]?.map(({ text }) => text)).toEqual(['here', 'new']);
});

test('a restore without enough free storage changes nothing, and a restore that has not ended is remembered as incomplete', async () => {
  const before = await backupDevice([person(BEA, 'Bea')], numbered(T, 50));
  const payload = read(await buildBackupPayload(before, ME, 'Me'));
  const phone = await backupDevice();
  vi.stubGlobal('navigator', { storage: { estimate: async () => ({ usage: 900, quota: 1_000 }) } });
  await expect(applyRestoredHistory(phone, payload)).rejects.toThrow(translate('common.storageFull'));
  expect([phone.store.get().contacts, phone.texts(BEA), phone.vault.lacksHistory]).toEqual([[], [], false]);

  vi.stubGlobal('navigator', {});
  let goOn = () => {};
  const { updateMany } = phone.kv;
  phone.kv.updateMany = (...given) => new Promise((resolve) => (goOn = () => resolve(updateMany(...given))));
  const restoring = applyRestoredHistory(phone, payload);
  await vi.waitFor(() => expect(phone.vault.lacksHistory).toBe(true), 60_000);
  phone.kv.updateMany = updateMany;
  goOn();
  expect(await restoring).toEqual({ messages: 50, contacts: 1 });
  expect(phone.vault.lacksHistory).toBe(false);
});

test('if the user signs out during a restore, none of its messages appear in the next account', async () => {
  const dids = [BEA, CAL, DAN, GROUP_DID];
  const conversations = Object.fromEntries(dids.map((did) => [did, numbered(T, 1_000)]));
  const phone = await backupDevice();
  const { updateMany } = phone.kv;
  phone.kv.updateMany = async (selection, change) => {
    await updateMany(selection, change);
    if (!phone.store.get().conversations[BEA]) return;
    phone.services.session = null;
    phone.stores.forget();
    phone.store.set('storedStateLoaded', false);
    phone.store.set('conversations', {});
  };
  const contacts = dids.map((did) => person(did, 'Somebody'));
  await expect(applyRestoredHistory(phone, read({ did: ME, contacts, conversations }))).rejects.toThrow('No account');
  expect(phone.store.get().conversations).toEqual({});
});

test('if one feature fails to restore its data, everything else is restored and the error is reported', async () => {
  const backups = {
    album: {
      pack: () => ['photo'],
      takeIn() {
        throw new Error('full');
      },
    },
  };
  const before = await backupDevice(
    [person(BEA, 'Bea'), person(GROUP_DID, 'Trip', { isGroup: true })],
    [message(T, 'one')],
  );
  Object.assign(before.services.features, { backups });
  const phone = await backupDevice();
  Object.assign(phone.services.features, { backups });
  await expect(applyRestoredHistory(phone, read(await buildBackupPayload(before, ME, 'Me')))).rejects.toThrow('full');
  expect([phone.texts(BEA), phone.begun, phone.renewed]).toEqual([['one'], [GROUP_DID], [BEA, GROUP_DID]]);
});

test("restoring the archive of a friend's account adds neither the user as a contact nor the friend's profile data", async () => {
  const phone = await backupDevice();
  const takeIn = vi.fn();
  Object.assign(phone.services.features.backups, { moments: { takeIn } });
  const features = { moments: { profile: { signature: 'Bea was here' } } };
  const added = await applyRestoredHistory(
    phone,
    read({
      did: BEA,
      contacts: [person(ME, 'Me'), person(CAL, 'Cal')],
      conversations: { [ME]: [message(T)] },
      features,
    }),
  );
  expect(added).toEqual({ messages: 0, contacts: 1 });
  expect(takeIn).not.toHaveBeenCalled();
  await applyRestoredHistory(phone, read({ did: ME, features }));
  expect(takeIn).toHaveBeenCalledWith(features.moments, ME);
  expect([phone.texts(ME), phone.store.get().contacts.map(({ did }) => did)]).toEqual([[], [CAL]]);
});
