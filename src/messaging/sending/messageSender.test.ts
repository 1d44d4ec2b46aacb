/*
 * Runs the message sender on a store from the fixtures, with mock functions in place of the
 * outbox, the toasts and the sending of edits, while the rate limiter is the real one. A test
 * calls `harness` with the state it needs, usually fills the composer with `write`, and then calls
 * a method of the sender. It checks what came out on two sides: the rows and composer in the
 * store, and the calls that reached `sendNew`. The clock, the connection and the outbox's answer
 * are fields of the shared `world` object, so a test can change them between two sends.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { AppState } from '../../foundation/app';
import type { Contact, GroupRecord } from '../../foundation/records';
import type { TextKey } from '../../foundation/texts/catalogs';
import { setLocale, translate } from '../../foundation/translate';
import { encodeReactionControl } from '../../protocol/controlMessage';
import { serializeMediaDescriptor, serializePendingMedia } from '../../protocol/media';
import { decodeEnvelope, encodeRichMessage } from '../../protocol/messageEnvelope';
import { changeRows } from '../changeRows';
import { confirmContact, isConfirmedPeer, isKnownTo } from '../contacts/isConfirmedPeer';
import { sharedIdOf, toggleReaction } from '../messageReducers';
import { emptyComposer } from '../state';
import { BEA, CAL, GROUP_DID, ME, message, messagingStore, noUploads, person, T } from '../testing/fixtures';
import { clockTimeLabel } from '../wording/timeLabels';
import type { SendResult } from './entrySender';
import { createMessageSender } from './messageSender';
import { createSendRateLimiter } from './sendRateLimiter';

// Several tests compare with literal English texts, such as "Duplicate message blocked", so the
// language must be fixed before they run.
beforeEach(() => setLocale('en'));

const group = (more: Partial<GroupRecord> = {}) =>
  ({ id: GROUP_DID, createdBy: BEA, members: [BEA, CAL], ...more }) as GroupRecord;

const QUOTED_MESSAGE_FROM_BEA = { id: T, senderDid: BEA, senderName: 'Bea', text: 'tea?' };

/**
 * `state` is spread last and replaces whole fields. A test that passes its own `contacts`
 * therefore loses the three default ones and has to name the contacts it needs.
 */
function harness(state: Partial<AppState> = {}) {
  const store = messagingStore({
    contacts: [
      person(BEA, 'Bea'),
      person(GROUP_DID, 'Hikers', { isGroup: true, memberDids: [ME, BEA, CAL] }),
      person(CAL, 'Ann'),
    ],
    activeContactDid: BEA,
    ...state,
  });
  // The functions below read these fields when they are called, not when the harness is built.
  // Setting `world.result` or `world.isReady` in the middle of a test therefore affects the next
  // send.
  const world = { time: T, isReady: true, result: { outcome: 'sent' } as SendResult };
  const sendNew = vi.fn(async (_job: { text: string }) => world.result);
  const [hear, maybeExchangeProfile] = [vi.fn(), vi.fn()];
  const sendControl = vi.fn(async () => world.result);
  const [toast, stopTyping, sendEdit] = [vi.fn(), vi.fn(), vi.fn(async () => {})];
  const sender = createMessageSender({
    store,
    now: () => world.time,
    // Drawing an id also moves the clock forward by one millisecond. The first message of a test
    // gets the id T + 1 and the next one T + 2, so ids are unique and rise in the order of
    // writing.
    nextMessageId: () => ++world.time,
    stopTyping,
    sendEdit,
    quote: (_did, { msgId: id, author: senderDid }) => ({ ...QUOTED_MESSAGE_FROM_BEA, id, senderDid }),
    services: {
      session: { gateway: { isReady: () => world.isReady } } as never,
      messageOutbox: { sendNew, sendUploaded: sendNew, sendScheduled: sendNew },
      mediaOutbox: noUploads,
      stateSaver: { changeMessages: (changes) => store.set('conversations', (all) => changeRows(all, changes)) },
      sendRateLimiter: createSendRateLimiter(),
      networkWatchdog: { ensureNetworkReadyForSend: async () => true },
      peerSignals: { maybeExchangeProfile },
      sendControl,
      features: { outbound: { groups: { shareSenderKeyToMembers: async () => {} } as never, assistant: { hear } } },
      toast,
    },
  });
  // Replaces the whole composer, so a reply or edit left over from an earlier step is dropped
  // unless it is passed in `more`. The text belongs to the conversation that is open at the time
  // of the call, which `handleSend` requires.
  const write = (text: string, more: Partial<AppState['composer']> = {}) =>
    store.set('composer', { ...emptyComposer, did: store.get().activeContactDid, text, ...more });
  const rows = (did = BEA) => store.get().conversations[did] ?? [];
  // The sender's methods use variables of their enclosing function and not `this`, so they still
  // work when spread here and destructured in the tests.
  return { ...sender, store, world, sendNew, hear, maybeExchangeProfile, toast, sendEdit, sendControl, write, rows };
}

test('a typed message is shown immediately and sent, and the composer and its draft are empty even before the gateway has it', async () => {
  const replyTo = { msgId: T, author: BEA };
  const { handleSend, write, rows, store, sendNew } = harness({
    drafts: { [BEA]: 'hi' },
    contacts: [person(BEA, 'Bea', { archived: true, unconfirmed: true, expireAfterSec: 30 })],
  });
  write('hi', { replyTo });
  // Not awaited on purpose. `handleSend` runs without a pause up to its call of the outbox, so the
  // checks before `await sending` see the composer, contact and row as they are before the outbox
  // has answered.
  const sending = handleSend();
  expect(store.get().composer).toEqual({ ...emptyComposer, did: BEA });
  expect(store.get().drafts).toEqual({});
  expect(store.get().contacts[0]).toMatchObject({ archived: false, unconfirmed: false });
  expect(rows()).toMatchObject([{ senderDid: ME, sender: 'Me', isSelf: true, status: 'sending' }]);
  await sending;
  const [row] = rows();
  expect(sendNew).toHaveBeenCalledWith({ id: row?.id, conversationId: BEA, isGroup: false, text: row?.text });
  expect(decodeEnvelope(row!.text)).toEqual({
    body: 'hi',
    id: row?.id,
    reply: QUOTED_MESSAGE_FROM_BEA,
    expireAt: row?.expireAt,
  });
  // The expiry counts from the id, which is the time of writing: 30 seconds give 30,000 ms. A
  // precision of -2 accepts a difference of less than 50 ms.
  expect(row!.expireAt! - row!.id).toBeCloseTo(30_000, -2);
});

test('the user’s name is sent to a stranger with the user’s first answer, and not with later ones', async () => {
  const { send, maybeExchangeProfile } = harness({ contacts: [person(BEA, 'User 20c94c', { unconfirmed: true })] });
  await send(BEA, { body: 'who is it?' });
  expect(maybeExchangeProfile).toHaveBeenCalledExactlyOnceWith(BEA);
  // Showing the first message has already confirmed the contact in the store. `post` still holds
  // the contact as it was before that, so the first call exchanges names, while this one finds a
  // confirmed contact and does not.
  await send(BEA, { body: 'ah' });
  expect(maybeExchangeProfile).toHaveBeenCalledOnce();
});

test('the app assumes that a stranger does not have the user as a contact until the stranger writes back or becomes a friend', async () => {
  const stranger = () => harness({ contacts: [person(BEA, 'Bea', { unconfirmed: true })] });
  const { send, store } = stranger();
  expect(isKnownTo(store.get(), BEA)).toBe(false);
  await send(BEA, { body: 'hi' });
  expect([isKnownTo(store.get(), BEA), isConfirmedPeer(store.get(), BEA)]).toEqual([false, true]);
  store.set('conversations', ({ [BEA]: rows = [] }) => ({ [BEA]: [...rows, message(T + 9, 'hello')] }));
  expect(isKnownTo(store.get(), BEA)).toBe(true);
  // At this point the stranger has written back, so `show` clears the `unanswered` mark on the
  // contact. That is why the next check still holds after the conversations are emptied: the
  // answer no longer depends on the stranger's message being there.
  await send(BEA, { body: 'there you are' });
  store.set('conversations', {});
  expect(isKnownTo(store.get(), BEA)).toBe(true);

  const other = stranger();
  await other.send(BEA, { body: 'hi' });
  other.store.set('contacts', (all) => confirmContact(all, BEA, { name: 'B', avatarEmoji: '🐝' }));
  expect(isKnownTo(other.store.get(), BEA)).toBe(true);
  expect(other.store.get().contacts[0]?.name).toBe('Bea');
});

test('if the user mentions the assistant in a chat with a friend, it gets typed messages immediately, but no forwarded, shared or attached ones', async () => {
  const { handleSend, send, share, begin, complete, write, hear, rows, sendNew } = harness();
  // The outbox never answers this first send. The assistant must therefore be told before the
  // result is known, and it gets the pending promise. Awaiting `handleSend` here would hang the
  // test.
  sendNew.mockImplementationOnce(() => new Promise(() => {}));
  write('@ai hi');
  void handleSend();
  expect(hear).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ did: BEA }), rows()[0], expect.any(Promise));
  await send(BEA, { body: '@ai forwarded', forward: { senderName: 'Cal' } });
  await share(BEA, 'a place @ai');
  // An attachment takes another path: `complete` passes the message straight to the outbox and
  // does not go through `post`, where the assistant is told.
  const file = begin(BEA, () => 'plan @ai .pdf')!;
  await complete(BEA, file.id, 'plan @ai .pdf');
  expect(hear).toHaveBeenCalledOnce();
});

test.each([
  ['gets a new id, because a receipt for those covers all lower ids', undefined, true],
  ['keeps its id if the user has replied to it', 'reply', false],
  ['keeps its id if the user has reacted to it', 'reaction', false],
])('a file that is uploaded after later messages were sent %s', async (_what, named, isNew) => {
  const { begin, complete, send, rows, sendNew, store } = harness();
  const media = { type: 'media_v1', cid: 'c', mime: 'text/plain', size: 1, name: 'a', key: 'k', iv: 'i' } as const;
  const { id } = begin(BEA, (id) =>
    serializePendingMedia({ ...media, type: 'pending_media_v1', id, state: 'queued' }),
  )!;
  if (named === 'reaction')
    store.set('conversations', (all) => ({ [BEA]: toggleReaction(all[BEA]!, { msgId: id }, ME, '👍') }));
  const reply = named === 'reply' ? { ...QUOTED_MESSAGE_FROM_BEA, id } : undefined;
  // The file's row was made first, with id T + 1, and this message gets T + 2. When the upload
  // completes, the file has been overtaken and draws T + 3, unless a reply or reaction already
  // contains its first id.
  await send(BEA, { body: 'later', reply });
  await complete(BEA, id, serializeMediaDescriptor(media));
  // `sendUploaded` is the same mock as `sendNew`, so its calls are in the order of sending: first
  // the later message, then the file.
  const [later, file] = sendNew.mock.calls.map(([{ text }]) => decodeEnvelope(text).id!);
  expect([file! > later!, file === id]).toEqual([isNew, !isNew]);
  // The row keeps its local `id` even if readers get a new one, so it can still be found by the id
  // that `begin` returned. `sharedIdOf` gives the id that readers know.
  expect(sharedIdOf(rows().find((row) => row.id === id)!)).toBe(file);
});

test('nothing is sent without an account, without text, or from the composer of a conversation that is not open', async () => {
  const cases: [why: string, state: Partial<AppState>, text: string][] = [
    ['no identity', { myIdentity: null }, 'hi'],
    ['blank', {}, ' \n'],
    ['written for somebody else', { composer: { ...emptyComposer, did: CAL, text: 'for Cal' } }, ''],
  ];
  for (const [why, state, text] of cases) {
    const { handleSend, write, sendNew, store } = harness(state);
    // In the last case the text is empty, so that `write` does not replace the composer from
    // `state`, which belongs to CAL while BEA is open.
    if (text) write(text);
    const before = store.get().composer;
    await handleSend();
    expect(sendNew, why).not.toHaveBeenCalled();
    // `toBe` compares the object itself, so the composer must not even be replaced by an equal
    // copy.
    expect(store.get().composer, why).toBe(before);
  }
});

test('only members who are not muted can write to a group that still exists', async () => {
  // A refusal of null means that the message is sent. The clock stands at T during the check: a
  // mute until T + 60,000 still holds, one until T - 1 is over, and 0 means a mute without end.
  // With `muteAll`, being an admin does not help, but the creator may write, even if the id
  // differs in upper and lower case.
  const cases: [contact: Partial<Contact>, record: Partial<GroupRecord> | null, refusal: TextKey | null][] = [
    [{}, {}, null],
    [{ groupClosed: true }, {}, 'sendErr.groupDissolved'],
    [{ removedFromGroup: true }, {}, 'sendErr.notInGroup'],
    [{}, null, 'sendErr.groupDissolved'],
    [{}, { standing: 'asked' }, 'sendErr.notLetIn'],
    [{}, { standing: 'unconfirmed' }, null],
    [{}, { muteAll: true, admins: [ME] }, 'group.muteAllActiveToast'],
    [{}, { muteAll: true, createdBy: ME.toUpperCase() }, null],
    [{}, { mutedMembers: { [ME]: 0 } }, 'groupErr.mutedPermanent'],
    [{}, { mutedMembers: { [ME]: T + 60_000 } }, 'groupErr.mutedUntil'],
    [{}, { mutedMembers: { [ME]: T - 1 } }, null],
  ];
  for (const [contact, record, refusal] of cases) {
    const { handleSend, write, sendNew, store } = harness({
      activeContactDid: GROUP_DID,
      contacts: [person(GROUP_DID, 'Hikers', { isGroup: true, ...contact })],
      groups: record ? [group(record)] : [],
    });
    write('hi');
    await handleSend();
    const why = JSON.stringify([contact, record]);
    expect(sendNew, why).toHaveBeenCalledTimes(refusal ? 0 : 1);
    expect(store.get().sendError ?? null, why).toBe(
      refusal && translate(refusal, { time: clockTimeLabel(T + 60_000) }),
    );
    expect(store.get().composer.text, why).toBe(refusal ? 'hi' : '');
  }
});

test('a group message lists the members whom it mentions', async () => {
  const { handleSend, sendNew } = harness({ activeContactDid: GROUP_DID, groups: [group()] });
  const mentions = async (text: string) => {
    await handleSend(text);
    return decodeEnvelope(sendNew.mock.lastCall![0].text).mentions;
  };
  expect(await mentions('@Anna, look')).toEqual([CAL]);
  // The contact's `memberDids` include ME, but the sender removes the user before it looks for
  // mentions, so a mention of everybody lists the two others.
  expect(await mentions('look, @ALL!')).toEqual([BEA, CAL]);
  expect(await mentions('@allegedly')).toBeUndefined();
  expect(sendNew).toHaveBeenLastCalledWith(expect.objectContaining({ isGroup: true, conversationId: GROUP_DID }));
});

test('sending too fast or the same text twice is refused, and the text stays in the composer', async () => {
  vi.useFakeTimers();
  const { handleSend, write, store, world, toast, rows } = harness();
  for (const text of ['1', '2', '3', '4', '5', '6']) {
    write(text);
    await handleSend();
  }
  expect([rows().length, store.get().composer.text]).toEqual([5, '6']);
  expect(toast).toHaveBeenLastCalledWith('Sending too fast, please slow down');
  expect(store.get().sendError).toBe('Sending too fast, please slow down');
  vi.advanceTimersByTime(2_000);
  expect(store.get().sendError).toBeNull();
  // Fake timers clear the error line, but they do not move `world.time`, so the sender's clock is
  // moved by hand.
  world.time += 3_000;
  await handleSend('again');
  // The spaces at the ends do not make this a different text. Only the first "again" is added,
  // which brings the five rows to six.
  await handleSend(' again ');
  expect(toast).toHaveBeenLastCalledWith('Duplicate message blocked');
  expect(rows()).toHaveLength(6);
  vi.useRealTimers();
});

test('the error of a failed message shows in the error line only while its conversation is open', async () => {
  const replyTo = { msgId: T, author: BEA };
  const { handleSend, write, world, store } = harness();
  world.result = { outcome: 'failed', error: new Error('PEER_NO_KEYS') };
  write('hi', { replyTo });
  await handleSend();
  expect(store.get().sendError).toBeTruthy();
  expect(store.get().composer.replyTo).toBe(replyTo);

  write('hi again');
  const sending = handleSend();
  // The outbox's answer is still pending when the user opens another conversation. The error line
  // is then cleared by hand, so an error found at the end could only come from the late failure.
  store.set('activeContactDid', CAL);
  store.set('sendError', null);
  await sending;
  expect(store.get().sendError).toBeNull();
});

test('an edit is sent to the readers, and if it is too late for that, the typed text is added to the draft', async () => {
  const editing = message(T, 'helo', { isSelf: true });
  const { handleSend, write, world, store, sendEdit, sendNew, toast } = harness({
    drafts: { [BEA]: 'from before' },
    conversations: { [BEA]: [editing] },
  });
  write('hello', { editing });
  await handleSend();
  expect(sendEdit).toHaveBeenCalledWith(BEA, T, 'hello');
  expect(store.get().composer).toEqual({ ...emptyComposer, did: BEA, text: 'from before' });

  // An edit with blank text just ends the editing. It adds neither an edit nor a toast, so both
  // counts below are 1: the edit from "hello" and the refusal of "hello!".
  write(' ', { editing });
  await handleSend();
  world.time = T + 120_001;
  write('hello!', { editing });
  await handleSend();
  expect([sendEdit.mock.calls.length, toast.mock.calls.length]).toEqual([1, 1]);
  expect(store.get().composer).toMatchObject({ text: 'from before\nhello!', editing: null });
  expect(sendNew).not.toHaveBeenCalled();
});

test('only a failed message can be sent again, and it keeps its id', async () => {
  const failed = { isSelf: true, status: 'failed', senderDid: ME } as const;
  const text = (expireAt: number) => encodeRichMessage({ body: 'a', id: T, expireAt });
  const row = message(T, text(T + 9), { ...failed, expireAt: T + 9 });
  const contacts = [person(BEA, 'Bea', { expireAfterSec: 60 })];
  const { handleResend, sendNew, sendControl, rows, world } = harness({ contacts, conversations: { [BEA]: [row] } });
  await handleResend(row);
  await handleResend(message(T + 2, 'c', { ...failed, status: 'sent' }));
  // The message keeps everything but its expiry, because the conversation's timer for disappearing messages has changed.
  expect(sendNew.mock.calls).toMatchObject([[{ id: T, text: text(T + 60_000) }]]);
  expect(rows()[0]).toMatchObject({ status: 'sending', text: text(T + 60_000), expireAt: T + 60_000 });
  // Another device may already have sent this message, so the outbox does not change it. Its new expiry is set before the outbox gets it.
  world.time = T + 3_600_000;
  // `row` is the object from the start of the test and still says "failed", which is what
  // `handleResend` checks, not the row in the store. With `mayHaveLeft`, the expiry counts from
  // now and not from the id: T + 3,600,000 plus 60,000 gives T + 3,660,000.
  await handleResend({ ...row, mayHaveLeft: true });
  expect(sendNew).toHaveBeenLastCalledWith(expect.objectContaining({ text: text(T + 3_660_000) }));
  expect(sendControl).not.toHaveBeenCalled();
  await handleResend({ ...row, reactions: [{ emoji: '👍', dids: [ME, BEA] }] });
  expect(sendControl).toHaveBeenCalledWith(BEA, encodeReactionControl(T, '👍', ME));
});

test('a forwarded message goes to the chosen chat, and fails without a connection if it was sent with the option not to wait for one', async () => {
  const { send, world, sendNew, rows, store, toast } = harness({
    composer: { ...emptyComposer, did: BEA, text: 'typing' },
  });
  expect(await send(CAL, { body: 'hi', forward: { senderName: 'Bea' } })).toBe('sent');
  expect(decodeEnvelope(rows(CAL)[0]!.text).forward).toEqual({ senderName: 'Bea' });
  world.isReady = false;
  expect(await send(CAL, { body: 'hi', waits: false })).toBe('failed');
  // This tab sends through the leading tab, which has lost its connection.
  Object.assign(world, { isReady: true });
  store.set('isCryptoLeader', false);
  store.set('gatewayStatus', 'reconnect');
  expect(await send(CAL, { body: 'hi', waits: false })).toBe('failed');
  expect(rows(CAL)[1]?.status).toBe('failed');
  // Just the first message reached the outbox. The two without a connection failed before that,
  // although their rows are shown. The repeated "hi" is no duplicate here, because `send` does not
  // ask the rate limiter.
  expect(sendNew).toHaveBeenCalledTimes(1);
  expect(await send(GROUP_DID, { body: 'hi' })).toBe('refused');
  // A toast tells the user that this group no longer exists, because the error line below the composer is only for the open conversation.
  expect(toast).toHaveBeenCalledWith(translate('sendErr.groupDissolved'));
  expect(store.get().composer.text).toBe('typing');
});

test('a shared place goes to the chosen chat, replies to the message chosen in the composer there, and is sent only once', async () => {
  const replyTo = { msgId: T, author: BEA };
  const { share, write, rows, store, toast } = harness();
  write('on my way', { replyTo });
  // CAL comes first to show that the reply is not used up there: the composer belongs to BEA, so
  // the chosen message waits for the next share.
  await share(CAL, 'a place');
  await share(BEA, 'a place');
  await share(BEA, 'a place');
  // `toMatchObject` also compares the lengths of arrays, so this proves that the second share to
  // BEA added no row.
  expect([BEA, CAL].map((did) => rows(did).map(({ text }) => decodeEnvelope(text)))).toMatchObject([
    [{ body: 'a place', reply: QUOTED_MESSAGE_FROM_BEA }],
    [{ body: 'a place', reply: undefined }],
  ]);
  expect(store.get().composer).toMatchObject({ text: 'on my way', replyTo: null });
  expect(toast).toHaveBeenCalledWith(translate('sendErr.duplicateBlocked'));
});
