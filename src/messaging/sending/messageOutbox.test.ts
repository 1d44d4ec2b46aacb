import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { Kv } from '../../device/kv';
import { createMemoryKv } from '../../device/testing/memoryKv';
import { stubPage } from '../../device/testing/stubPage';
import { watchedKv } from '../../device/testing/watchedKv';
import type { ChatMessage, CipherEnvelope, MessageId, MessageStatus } from '../../foundation/records';
import { translate } from '../../foundation/translate';
import { keepQuiet } from '../../gateway/testing/quiet';
import {
  encodeEditControl,
  encodeExpireControl,
  encodeReactionControl,
  encodeRecallControl,
  type PeerControl,
  parsePeerControl,
} from '../../protocol/controlMessage';
import { serializeMediaDescriptor, serializePendingMedia } from '../../protocol/media';
import { decodeEnvelope, encodeRichMessage, splitSendingDetails } from '../../protocol/messageEnvelope';
import { applyControl } from '../controlKinds';
import { appendMessages, setOutgoingStatus } from '../conversations';
import { MEDIA_OUTBOX_KEY } from '../media/mediaOutbox';
import { shownAt } from '../messageOrder';
import { sharedIdOf } from '../messageReducers';
import { canEdit, canRecall } from '../messageRules';
import { createContactStore } from '../stored/contactStore';
import { createHistoryStore } from '../stored/historyStore';
import { createStateSaver } from '../stored/stateSaver';
import { BEA, CAL, GROUP_DID, ME, message, person, T } from '../testing/fixtures';
import { outboxHarness } from '../testing/outboxHarness';
import { MESSAGE_OUTBOX_KEY } from './messageOutbox';
import type { GroupSending } from './sendingPorts';

keepQuiet();
beforeEach(() => void vi.useFakeTimers({ now: T }));
afterEach(() => void vi.useRealTimers());

/** Opens a simulated tab that stores its conversations, and not only its outbox. */
async function openTab(kv: Kv) {
  const tab = outboxHarness(kv);
  const historyStore = createHistoryStore({ kv, contactStore: createContactStore({ kv }), now: Date.now });
  await Promise.all([historyStore.loadContacts(), historyStore.loadDrafts()]);
  tab.store.set('conversations', await historyStore.loadConversations());
  tab.store.set('storedStateLoaded', true);
  Object.assign(tab.services.stateSaver, createStateSaver({ store: tab.store, historyStore }));
  return tab;
}

test('a message is stored before it is sent, and leaves the outbox once the gateway has it', async () => {
  const kv = createMemoryKv();
  const { outbox, world, text, statuses } = outboxHarness(kv);
  const stored: number[] = [];
  world.accepts = async () => stored.push(await outbox.getPendingCount(BEA)) > 0;
  expect(await outbox.sendNew(text(T))).toEqual({ outcome: 'sent' });
  expect([stored, await outbox.getPendingCount()]).toEqual([[1], 0]);
  expect(statuses()?.[0]).toBe('sent');
});

test('messages written offline are sent once and in order, also after a reload', async () => {
  const kv = createMemoryKv();
  const offline = outboxHarness(kv);
  offline.world.isOnline = false;
  // The page was closed before it stored the last message in its conversation, so that message is only in the outbox.
  const ids = [T, T + 1, T + 2, T + 9];
  for (const id of ids) expect((await offline.outbox.sendNew(offline.text(id))).outcome).toBe('parked');
  expect(await offline.outbox.flush()).toEqual({ sent: 0, failed: 0 });

  const { outbox, world, statuses } = outboxHarness(kv);
  expect(await outbox.getAll()).toHaveLength(4);
  expect(await Promise.all([outbox.flush(), outbox.flush()])).toEqual([
    { sent: 4, failed: 0 },
    { sent: 0, failed: 0 },
  ]);
  expect(world.relayed).toEqual(ids.map((id) => `text ${id}`));
  expect(statuses()).toEqual(['sent', 'sent', 'sent', 'sent', 'sending']);
  expect(await outbox.getPendingCount()).toBe(0);
});

test('a message that the gateway refuses is tried five times in the same envelope, with growing pauses', async () => {
  const { outbox, world, text, statuses } = outboxHarness();
  world.accepts = () => false;
  expect((await outbox.sendNew(text(T))).outcome).toBe('parked');
  const times: number[] = [];
  world.accepts = () => times.push(Date.now() - T) < 0;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(times.map((ms) => Math.round(ms / 100) / 10)).toEqual([1, 2.8, 6, 11.9]);
  expect(new Set(world.envelopes.map(({ id }) => id)).size).toBe(1);
  expect(statuses()?.[0]).toBe('failed');
  expect(await outbox.getPendingCount()).toBe(0);
});

test('a message that a closed tab had no time to send is sent by another tab', async () => {
  const kv = createMemoryKv();
  const [closed, other] = [outboxHarness(kv), outboxHarness(kv)];
  closed.world.encrypt = () => new Promise(() => {});
  void closed.outbox.sendNew(closed.text(T));
  await vi.advanceTimersByTimeAsync(0);
  await other.outbox.wakeWhenDue();
  // The second tab waits for a second before it sends the message, because the first tab may only be slow.
  expect(other.world.relayed).toEqual([]);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(other.world.relayed).toEqual([`text ${T}`]);
});

test('two tabs that send a message at the same moment use one envelope, so that the gateway recognises the duplicate', async () => {
  const kv = createMemoryKv();
  const [slow, other] = [outboxHarness(kv), outboxHarness(kv)];
  await other.outbox.sendNew(other.text(T));
  let finish = () => {};
  slow.world.encrypt = () =>
    new Promise((sealed) => {
      finish = sealed;
    });
  const sending = slow.outbox.sendNew(slow.text(T + 1));
  await vi.advanceTimersByTimeAsync(0);
  other.world.accepts = () => new Promise(() => {});
  void other.outbox.flush();
  await vi.waitFor(() => expect(other.world.envelopes).toHaveLength(2), 60_000);
  finish();
  expect((await sending).outcome).toBe('sent');
  expect(slow.world.envelopes).toEqual([other.world.envelopes[1]]);
});

test('without a connection, no attempt to send counts as failed, not even in a tab that sends through the leading tab', async () => {
  const { outbox, world, store, text } = outboxHarness();
  const attempts = async () => (await outbox.getAll()).map((entry) => entry.attempts);
  store.set('isCryptoLeader', false);
  store.set('gatewayStatus', 'reconnect');
  world.accepts = () => false;
  await outbox.sendNew(text(T));
  await outbox.flush();
  await vi.advanceTimersByTimeAsync(60_000);
  expect([await attempts(), world.relayed]).toEqual([[0], []]);

  store.set('gatewayStatus', 'ok');
  world.accepts = () => {
    world.isOnline = false;
    return false;
  };
  await outbox.flush();
  expect([await attempts(), world.relayed.length]).toEqual([[0], 1]);
});

test('a message does not wait longer for its retry if the clock is set back by an hour', async () => {
  const { outbox, world, text } = outboxHarness();
  world.encrypt = () => Promise.reject(new Error('not yet'));
  world.isOnline = false;
  await outbox.sendNew(text(T));
  world.isOnline = true;
  expect(await outbox.flush()).toEqual({ sent: 0, failed: 0 });
  world.encrypt = async () => {};
  vi.setSystemTime(T - 3_600_000);
  expect(await outbox.flush()).toEqual({ sent: 1, failed: 0 });
});

test('a message that was written while the clock was fast stands above the reply to it, also for its writer', async () => {
  const { outbox, store, world, text } = outboxHarness();
  const [asked, answered] = [T + 60_000, T + 10_000];
  store.set('conversations', { [BEA]: [message(asked, '', { isSelf: true, status: 'sending' })] });
  world.accepts = () => T + 5;
  await outbox.sendNew(text(asked));
  store.set('conversations', (all) => appendMessages(all, BEA, message(answered, 'Yes', { takenAt: answered })));
  expect(store.get().conversations[BEA]?.map(({ id }) => id)).toEqual([asked, answered]);
});

const textOf = (body: string) => encodeRichMessage({ body, id: T });

/** Opens a simulated tab whose conversation contains one message of the user, which is stored. */
async function writeText(kv: Kv, status: MessageStatus) {
  const tab = await openTab(kv);
  tab.world.isOnline = false;
  tab.store.set('conversations', { [BEA]: [message(T, textOf('at six'), { isSelf: true, status })] });
  await tab.services.stateSaver.save();
  return tab;
}

test.each(['before the message was written', 'after it was edited'])(
  'if a page is closed after a waiting message was edited, another tab shows the message once and with its new text (that tab was opened %s)',
  async (opened) => {
    const kv = createMemoryKv();
    const before = await openTab(kv);
    const closed = await writeText(kv, 'sending');
    await closed.outbox.sendNew({ id: T, conversationId: BEA, isGroup: false, text: textOf('at six') });
    await closed.outbox.rewrite(T, 'at seven', T + 9);

    const other = opened.startsWith('before') ? before : await openTab(kv);
    await other.outbox.flush();
    expect(other.world.relayed).toEqual([textOf('at seven')]);
    const { store } = await openTab(kv);
    expect(store.get().conversations[BEA]).toMatchObject([{ id: T, status: 'sent', text: textOf('at seven') }]);
  },
);

test.each([
  ['edited', encodeEditControl(T, 'at seven', T + 9), { text: textOf('at seven'), isEdited: true }],
  ['unsent', encodeRecallControl(T), { recalled: true }],
  ['given a reaction', encodeReactionControl(T, '👍', ME), { reactions: [{ emoji: '👍', dids: [ME] }] }],
])(
  'if a page is closed right after a message was %s, another tab sends that change and stores the changed message',
  async (_what, text, expected) => {
    const kv = createMemoryKv();
    const other = await openTab(kv);
    const closed = await writeText(kv, 'sent');
    await closed.outbox.enqueue({ id: T + 9.5, conversationId: BEA, isGroup: false, text, notify: false });

    await other.outbox.flush();
    expect(other.world.relayed).toEqual([text]);
    const { store } = await openTab(kv);
    expect(store.get().conversations[BEA]).toMatchObject([{ id: T, ...expected }]);
  },
);

test('a disappearing message lasts from the moment at which it is first sent, and a retry does not change that', async () => {
  const { outbox, store, world } = outboxHarness();
  const text = encodeRichMessage({ body: 'psst', id: T, expireAt: T + 30_000 });
  const row = message(T, text, { isSelf: true, status: 'sending', expireAt: T + 30_000 });
  store.set('conversations', { [BEA]: [row] });
  world.isOnline = false;
  await outbox.sendNew({ id: T, conversationId: BEA, isGroup: false, text });
  vi.setSystemTime(T + 20_000);
  world.isOnline = true;
  world.accepts = () => false;
  await outbox.flush();
  world.accepts = () => true;
  await vi.advanceTimersByTimeAsync(5_000);
  expect(world.relayed.map((sent) => decodeEnvelope(sent).expireAt)).toEqual([T + 50_000, T + 50_000]);
  expect(store.get().conversations[BEA]).toMatchObject([
    { id: T, text: splitSendingDetails(world.relayed[0]!).text, expireAt: T + 50_000 },
  ]);
});

test('a message that was sent over a failing connection has the same place in the chat for its writer and its reader', async () => {
  const hour = 3_600_000;
  const cases: [what: string, takenAt: number, place: number, said?: Partial<ChatMessage>, againAt?: number][] = [
    ['accepted only an hour later', T + hour, T + hour - 10_000],
    ['accepted at once, but the answer was lost', T + 20, T],
    ['accepted at once, but the gateway crashed before it stored that', T + hour, T, { status: 'delivered' }],
    ['the same, and the reader confirmed a later message', T + hour, T, { reported: 'read' }],
    [
      'accepted an hour later, but the answer went to a tab that had closed',
      T + hour,
      T + hour - 10_000,
      { status: 'read' },
      T + hour + 9,
    ],
    [
      'written by a fast clock, and the page closed before it stored the answer',
      T - hour,
      T - hour,
      { status: 'delivered' },
    ],
  ];
  for (const [what, takenAt, place, said, againAt = takenAt] of cases) {
    vi.setSystemTime(T);
    const { outbox, store, world, text } = outboxHarness();
    store.set('conversations', { [BEA]: [message(T, `text ${T}`, { isSelf: true, status: 'sending' })] });
    world.accepts = () => false;
    await outbox.sendNew(text(T));
    store.set('conversations', (all) => ({ [BEA]: all[BEA]!.map((row) => ({ ...row, ...said })) }));
    vi.setSystemTime(againAt);
    world.accepts = () => {
      // The reader's receipt may arrive before the gateway's answer.
      store.set('conversations', (all) => setOutgoingStatus(all, BEA, T, 'delivered'));
      return takenAt;
    };
    await outbox.resetAttempts();
    await outbox.flush();
    expect(shownAt(store.get().conversations[BEA]![0]!), what).toBe(place);
  }
});

test('a message that waited for a connection is sorted by the time at which its writer’s device sends it, even if the gateway’s clock is a minute ahead', async () => {
  for (const lateMs of [20, 4_000, 100_000]) {
    vi.setSystemTime(T);
    const { outbox, store, world, text } = outboxHarness();
    world.isOnline = false;
    await outbox.sendNew({ ...text(T), text: encodeRichMessage({ id: T, body: 'hi' }) });
    vi.setSystemTime(T + 3_600_000);
    world.isOnline = true;
    world.accepts = () => Date.now() + lateMs;
    await outbox.flush();
    const { place } = splitSendingDetails(world.relayed[0]!);
    expect([place, shownAt(store.get().conversations[BEA]!.find(({ id }) => id === T)!)]).toEqual([
      T + 3_595_000,
      T + 3_595_000,
    ]);
  }
});

test('a message that was stored in the outbox, but not yet in its conversation, when the page closed has the same place in the chat for its writer and its reader', async () => {
  const kv = createMemoryKv();
  const closed = outboxHarness(kv);
  closed.world.isOnline = false;
  // The user's clock was ahead when they wrote earlier messages, which therefore have high ids. So that this message follows them, others
  // know it by a higher id than this device.
  await closed.outbox.sendNew({ ...closed.text(T), text: encodeRichMessage({ id: T + 720_000, body: 'hi' }) });
  const { outbox, store, world } = outboxHarness(kv);
  store.set('conversations', {});
  vi.setSystemTime(T + 60_000);
  world.accepts = () => Date.now();
  await outbox.flush();
  const { place } = splitSendingDetails(world.relayed[0]!);
  expect([place, shownAt(store.get().conversations[BEA]![0]!)]).toEqual([T + 55_000, T + 55_000]);
});

test('if the page closes while the disk is full, a message that the gateway has accepted is not sent again, and keeps the place of its first attempt', async () => {
  const kv = createMemoryKv();
  const closed = outboxHarness(kv);
  closed.world.accepts = () => {
    closed.world.isOnline = false;
    return false;
  };
  await closed.outbox.sendNew(closed.text(T));
  await vi.advanceTimersByTimeAsync(100_000);
  closed.services.stateSaver.saveOrFail = () => Promise.reject(new Error('full'));
  Object.assign(closed.world, { isOnline: true, accepts: () => Date.now() });
  await closed.outbox.flush();
  const { outbox, store, world } = outboxHarness(kv);
  await vi.advanceTimersByTimeAsync(5_000);
  await outbox.flush();
  expect([world.relayed, shownAt(store.get().conversations[BEA]![0]!)]).toEqual([[], T]);
});

test('messages that a new phone lacks are sent before a message that was just being encrypted', async () => {
  const { outbox, world, text } = outboxHarness();
  const written = (id: number) => ({ ...text(id), text: encodeRichMessage({ id, body: `${id - T}` }) });
  await outbox.sendNew(written(T));
  let isOpen = false;
  world.encrypt = async () => {
    if (isOpen) return;
    isOpen = true;
    await outbox.sendAgain(BEA);
  };
  world.relayed.length = 0;
  await outbox.sendNew(written(T + 1));
  await vi.advanceTimersByTimeAsync(5_000);
  expect(world.relayed.map((sent) => decodeEnvelope(sent).body)).toEqual(['0', '1']);
});

test('a message that the gateway confirms only after ten minutes cannot be edited or unsent any more, because its reader may have got it long before', async () => {
  for (const [waitsMs, isOpen] of [
    [60_000, true],
    [600_000, false],
  ] as const) {
    vi.setSystemTime(T);
    const { outbox, store, world, text } = outboxHarness();
    world.accepts = () => new Promise((accept) => setTimeout(() => accept(Date.now()), waitsMs));
    const sending = outbox.sendNew(text(T));
    await vi.advanceTimersByTimeAsync(waitsMs + 1_000);
    expect((await sending).outcome).toBe('sent');
    const row = store.get().conversations[BEA]!.find(({ id }) => id === T)!;
    expect([canEdit(row, Date.now()), canRecall(row, Date.now())]).toEqual([isOpen, isOpen]);
  }
});

test('a message that is shown as “sending” but is missing in the outbox is marked as failed after a minute', async () => {
  const { outbox, world, text, statuses } = outboxHarness();
  world.isOnline = false;
  await outbox.sendNew(text(T));
  await outbox.failLost();
  expect(statuses()?.slice(0, 2)).toEqual(['sending', 'sending']);
  vi.setSystemTime(T + 61_000);
  await outbox.failLost();
  expect(statuses()).toEqual(['failed', 'failed', 'failed', 'sending']);
});

test('a message never overtakes an earlier one in its conversation, and does not wait for other conversations', async () => {
  const { outbox, world, text } = outboxHarness();
  world.accepts = (sent) => sent !== `text ${T}` || Date.now() > T;
  await outbox.sendNew(text(T));
  expect((await outbox.sendNew(text(T + 1))).outcome).toBe('parked');
  expect((await outbox.sendNew({ ...text(T + 2), conversationId: CAL })).outcome).toBe('sent');
  vi.setSystemTime(T + 2_000);
  expect(await outbox.flush()).toEqual({ sent: 2, failed: 0 });
  expect(world.relayed).toEqual([T, T + 2, T, T + 1].map((id) => `text ${id}`));
});

test('a message to a person without keys fails immediately, but a group message or an uploaded file waits for the keys', async () => {
  const kv = createMemoryKv();
  const { outbox, services, world, text, statuses } = outboxHarness(kv);
  world.encrypt = () => Promise.reject(new Error('PEER_NO_KEYS'));
  const error = expect.objectContaining({ message: 'PEER_NO_KEYS' });
  expect(await outbox.sendNew(text(T))).toEqual({ outcome: 'failed', error });
  expect([statuses()?.[0], await outbox.getPendingCount()]).toEqual(['failed', 0]);

  await kv.put(MEDIA_OUTBOX_KEY, { [T + 2]: { ...text(T + 2), attempts: 0, createdAt: T } });
  expect((await outbox.sendUploaded(text(T + 2))).outcome).toBe('parked');
  world.encrypt = async () => {};
  vi.setSystemTime(T + 1_000);
  expect(await outbox.flush()).toEqual({ sent: 1, failed: 0 });

  const buildGroupFanout = vi
    .fn()
    .mockRejectedValueOnce(new Error('no key yet'))
    .mockResolvedValue({ recipients: [BEA], fanout: { text: 'fan-out' } });
  services.features.outbound = { groups: { buildGroupFanout } as never };
  const mentioning = encodeRichMessage({ body: 'hi @Cal', id: T + 1, mentions: [CAL] });
  const group = {
    id: T + 1,
    conversationId: GROUP_DID,
    isGroup: true,
    text: mentioning,
  };
  expect((await outbox.sendNew(group)).outcome).toBe('parked');
  vi.setSystemTime(T + 2_000);
  expect(await outbox.flush()).toEqual({ sent: 1, failed: 0 });
  expect(buildGroupFanout).toHaveBeenLastCalledWith(GROUP_DID, mentioning, { notify: true, mentionedDids: [CAL] });
});

test('a waiting message that the user unsends is never sent, even if it is just being encrypted', async () => {
  const { outbox, world, text, store } = outboxHarness();
  const unsend = (id: number) =>
    outbox.unsend(
      id,
      () => encodeRecallControl(id),
      () => {},
    );
  world.isOnline = false;
  await outbox.sendNew(text(T));
  expect(await unsend(T)).toBe(true);
  expect(await unsend(T)).toBe(false);

  world.isOnline = true;
  const taken: boolean[] = [];
  world.encrypt = async () => void taken.push(await unsend(T + 1));
  await outbox.sendNew(text(T + 1));
  expect([taken, world.relayed]).toEqual([[true], []]);

  // This message was sent, and the gateway may have it. So its reader has to be told that it was unsent.
  world.encrypt = async () => {};
  world.accepts = () => false;
  await outbox.sendNew(text(T + 2));
  expect([await unsend(T + 2), await outbox.getPendingCount()]).toEqual([false, 1]);
  const former = store.get().conversations[BEA]![2]!;
  const word = { id: T + 2.5, text: encodeRecallControl(T + 2), notify: false, former } as const;
  world.accepts = () => true;
  await outbox.sendNew({ ...text(T + 2), ...word });
  expect([world.relayed.slice(1), await outbox.getPendingCount()]).toEqual([[word.text], 0]);
});

test('a waiting message that the user edits is sent with its new text and the same id', async () => {
  const { outbox, services, world, text } = outboxHarness();
  world.isOnline = false;
  const envelope = encodeRichMessage({ body: 'helo', id: T, expireAt: T + 9 });
  // The user edits the message for the first time while it is being stored.
  vi.spyOn(services.stateSaver, 'save').mockImplementationOnce(async () => void (await outbox.rewrite(T, 'hallo', T)));
  await outbox.sendNew({ ...text(T), text: envelope });
  expect(await outbox.rewrite(T, 'hello', T)).toBe(true);
  world.isOnline = true;
  // The user edits the message again while it is being encrypted.
  world.encrypt = async (_did, sealing) => {
    if (decodeEnvelope(sealing).body === 'hello') await outbox.rewrite(T, 'hello!', T);
  };
  await outbox.flush();
  expect(world.relayed.map(decodeEnvelope)).toMatchObject([{ body: 'hello!', id: T, expireAt: T + 9 }]);
  expect(await outbox.rewrite(T, 'too late', T)).toBe(false);
});

test('signals show no notification and are not in the list of waiting messages, and a deleted conversation loses its waiting messages', async () => {
  const { outbox, world, text } = outboxHarness();
  world.isOnline = false;
  await outbox.sendNew({ ...text(T), notify: false });
  await outbox.sendNew(text(T + 1));
  await outbox.sendNew({ ...text(T + 2), conversationId: CAL });
  expect((await outbox.getAll()).map(({ id }) => id)).toEqual([T + 1, T + 2]);
  await outbox.dropConversation(CAL.toUpperCase());
  world.isOnline = true;
  await outbox.flush();
  expect(world.envelopes.map(({ notify }) => notify)).toEqual([false, true]);
});

test('a waiting signal also takes effect on the device that sends it, if the page was closed before it stored the effect', async () => {
  const { outbox, store, world } = outboxHarness();
  store.set('contacts', [person(BEA, 'Bea')]);
  const shown: unknown[] = [];
  store.subscribe(() => shown.push(store.get().conversations[BEA]?.[1]?.reactions?.[0]?.emoji));
  const controls = [
    ...[encodeExpireControl(300, T + 8), encodeExpireControl(60, T + 7), encodeRecallControl(T)],
    ...[encodeReactionControl(T + 1, '👍', ME, T + 8), encodeReactionControl(T + 1, '❤️', ME, T + 9)],
    encodeEditControl(T + 2, 'new text', T + 9),
  ];
  for (const [i, text] of controls.entries())
    await outbox.enqueue({ id: T + 10 + i, conversationId: BEA, isGroup: false, text, notify: false });
  await outbox.flush();
  // The user's second reaction has replaced the first one, which is therefore never sent.
  expect(world.relayed).toEqual(controls.toSpliced(3, 1));
  expect(store.get().contacts[0]?.expireAfterSec).toBe(300);
  const [unsent, reactedTo, edited] = [...store.get().conversations[BEA]!].sort((a, b) => a.id - b.id);
  expect([unsent, edited]).toMatchObject([{ id: T, recalled: true }, { isEdited: true }]);
  expect(reactedTo?.reactions).toEqual([{ emoji: '❤️', dids: [ME] }]);
  expect(shown).not.toContain('👍');
});

test('when a waiting reaction of the user is sent, it does not replace their newer one that is just being stored', async () => {
  const { outbox, store, services } = outboxHarness();
  const signal = { conversationId: BEA, isGroup: false, notify: false } as const;
  await outbox.enqueue({ ...signal, id: T + 10, text: encodeReactionControl(T, '👍', ME, T + 1) });
  const source = { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 };
  applyControl({ kind: 'react', msgId: T, author: ME, emoji: '❤️', chosenAt: T + 2 }, source, { store, services });
  services.stateSaver.storeFirst = async (write) => {
    await new Promise((done) => setTimeout(done, 500));
    return write();
  };
  const sending = outbox.sendNew({ ...signal, id: T + 11, text: encodeReactionControl(T, '❤️', ME, T + 2) });
  void outbox.flush();
  await vi.advanceTimersByTimeAsync(5_000);
  await sending;
  expect(store.get().conversations[BEA]![0]!.reactions).toEqual([{ emoji: '❤️', dids: [ME] }]);
});

test('when a waiting reaction of the user is sent, it does not replace a newer one that they choose while the outbox is being read', async () => {
  const kv = createMemoryKv();
  const { outbox, store, services, world } = outboxHarness(kv);
  const signal = { conversationId: BEA, isGroup: false, notify: false } as const;
  await outbox.enqueue({ ...signal, id: T + 10, text: encodeReactionControl(T, '👍', ME, T + 1) });
  const { get } = kv;
  kv.get = async (key) => {
    const stored = await get(key);
    if (world.relayed.length) {
      kv.get = get;
      const source = { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 };
      applyControl({ kind: 'react', msgId: T, author: ME, emoji: '❤️', chosenAt: T + 2 }, source, { store, services });
      await outbox.sendNew({ ...signal, id: T + 11, text: encodeReactionControl(T, '❤️', ME, T + 2) });
    }
    return stored;
  };
  await outbox.flush();
  expect(store.get().conversations[BEA]![0]!.reactions).toEqual([{ emoji: '❤️', dids: [ME] }]);
});

test("a timer for disappearing messages that the user set while their clock was fast is replaced by the friend's next choice", async () => {
  const { outbox, store, services } = outboxHarness();
  store.set('contacts', [person(BEA, 'Bea')]);
  const ahead = T + 1e9;
  const text = encodeExpireControl(300, ahead);
  await outbox.enqueue({ id: ahead, conversationId: BEA, isGroup: false, text, notify: false });
  await outbox.flush();
  expect(store.get().contacts[0]?.expireAfterSec).toBe(300);
  const source = { threadDid: BEA, actorDid: BEA, isSelf: false, rowId: T + 5_000 };
  applyControl({ kind: 'expire', ttlSec: 60, setAt: T + 4_000 }, source, { store, services });
  expect(store.get().contacts[0]?.expireAfterSec).toBe(60);
});

test('after a new session began, waiting messages are encrypted for it, even one that is just being encrypted', async () => {
  const { outbox, world, text } = outboxHarness();
  world.accepts = () => false;
  await outbox.sendNew(text(T));
  await outbox.forgetEnvelopes(BEA);
  world.accepts = () => true;
  await outbox.flush();
  expect(world.envelopes.splice(0).map(({ id }) => id)).toEqual(['envelope 1', 'envelope 2']);

  let finish = () => {};
  world.encrypt = () =>
    new Promise((sealed) => {
      finish = sealed;
    });
  const sending = outbox.sendNew(text(T + 1));
  await vi.advanceTimersByTimeAsync(0);
  await outbox.forgetEnvelopes(BEA);
  world.encrypt = async () => {};
  finish();
  await sending;
  expect(world.envelopes.map(({ id }) => id)).toEqual(['envelope 4']);
});

test('a missing message that is sent again is encrypted for the session that its reader begins meanwhile', async () => {
  const { outbox, world, text } = outboxHarness();
  await outbox.sendNew(text(T));
  world.envelopes.length = 0;
  let finish = () => {};
  world.encrypt = () =>
    new Promise((sealed) => {
      finish = sealed;
    });
  const sending = outbox.sendMissing(BEA, [[0, T]]);
  await vi.advanceTimersByTimeAsync(0);
  await outbox.sendAgain(BEA);
  world.encrypt = async () => {};
  finish();
  await sending;
  expect(world.envelopes.map(({ id }) => id)).toEqual(['envelope 3']);
});

test('an edit that came too late is undone at once, and not sent again for the new session of its reader', async () => {
  const { outbox, store, world } = outboxHarness();
  const former = message(T, textOf('old'), { isSelf: true, status: 'delivered', takenAt: T });
  store.set('conversations', { [BEA]: [{ ...former, text: textOf('better'), isEdited: true, editedAt: T + 9 }] });
  const edit = encodeEditControl(T, 'better', T + 9);
  let accept = (_at: number) => {};
  world.accepts = () => new Promise<number>((resolve) => (accept = resolve));
  void outbox.sendNew({ id: T + 9, conversationId: BEA, isGroup: false, text: edit, notify: false, former });
  await vi.advanceTimersByTimeAsync(0);
  vi.setSystemTime(T + 3_600_000);
  void outbox.sendAgain(BEA);
  await vi.advanceTimersByTimeAsync(0);
  accept(Date.now());
  world.accepts = () => Date.now();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(world.relayed).toEqual([edit]);
  expect(store.get().conversations[BEA]).toMatchObject([{ text: textOf('old') }]);
});

test('an edit whose message the reader lacks is sent again after that message', async () => {
  const { outbox, store, world, text } = outboxHarness();
  await outbox.sendNew(text(T));
  const [former] = store.get().conversations[BEA]!;
  let accept = (_word: true) => {};
  world.accepts = () => new Promise<true>((resolve) => (accept = resolve));
  const edit = encodeEditControl(T, 'better', T + 9);
  void outbox.sendNew({ ...text(T + 9), text: edit, notify: false, former });
  await vi.advanceTimersByTimeAsync(0);
  expect(world.relayed.splice(0)).toEqual([`text ${T}`, edit]);
  world.accepts = () => true;
  await outbox.sendMissing(BEA, [[0, T]]);
  accept(true);
  await vi.advanceTimersByTimeAsync(5_000);
  expect(world.relayed).toEqual([`text ${T}`, edit]);
  expect(await outbox.getPendingCount()).toBe(0);
});

test('an edit that was made just when the reader began a new session, and then came too late, is undone for the writer and never reaches the reader', async () => {
  const kv = watchedKv(createMemoryKv(), async (write) => {
    await new Promise((resolve) => setTimeout(resolve, 20));
    return write();
  });
  const { outbox, store, services, world } = outboxHarness(kv);
  const former = message(T, `text ${T}`, { isSelf: true, status: 'sent', takenAt: T });
  store.set('conversations', { [BEA]: [former] });
  world.isOnline = false;
  void outbox.sendAgain(BEA);
  await vi.advanceTimersByTimeAsync(0);
  // The outbox is still being read when the user edits the message.
  const text = encodeEditControl(T, 'better', T + 10);
  const source = { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 };
  applyControl(parsePeerControl(text) as PeerControl, source, { store, services });
  void outbox.sendNew({ id: T + 10, conversationId: BEA, isGroup: false, text, notify: false, former });
  await vi.advanceTimersByTimeAsync(600_000);
  world.isOnline = true;
  void outbox.flush();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(world.relayed.map((sent) => decodeEnvelope(sent).body)).toEqual([`text ${T}`]);
  expect(store.get().conversations[BEA]).toMatchObject([{ text: `text ${T}`, status: 'sent' }]);
});

test.each(['waits for a connection, and is then too late', 'is on its way'])(
  'a group member who lacks a message gets it without an edit that %s',
  async (how) => {
    const { outbox, store, services, world } = outboxHarness();
    const sentAgain: string[] = [];
    const groups = {
      sendAgain: async (_group: string, _member: string, texts: readonly string[]) => void sentAgain.push(...texts),
      buildGroupFanout: async (_group: string, text: string) => ({ recipients: [BEA], fanout: { id: 'edit', text } }),
    };
    services.features.outbound = { groups: groups as unknown as GroupSending };
    const old = encodeRichMessage({ id: T, body: 'old' });
    const former = message(T, old, { isSelf: true, status: 'sent', takenAt: T, groupId: GROUP_DID });
    store.set('conversations', { [GROUP_DID]: [former] });
    const text = encodeEditControl(T, 'better', T + 10);
    const source = { threadDid: GROUP_DID, actorDid: ME, isSelf: true, rowId: 0 };
    applyControl(parsePeerControl(text) as PeerControl, source, { store, services });
    const isSent = how === 'is on its way';
    world.isOnline = isSent;
    world.accepts = () => new Promise(() => {});
    void outbox.sendNew({ id: T + 10, conversationId: GROUP_DID, isGroup: true, text, notify: false, former });
    await vi.advanceTimersByTimeAsync(isSent ? 0 : 600_000);
    expect(world.relayed).toEqual(isSent ? [text] : []);
    world.isOnline = true;
    await outbox.sendMissing(BEA, [[1, T]], GROUP_DID);
    expect(sentAgain.map((sent) => decodeEnvelope(sent).body)).toEqual(['old']);
    const shown = store.get().conversations[GROUP_DID]?.map((row) => decodeEnvelope(row.text).body);
    expect(shown).toEqual([isSent ? 'better' : 'old']);
  },
);

test('a message that was being sent when this device began a new session is sent again', async () => {
  const { outbox, world, text, statuses } = outboxHarness();
  let accept = (_word: true) => {};
  world.accepts = () => new Promise<true>((resolve) => (accept = resolve));
  const sending = outbox.sendNew(text(T));
  await vi.advanceTimersByTimeAsync(0);
  await outbox.forgetEnvelopes(BEA);
  world.accepts = () => true;
  accept(true);
  expect([(await sending).outcome, statuses()?.[0]]).toEqual(['parked', 'sending']);
  await outbox.resetAttempts(T);
  await outbox.flush();
  expect(world.envelopes.map(({ id }) => id)).toEqual(['envelope 1', 'envelope 2']);
  expect(await outbox.getPendingCount()).toBe(0);
});

test('after a recipient has begun a new encryption session, the messages that they lack are sent again first and in order, and count as delivered only after a new receipt', async () => {
  const { outbox, services, world, text, statuses } = outboxHarness();
  const reported = (id: number) => services.peerSignals.applyPeerDelivered(BEA, id);
  await outbox.sendNew(text(T));
  reported(T);
  await outbox.sendNew(text(T + 1));
  await outbox.sendNew(text(T + 2));
  world.isOnline = false;
  await outbox.sendNew(text(T + 3));
  for (let i = 0; i < 3; i++) await outbox.sendAgain(BEA);
  reported(T + 3);
  expect(statuses()).toEqual(['delivered', 'sending', 'sending', 'delivered']);

  world.isOnline = true;
  world.relayed.length = 0;
  expect(await outbox.flush()).toEqual({ sent: 3, failed: 0 });
  expect(world.relayed).toEqual([T + 1, T + 2, T + 3].map((id) => `text ${id}`));
  expect(statuses()).toEqual(['delivered', 'sent', 'sent', 'delivered']);
  reported(T + 3);
  expect(statuses()).toEqual(Array(4).fill('delivered'));
});

test('messages are sent again in batches, and a reader who keeps beginning new sessions has to confirm each batch', async () => {
  const { outbox, services, store, world } = outboxHarness();
  const ids = Array.from({ length: 100 }, (_, i) => T + i);
  const rows = ids.map((id) => message(id, `text ${id}`, { isSelf: true, status: 'sent' }));
  store.set('conversations', { [BEA]: rows });
  let take = () => {};
  const isTaken = new Promise<true>((resolve) => {
    take = () => resolve(true);
  });
  const left = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms);
    return world.relayed.splice(0).length;
  };
  world.accepts = () => isTaken;
  await outbox.sendAgain(BEA);
  expect(await left(10_000)).toBe(30);
  take();
  expect(await left(0)).toBe(70);

  await outbox.sendAgain(BEA);
  expect(await left(10_000)).toBe(30);
  services.peerSignals.applyPeerDelivered(BEA, ids[29]!);
  expect(await left(2_000)).toBe(30);
  // The reader's app may send no receipts, so the next batch of messages is sent after a minute.
  expect(await left(50_000)).toBe(0);
  expect(await left(10_000)).toBe(30);
});

test('a message that is sent again for a new session stays above a later one, for its writer and its reader', async () => {
  const { outbox, store, world, text } = outboxHarness();
  await outbox.sendNew(text(T));
  vi.setSystemTime(T + 3_600_000);
  world.isOnline = false;
  const id = Date.now();
  const last = encodeRichMessage({ id, body: 'last' });
  const row = message(id, last, { isSelf: true, status: 'sending' });
  store.set('conversations', (all) => appendMessages(all, BEA, row));
  await outbox.sendNew({ ...text(id), text: last });
  await outbox.sendAgain(BEA);
  const taken: number[] = [];
  // The gateway answers so slowly that the outbox looks several times for entries to send.
  world.accepts = async () => {
    await new Promise((resolve) => setTimeout(resolve, 3_000));
    return taken.push(Date.now()) && taken.at(-1)!;
  };
  world.isOnline = true;
  world.relayed.length = 0;
  void outbox.flush();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(world.relayed.map((sent) => decodeEnvelope(sent).body)).toEqual([`text ${T}`, 'last']);
  const rows = store.get().conversations[BEA]!.filter(({ status }) => status === 'sent');
  expect(rows.map((sent) => sent.id)).toEqual([T, id]);
  // The message stands at the time at which it was first sent, because the reader may have received it then.
  expect(shownAt(rows[0]!)).toBe(T);
});

test('messages keep their order if their page was closed before the gateway’s answer, even if a receipt arrives between the answers to the retries', async () => {
  const { outbox, services, store, world, text } = outboxHarness();
  world.accepts = () => false;
  for (const id of [T, T + 1]) await outbox.enqueue({ ...text(id), text: encodeRichMessage({ id, body: `${id}` }) });
  await outbox.flush();
  vi.setSystemTime(T + 3_600_000);
  world.accepts = () => {
    services.peerSignals.applyPeerDelivered(BEA, T + 1);
    return Date.now();
  };
  await outbox.flush();
  const rows = store.get().conversations[BEA]!.filter(({ id }) => id <= T + 1);
  expect(rows.map(({ id }) => id)).toEqual([T, T + 1]);
});

test.each([
  ['below what was written meanwhile if its reader only confirmed a later message', T + 1, [T + 1, T + 60_000, T]],
  ['where its reader has it if they confirmed this one', T, [T, T + 1, T + 60_000]],
])('a message that the gateway confirms after an hour stands %s', async (_place, confirmed, order) => {
  stubPage();
  onTestFinished(() => void vi.unstubAllGlobals());
  const { outbox, services, store, world, text } = outboxHarness();
  const textOf = (id: number) => encodeRichMessage({ id, body: '' });
  const waiting = [T, T + 1].map((id) => message(id, textOf(id), { isSelf: true, status: 'sending' }));
  store.set('conversations', { [BEA]: waiting });
  const send = (id: number) => outbox.sendNew({ ...text(id), text: textOf(id) });
  world.accepts = () => Date.now();
  await send(T + 1);
  world.accepts = () => false;
  await send(T);
  services.peerSignals.applyPeerDelivered(BEA, confirmed);
  store.set('conversations', (all) => appendMessages(all, BEA, message(T + 60_000, 'Hello?', { takenAt: T + 60_000 })));
  vi.setSystemTime(T + 3_600_000);
  world.accepts = () => Date.now();
  await outbox.flush();
  expect(store.get().conversations[BEA]?.map(({ id }) => id)).toEqual(order);
});

test('a photo is sent and shown as sent, even if the page closed right after the upload', async () => {
  const { outbox, store, text } = outboxHarness();
  const waiting = {
    type: 'pending_media_v1',
    id: T,
    name: 'a.png',
    mime: 'image/png',
    size: 3,
    state: 'queued',
  } as const;
  const row = message(T, encodeRichMessage({ id: T, body: serializePendingMedia(waiting) }), { isSelf: true });
  store.set('conversations', { [BEA]: [row] });
  const photo = { type: 'media_v1', cid: 'c0', key: '0', iv: '0', name: 'a.png', mime: 'image/png', size: 3 } as const;
  const sent = encodeRichMessage({ id: T, body: serializeMediaDescriptor(photo) });
  await outbox.enqueue({ ...text(T), text: sent });
  await outbox.flush();
  expect(store.get().conversations[BEA]).toMatchObject([{ id: T, text: sent, status: 'sent' }]);
});

test('a message that another tab has just sent is sent again if its reader begins a new session', async () => {
  stubPage();
  onTestFinished(() => void vi.unstubAllGlobals());
  const kv = createMemoryKv();
  const [writer, leader] = [outboxHarness(kv), outboxHarness(kv)];
  const written = [T, T + 1].map((id) => encodeRichMessage({ id, body: 'hello' }));
  const stored = written.map((text, i) => message(T + i, text, { isSelf: true, status: 'sending' }));
  leader.store.set('conversations', {});
  leader.services.stateSaver.reread = async () => leader.store.set('conversations', { [BEA]: stored });
  for (const [i, text] of written.entries()) await writer.outbox.sendNew({ ...writer.text(T + i), text });
  await leader.outbox.sendAgain(BEA);
  await vi.advanceTimersByTimeAsync(0);
  expect(leader.world.relayed.map((text) => splitSendingDetails(text).text)).toEqual(written);
});

test('messages are sent again in the order of their ids, even if a file with a higher id is shown above a text', async () => {
  const { outbox, store, world } = outboxHarness();
  const own = (id: number, sharedId: number) => {
    const text = encodeRichMessage({ id: sharedId, body: 'hello' });
    return message(id, text, { isSelf: true, status: 'sent', claimedId: sharedId });
  };
  store.set('conversations', { [BEA]: [own(T, T + 2), own(T + 1, T + 1)] });
  await outbox.sendAgain(BEA);
  await vi.advanceTimersByTimeAsync(0);
  expect(world.relayed.map((text) => decodeEnvelope(splitSendingDetails(text).text).id)).toEqual([T + 1, T + 2]);
});

type World = ReturnType<typeof outboxHarness>['world'];
test.each<[how: string, world: Partial<World>, hasNewReader?: true]>([
  ['waits for a connection', { isOnline: false }],
  ['waits for a connection while its reader gets a new phone', { isOnline: false }, true],
  ['finds no room at the gateway', { accepts: () => false }],
  ['is accepted after two minutes', { accepts: () => T + 121_000 }],
])(
  'an unsending or edit that %s is undone when it is too late for its readers, and the user is told',
  async (_how, hindrance, hasNewReader) => {
    const { outbox, services, store, world } = outboxHarness();
    const rows = () => store.get().conversations[BEA]!;
    store.set('conversations', (all) => ({
      [BEA]: all[BEA]!.map((row) => ({ ...row, status: 'sent', takenAt: row.id })),
    }));
    const former = rows();
    Object.assign(world, hindrance);
    const changes: [MessageId, string][] = [
      [T, encodeEditControl(T, 'better', T + 10)],
      [T, encodeEditControl(T, 'best', T + 11)],
      [T, encodeRecallControl(T)],
      [T + 1, encodeRecallControl(T + 1)],
      [T + 2, encodeEditControl(T + 2, 'better', T + 10)],
    ];
    for (const [i, [id, text]] of changes.entries()) {
      const message = rows().find((one) => one.id === id)!;
      const source = { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 };
      applyControl(parsePeerControl(text) as PeerControl, source, { store, services });
      const job = { id: T + 10 + i, conversationId: BEA, isGroup: false, text, notify: false } as const;
      await outbox.sendNew({ ...job, former: message });
    }
    for (const id of [T + 1, T + 2]) {
      const reaction = parsePeerControl(encodeReactionControl(id, '👍')) as PeerControl;
      applyControl(reaction, { threadDid: BEA, actorDid: BEA, isSelf: false, rowId: 0 }, { store, services });
    }
    await vi.advanceTimersByTimeAsync(130_000);
    world.isOnline = true;
    if (hasNewReader) await outbox.sendAgain(BEA);
    await outbox.flush();
    await vi.advanceTimersByTimeAsync(60_000);
    const reactions = [{ emoji: '👍', dids: [BEA] }];
    expect(rows()).toEqual(former.map((row) => (row.id === T + 1 || row.id === T + 2 ? { ...row, reactions } : row)));
    expect(world.toasts).toContain(translate('toast.recallTooLate'));
    expect(await outbox.getPendingCount()).toBe(0);
  },
);

test.each<[how: string, isMarkedAtOnce: boolean, hinder: (world: World) => void]>([
  ['without a connection', true, (world) => Object.assign(world, { isOnline: false })],
  [
    'over a connection that is just dying',
    false,
    (world) => Object.assign(world, { accepts: () => new Promise(() => {}) }),
  ],
  ['without room at the gateway', true, (world) => Object.assign(world, { accepts: () => false })],
])(
  'an unsending or edit that is sent %s is marked as pending until the gateway has it',
  async (_how, isAtOnce, hinder) => {
    const kv = createMemoryKv();
    const { outbox, store, world } = outboxHarness(kv);
    const [former] = store.get().conversations[BEA]!;
    const common = { conversationId: BEA, isGroup: false, notify: false, former } as const;
    hinder(world);
    void outbox.sendNew({ ...common, id: T + 8, text: encodeEditControl(T, 'better', T + 8) });
    await vi.advanceTimersByTimeAsync(100);
    expect(Boolean(store.get().conversations[BEA]![0]!.isChangeWaiting)).toBe(isAtOnce);
    await vi.advanceTimersByTimeAsync(3_000);
    await outbox.failLost();
    expect(store.get().conversations[BEA]![0]!.isChangeWaiting).toBe(true);

    void outbox.sendNew({ ...common, id: T + 9, text: encodeRecallControl(T) });
    await vi.advanceTimersByTimeAsync(100);
    outbox.stop();
    const next = outboxHarness(kv);
    next.store.set('conversations', store.get().conversations);
    const marks: unknown[] = [];
    next.world.accepts = async (text) => {
      await new Promise((done) => setTimeout(done, text === encodeRecallControl(T) ? 1_000 : 100));
      marks.push(next.store.get().conversations[BEA]![0]!.isChangeWaiting);
      return true;
    };
    void next.outbox.flush();
    await vi.advanceTimersByTimeAsync(20_000);
    expect(new Set(marks)).toEqual(new Set([true]));
    expect(next.store.get().conversations[BEA]![0]!.isChangeWaiting).toBeUndefined();

    // Another tab has marked the unsending as pending just after the gateway had accepted it. This tab removes the mark.
    next.store.set('conversations', store.get().conversations);
    await next.outbox.failLost();
    expect(next.store.get().conversations[BEA]![0]!.isChangeWaiting).toBeUndefined();
  },
);

test('if the gateway does not know the right time, it cannot say that an unsending came too late, so the message stays unsent', async () => {
  const kv = createMemoryKv();
  const closed = outboxHarness(kv);
  closed.world.accepts = () => new Promise(() => {});
  void closed.outbox.sendNew(closed.text(T));
  await vi.advanceTimersByTimeAsync(100);
  closed.outbox.stop();

  vi.setSystemTime(T + 8 * 3_600_000);
  const { outbox, store, services, world } = outboxHarness(kv);
  const [former] = store.get().conversations[BEA]!;
  const text = encodeRecallControl(T);
  const source = { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 };
  applyControl(parsePeerControl(text) as PeerControl, source, { store, services });
  await outbox.sendNew({ id: T + 9, conversationId: BEA, isGroup: false, text, notify: false, former });
  await vi.advanceTimersByTimeAsync(5_000);
  expect([store.get().conversations[BEA]![0]!.recalled, world.toasts]).toEqual([true, []]);
});

test('waiting messages to a blocked person are not sent, even if the page closed right after the blocking', async () => {
  const { outbox, store, world, text } = outboxHarness();
  for (const id of [T, T + 1]) await outbox.enqueue(text(id));
  store.set('blockedPeers', [{ did: BEA, name: 'Bea' }]);
  await outbox.flush();
  expect([world.relayed, await outbox.getPendingCount()]).toEqual([[], 0]);
});

test('the user is told that a message could not be unsent in time, even if the chat was deleted meanwhile', async () => {
  const { outbox, store, world } = outboxHarness();
  const former = store.get().conversations[BEA]![0]!;
  world.isOnline = false;
  const word = {
    id: T + 10,
    conversationId: BEA,
    isGroup: false,
    text: encodeRecallControl(T),
    notify: false,
  } as const;
  await outbox.sendNew({ ...word, former });
  store.set('conversations', {});
  await outbox.dropConversation(BEA);
  await vi.advanceTimersByTimeAsync(130_000);
  world.isOnline = true;
  await outbox.flush();
  await vi.advanceTimersByTimeAsync(60_000);
  expect([world.toasts, await outbox.getPendingCount()]).toEqual([[translate('toast.recallTooLate')], 0]);
});

test('if a receipt says that the reader has read later messages, an earlier message counts as read only if it had been sent by then', async () => {
  const { outbox, store, world, text, statuses } = outboxHarness();
  const reportAll = () =>
    store.set('conversations', (all) => ({ [BEA]: all[BEA]!.map((row) => ({ ...row, reported: 'read' as const })) }));
  reportAll();
  world.accepts = () => false;
  await outbox.sendNew(text(T));
  reportAll();
  world.accepts = () => true;
  vi.setSystemTime(T + 1_000);
  await outbox.flush();
  await outbox.sendNew(text(T + 1));
  expect(statuses()?.slice(0, 2)).toEqual(['read', 'sent']);
});

test('if a message was unsent too late for its readers, the unsending is undone once, even if two tabs do that at the same moment', async () => {
  for (const isMarked of [true, false]) {
    const kv = createMemoryKv();
    const { outbox, store, world } = outboxHarness(kv);
    const [former] = store.get().conversations[BEA]!;
    const text = encodeRecallControl(T);
    const word = { id: T + 9, conversationId: BEA, isGroup: false, notify: false, text, former } as const;
    await outbox.enqueue({ ...word, state: { name: 'owed' } });
    vi.setSystemTime(T + 3_600_000);
    const inOtherTab = (change: (entries: object) => object) =>
      kv.update(MESSAGE_OUTBOX_KEY, (entries) => change(entries as object));
    const isTooLate = { ...word, createdAt: T, attempts: 0, state: { name: 'late' }, changes: { former } };
    world.encrypt = async () => void (isMarked && (await inOtherTab(() => ({ [word.id]: isTooLate }))));
    world.accepts = () => inOtherTab(() => ({})).then(Date.now);
    await outbox.flush();
    expect(store.get().conversations[BEA]![0], `marked before it left here: ${isMarked}`).toEqual(former);
  }
});

test('a message that was unsent too late comes back as sent, even if another tab has found out that it is too late', async () => {
  const kv = createMemoryKv();
  const { outbox, store, services, world } = outboxHarness(kv);
  const [former] = store.get().conversations[BEA]!;
  const text = encodeRecallControl(T);
  const source = { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 };
  applyControl(parsePeerControl(text) as PeerControl, source, { store, services });
  const entry = await outbox.enqueue({ id: T + 9, conversationId: BEA, isGroup: false, notify: false, text, former });
  // While this tab encrypts the unsending, the other tab begins to ask the gateway whether it has the message.
  const asking = { ...entry, state: { name: 'asking', envelopeId: 'of the text', takenLateAt: T + 3_600_000 } };
  world.encrypt = async () => void (await kv.update(MESSAGE_OUTBOX_KEY, () => ({ [entry.id]: asking })));
  world.accepts = () => T + 5;
  await outbox.flush();
  expect(world.envelopes.map(({ id }) => id)).toEqual(['of the text']);
  expect(store.get().conversations[BEA]![0]).toMatchObject({ text: former!.text, status: 'sent', takenAt: T + 5 });
});

test('readers accept an unsending that reaches the gateway right after its message, even if another tab wrote the message long before', async () => {
  const { outbox, store, services, world } = outboxHarness();
  const [former] = store.get().conversations[BEA]!;
  const [text, takenAt] = [encodeRecallControl(T), T + 3_600_000];
  const source = { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 };
  applyControl(parsePeerControl(text) as PeerControl, source, { store, services });
  world.accepts = () => takenAt;
  // Another tab has stored the time at which the gateway accepted the message. This tab finds out by reading the conversation again.
  services.stateSaver.reread = async () => services.stateSaver.changeMessages([{ did: BEA, id: T, to: { takenAt } }]);
  await outbox.sendNew({ id: T + 9, conversationId: BEA, isGroup: false, notify: false, text, former });
  expect(store.get().conversations[BEA]!.find(({ id }) => id === T)?.recalled).toBe(true);
});

test('readers accept an unsending that reaches the gateway an hour late but right after its message, even if the page closed before the gateway answered', async () => {
  const kv = createMemoryKv();
  const { outbox, store, services, world, text } = outboxHarness(kv);
  const source = { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 };
  const recall = encodeRecallControl(T);
  const word = { id: T + 9, conversationId: BEA, isGroup: false, notify: false, text: recall } as const;
  const [former] = store.get().conversations[BEA]!;
  world.accepts = () => new Promise(() => {});
  void outbox.sendNew(text(T));
  await vi.advanceTimersByTimeAsync(10);
  world.isOnline = false;
  applyControl(parsePeerControl(recall) as PeerControl, source, { store, services });
  await outbox.sendNew({ ...word, former });
  vi.setSystemTime(T + 3_600_000);
  world.isOnline = true;
  void outbox.flush();
  await vi.advanceTimersByTimeAsync(10);
  expect(world.relayed).toEqual([text(T).text, recall]);

  const next = outboxHarness(kv);
  next.store.set('conversations', store.get().conversations);
  next.world.accepts = () => T + 3_600_020;
  await next.outbox.flush();
  expect([next.store.get().conversations[BEA]![0]!.recalled, next.world.toasts]).toEqual([true, []]);
});

test.each([
  ['has the message', 180_000, T],
  ['has the message', 600_000, T + 2_000],
  // The message was written into a dead connection, so the gateway gets it only now, together with its unsending.
  ['gets the message together with its unsending', 180_000, T + 180_000, undefined, true],
  ['never got the message', 180_000, undefined],
  ['never got the message', 600_000, undefined],
  // The reader has confirmed the message, so the gateway must have had it.
  ['has forgotten the message', 90_000_000, undefined, 'delivered' as const],
])(
  'a message that the user unsent offline appears again only if the gateway got it more than two minutes before the unsending: the gateway %s, and the unsending is sent after %i ms',
  async (_what, lateMs, takenAt, said?: 'delivered', isInTime = takenAt === undefined && !said) => {
    const { outbox, store, services, world, text } = outboxHarness();
    const rows = () => store.get().conversations[BEA]!;
    const [[former], recall] = [rows(), encodeRecallControl(T)];
    const encryptedEnvelope = { id: 'of the text' } as CipherEnvelope;
    await outbox.enqueue({ ...text(T), state: { name: 'sealed', envelope: encryptedEnvelope } });
    world.isOnline = false;
    const source = { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 };
    applyControl(parsePeerControl(recall) as PeerControl, source, { store, services });
    await outbox.sendNew({ id: T + 9, conversationId: BEA, isGroup: false, notify: false, text: recall, former });
    await vi.advanceTimersByTimeAsync(lateMs);
    if (said) store.set('conversations', (all) => setOutgoingStatus(all, BEA, T, said));
    world.isOnline = true;
    const isOfText = () => world.envelopes.at(-1)!.id === encryptedEnvelope.id;
    world.accepts = () => (isOfText() && takenAt) || Date.now();
    await outbox.flush();
    await vi.advanceTimersByTimeAsync(10_000);
    expect(world.relayed).toEqual([recall, recall]);
    expect(isOfText()).toBe(true);
    const row = rows().find((one) => sharedIdOf(one) === T)!;
    expect([row.id, Boolean(row.recalled)]).toEqual([T, isInTime]);
    // The message has the same place in the writer's chat as in the reader's.
    if (takenAt) expect(shownAt(row)).toBe(Math.max(T, takenAt - 5_000));
    expect(await outbox.getPendingCount()).toBe(0);
  },
);

test('the gateway is not asked about a message that was unsent too late if its reader has confirmed it', async () => {
  const { outbox, store, services, world, text } = outboxHarness();
  // The reader began a new session before their receipt arrived, so the message was just being sent again.
  await outbox.enqueue({ ...text(T), state: { name: 'sealed', envelope: { id: 'again' } as CipherEnvelope } });
  services.stateSaver.changeMessages([{ did: BEA, id: T, to: { takenAt: T, status: 'delivered' } }]);
  const [[former], recall] = [store.get().conversations[BEA]!, encodeRecallControl(T)];
  const source = { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 };
  applyControl(parsePeerControl(recall) as PeerControl, source, { store, services });
  world.accepts = () => T + 180_000;
  await outbox.sendNew({ id: T + 9, conversationId: BEA, isGroup: false, notify: false, text: recall, former });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(world.relayed).toEqual([recall]);
  expect(store.get().conversations[BEA]![0]!.recalled).toBeUndefined();
});

test('a message that waited for an hour can be unsent right after it was sent, even if the gateway has forgotten the message', async () => {
  const { outbox, store, services, world, text } = outboxHarness();
  await outbox.enqueue(text(T));
  await vi.advanceTimersByTimeAsync(3_600_000);
  world.accepts = () => new Promise(() => {});
  void outbox.flush();
  await vi.advanceTimersByTimeAsync(1_000);
  store.set('conversations', (all) => setOutgoingStatus(all, BEA, T, 'delivered'));
  const [[former], recall] = [store.get().conversations[BEA]!, encodeRecallControl(T)];
  const source = { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 };
  applyControl(parsePeerControl(recall) as PeerControl, source, { store, services });
  world.accepts = () => Date.now();
  await outbox.sendNew({ id: T + 9, conversationId: BEA, isGroup: false, notify: false, text: recall, former });
  await vi.advanceTimersByTimeAsync(60_000);
  expect([store.get().conversations[BEA]![0]!.recalled, world.relayed.length]).toEqual([true, 2]);
});

test('a message that was unsent too late is sent to its reader’s new phone before later messages, because a receipt for those covers it', async () => {
  const { outbox, store, services, world, text } = outboxHarness();
  store.set('conversations', (all) => setOutgoingStatus(all, BEA, T, 'sent'));
  const [[former], recall] = [store.get().conversations[BEA]!, encodeRecallControl(T)];
  world.isOnline = false;
  const source = { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 };
  applyControl(parsePeerControl(recall) as PeerControl, source, { store, services });
  await outbox.sendNew({ id: T + 9, conversationId: BEA, isGroup: false, notify: false, text: recall, former });
  await outbox.sendNew(text(T + 1));
  await vi.advanceTimersByTimeAsync(600_000);
  world.isOnline = true;
  await outbox.sendAgain(BEA);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(world.relayed.map((one) => decodeEnvelope(one).body)).toEqual([`text ${T}`, `text ${T + 1}`]);
});

test.each([
  ['the gateway’s answer to the message was lost', 3],
  ['the gateway’s answer to the message had arrived', 1],
])('a message unsent too late is sent again to a reader who has begun a new session: %s', async (what, times) => {
  const { outbox, store, services, world, text } = outboxHarness();
  const isConfirmed = what === 'the gateway’s answer to the message had arrived';
  if (isConfirmed) store.set('conversations', (all) => setOutgoingStatus(all, BEA, T, 'sent'));
  else await outbox.enqueue({ ...text(T), state: { name: 'sealed', envelope: { id: 'first' } as CipherEnvelope } });
  const [[former], recall] = [store.get().conversations[BEA]!, encodeRecallControl(T)];
  world.isOnline = false;
  const source = { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 };
  applyControl(parsePeerControl(recall) as PeerControl, source, { store, services });
  await outbox.sendNew({ id: T + 9, conversationId: BEA, isGroup: false, notify: false, text: recall, former });
  await vi.advanceTimersByTimeAsync(600_000);
  world.isOnline = true;
  world.accepts = () => (world.envelopes.at(-1)!.id === 'first' ? T + 20 : Date.now());
  await outbox.sendAgain(BEA);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(store.get().conversations[BEA]![0]).toMatchObject({ recalled: undefined, status: 'sent' });
  expect(decodeEnvelope(world.relayed.at(-1)!).body).toBe(decodeEnvelope(text(T).text).body);
  expect([world.relayed.length, await outbox.getPendingCount()]).toEqual([times, 0]);
});

test.each([
  ['in time', T + 20, 1],
  ['too late', T + 3_600_000, 2],
])(
  'if a message is unsent in one tab and then edited in another, the edit is sent only if the unsending came too late (it came %s)',
  async (_when, takenAt, times) => {
    const { outbox, store, services, world } = outboxHarness();
    const [[former], source] = [
      store.get().conversations[BEA]!,
      { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 },
    ];
    const words = [encodeRecallControl(T), encodeEditControl(T, 'unwise', T + 10)];
    for (const [i, text] of words.entries())
      await outbox.enqueue({ id: T + 10 + i, conversationId: BEA, isGroup: false, notify: false, text, former });
    applyControl(parsePeerControl(words[0]!) as PeerControl, source, { store, services });
    world.accepts = () => takenAt;
    await outbox.flush();
    await vi.advanceTimersByTimeAsync(10_000);
    expect(world.relayed).toEqual(words.slice(0, times));
    expect(await outbox.getPendingCount()).toBe(0);
  },
);

test('a message stays unsent if the first attempt to unsend it was early enough, even if the gateway’s answer was lost and the reader began a new session', async () => {
  for (const firstTakenAt of [T + 20, undefined]) {
    vi.setSystemTime(T);
    const { outbox, store, services, world } = outboxHarness();
    const [[former], recall] = [store.get().conversations[BEA]!, encodeRecallControl(T)];
    const source = { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 };
    applyControl(parsePeerControl(recall) as PeerControl, source, { store, services });
    const state = { name: 'sealed', envelope: { id: 'lost answer' } as CipherEnvelope } as const;
    await outbox.enqueue({
      id: T + 9,
      conversationId: BEA,
      isGroup: false,
      notify: false,
      text: recall,
      former,
      state,
    });
    vi.setSystemTime(T + 3_600_000);
    const isFirst = () => world.envelopes.at(-1)!.id === 'lost answer';
    world.accepts = () => (isFirst() && firstTakenAt) || Date.now();
    await outbox.sendAgain(BEA);
    await vi.advanceTimersByTimeAsync(60_000);
    expect(Boolean(store.get().conversations[BEA]![0]!.recalled)).toBe(Boolean(firstTakenAt));
    // The unsending, or the message that it did not unsend, was encrypted for the new session.
    expect([isFirst(), await outbox.getPendingCount()]).toEqual([false, 0]);
  }
});

test('a message that was unsent too late shows the last edit that its readers have, even if that edit was just made in another tab', async () => {
  const { outbox, store, services, world } = outboxHarness();
  const rows = () => store.get().conversations[BEA]!;
  const source = { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 };
  const [former] = rows();
  const words = [encodeEditControl(T, 'better', T + 10), encodeRecallControl(T)];
  for (const [i, text] of words.entries()) {
    const word = { id: T + 10 + i, conversationId: BEA, isGroup: false, notify: false, text, former } as const;
    // The page was closed while the edit was being sent, so it has to be sent again (state "owed"). The unsending was not sent yet.
    await outbox.enqueue(i ? word : { ...word, state: { name: 'owed' } });
    applyControl(parsePeerControl(text) as PeerControl, source, { store, services });
  }
  world.accepts = (text) => (text === words[0] ? T + 20 : T + 3_600_000);
  await outbox.flush();
  expect(decodeEnvelope(rows()[0]!.text).body).toBe('better');
  expect(rows()[0]).toMatchObject({ isEdited: true, editedAt: T + 10 });
});

test.each([
  ['unsent', 'in time'],
  ['unsent', 'too late'],
  ['unsent', 'too late, from a page that closed before it stored that'],
  ['edited once more', 'in time'],
  ['edited once more', 'too late'],
  ['edited once more', 'too late, from a page that closed before it stored that'],
] as const)(
  'an edit that waits is not sent if the message is then %s, and the writer sees the same text as the readers (measured by the time limit for changes, the last change is sent %s)',
  async (what, when) => {
    const { outbox, store, services, world } = outboxHarness();
    const row = () => store.get().conversations[BEA]![0]!;
    const [first, source] = [row(), { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 }];
    const last = what === 'unsent' ? encodeRecallControl(T) : encodeEditControl(T, 'best', T + 12);
    const words = [encodeEditControl(T, 'unwise', T + 10), encodeEditControl(T, 'unwise, too', T + 11), last];
    world.isOnline = false;
    for (const [i, text] of words.entries()) {
      const former = row();
      if (text !== last || !when.includes('page'))
        applyControl(parsePeerControl(text) as PeerControl, source, { store, services });
      await outbox.sendNew({ id: T + 10 + i, conversationId: BEA, isGroup: false, notify: false, text, former });
    }
    if (when !== 'in time') vi.setSystemTime(T + 3_600_000);
    world.isOnline = true;
    world.accepts = Date.now;
    await outbox.flush();
    expect(world.relayed).toEqual(when === 'in time' ? [last] : []);
    if (when !== 'in time') expect(row()).toEqual(first);
    else expect(row().recalled ? 'unsent' : decodeEnvelope(row().text).body).toBe(what === 'unsent' ? what : 'best');
  },
);

test.each([
  ['unsent', encodeRecallControl(T)],
  ['edited', encodeEditControl(T, 'better', T + 9)],
])(
  'a message that was %s too late changes back in the tab where the user did that, even if that tab has not stored it yet',
  async (_what, text) => {
    const kv = createMemoryKv();
    const [leading, tab] = [outboxHarness(kv), outboxHarness(kv)];
    const row = () => tab.store.get().conversations[BEA]![0]!;
    const former = row();
    const { changeMessages } = leading.services.stateSaver;
    leading.services.stateSaver.changeMessages = (changes) => {
      changeMessages(changes);
      tab.services.stateSaver.changeMessages(changes);
    };
    const source = { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 };
    applyControl(parsePeerControl(text) as PeerControl, source, tab);
    await tab.outbox.enqueue({ id: T + 9, conversationId: BEA, isGroup: false, notify: false, text, former });
    vi.setSystemTime(T + 3_600_000);
    await leading.outbox.flush();
    expect(row()).toEqual(former);
  },
);

test('a message that the gateway never got stays unsent, even if two tabs send its late unsending at the same moment', async () => {
  const kv = createMemoryKv();
  const tabs = [outboxHarness(kv), outboxHarness(kv)];
  const [{ outbox, store, text }, other] = tabs as [(typeof tabs)[0], (typeof tabs)[0]];
  const [recall, former] = [encodeRecallControl(T), store.get().conversations[BEA]![0]!];
  await outbox.enqueue({ ...text(T), state: { name: 'sealed', envelope: { id: 'lost' } as CipherEnvelope } });
  const source = { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 };
  const acceptedAt = new Map<string, number>();
  for (const tab of tabs) {
    tab.world.isOnline = false;
    applyControl(parsePeerControl(recall) as PeerControl, source, tab);
    tab.world.accepts = async () => {
      const { id } = tab.world.envelopes.at(-1)!;
      const at = acceptedAt.get(`${id}`) ?? Date.now();
      acceptedAt.set(`${id}`, at);
      await new Promise((resolve) => setTimeout(resolve, 1_500));
      return at;
    };
  }
  await outbox.sendNew({ id: T + 9, conversationId: BEA, isGroup: false, notify: false, text: recall, former });
  await vi.advanceTimersByTimeAsync(180_000);
  for (const { world } of tabs) world.isOnline = true;
  void outbox.flush();
  void other.outbox.wakeWhenDue();
  await vi.advanceTimersByTimeAsync(120_000);
  expect(tabs.map((tab) => tab.store.get().conversations[BEA]![0]!.recalled)).toEqual([true, true]);
  expect(await outbox.getPendingCount()).toBe(0);
});

test('a message that was unsent in two tabs stays unsent, even if the second unsending comes too late', async () => {
  const { outbox, store, services, world } = outboxHarness();
  const [[former], text] = [store.get().conversations[BEA]!, encodeRecallControl(T)];
  const source = { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 };
  applyControl(parsePeerControl(text) as PeerControl, source, { store, services });
  for (const id of [T + 10, T + 11])
    await outbox.enqueue({ id, conversationId: BEA, isGroup: false, notify: false, text, former });
  world.accepts = () => (world.relayed.length === 1 ? T + 20 : T + 3_600_000);
  await outbox.flush();
  expect(store.get().conversations[BEA]![0]!.recalled).toBe(true);
  expect([world.toasts, await outbox.getPendingCount()]).toEqual([[], 0]);
});

test.each([0, 500])(
  'two edits that reached the gateway too late are both undone, even if undoing the first one is delayed by %i ms',
  async (slowness) => {
    const { outbox, store, services, world } = outboxHarness();
    const row = () => store.get().conversations[BEA]![0]!;
    const former = row();
    for (const [i, body] of ['better', 'best'].entries()) {
      const text = encodeEditControl(T, body, T + 10 + i);
      const word = { id: T + 10 + i, conversationId: BEA, isGroup: false, notify: false, text, former: row() } as const;
      // The page was closed while the first edit was being sent, so it has to be sent again (state "owed"). The second edit was not sent
      // yet.
      await outbox.enqueue(i ? word : { ...word, state: { name: 'owed' } });
      const source = { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 };
      applyControl(parsePeerControl(text) as PeerControl, source, { store, services });
    }
    vi.setSystemTime(T + 3_600_000);
    world.accepts = Date.now;
    let undone = 0;
    services.stateSaver.reread = () => new Promise((done) => setTimeout(done, undone++ ? 0 : slowness));
    void outbox.flush();
    await vi.advanceTimersByTimeAsync(5_000);
    expect(row()).toEqual(former);
  },
);

test('a reaction to a new message is sent after it, even if the message takes longer to encrypt', async () => {
  const { outbox, world, text } = outboxHarness();
  world.encrypt = async (_did, sent) => {
    if (sent === text(T).text) await new Promise((done) => setTimeout(done, 500));
  };
  const reaction = encodeReactionControl(T, '❤️', ME);
  const sending = [outbox.sendNew(text(T)), outbox.sendNew({ ...text(T + 9), text: reaction, notify: false })];
  await vi.advanceTimersByTimeAsync(1_000);
  expect(await Promise.all(sending)).toEqual([{ outcome: 'sent' }, { outcome: 'sent' }]);
  expect(world.relayed).toEqual([text(T).text, reaction]);
});

test.each<[what: string, before: string | undefined, word: string]>([
  ['a reaction arrives after its message', undefined, encodeReactionControl(T, '❤️', ME)],
  ['an edit arrives after its message', undefined, encodeEditControl(T, 'new text', T + 9)],
  [
    'of two reactions, only the later one arrives',
    encodeReactionControl(T, '👍', BEA),
    encodeReactionControl(T, '❤️', BEA),
  ],
])('signals arrive in the right order even if the first attempt to send fails: %s', async (_what, before, word) => {
  const { outbox, world, text } = outboxHarness();
  const taken: string[] = [];
  world.accepts = (sent) => {
    if (world.relayed.length === 1) return false;
    taken.push(sent);
    return true;
  };
  void outbox.sendNew(before ? { ...text(T + 8), text: before, notify: false } : text(T));
  void outbox.sendNew({ ...text(T + 9), text: word, notify: false });
  await vi.advanceTimersByTimeAsync(5_000);
  expect(taken).toEqual(before ? [word] : [text(T).text, word]);
});

test('a message that is written while an earlier one is being sent is sent after that one', async () => {
  const { outbox, world, text } = outboxHarness();
  await outbox.enqueue(text(T));
  world.encrypt = async (_did, sent) => {
    if (sent !== text(T).text) return;
    void outbox.sendNew(text(T + 1));
    await new Promise((done) => setTimeout(done, 300));
  };
  void outbox.flush();
  await vi.advanceTimersByTimeAsync(5_000);
  expect(world.relayed).toEqual([text(T).text, text(T + 1).text]);
});

test('a reaction to a photo is sent after the photo, even if the upload of the photo ends at any moment', async () => {
  for (let looks = 1; looks <= 6; looks++) {
    const kv = createMemoryKv();
    let left = looks;
    async function look<V>(stored: V): Promise<V> {
      if (!--left) await outbox.enqueue(text(T));
      return stored;
    }
    const { outbox, services, world, text } = outboxHarness({ ...kv, get: async (key) => look(await kv.get(key)) });
    services.mediaOutbox.getAll = async () => look((left > 0 ? [{ id: T }] : []) as never[]);
    const reaction = encodeReactionControl(T, '❤️', ME);
    await outbox.enqueue({ ...text(T + 9), text: reaction, notify: false });
    await outbox.flush();
    await vi.advanceTimersByTimeAsync(10_000);
    await outbox.flush();
    expect(world.relayed, `${looks} looks`).toEqual([text(T).text, reaction]);
  }
});

test('a message can be unsent even if the device’s clock is ahead of the gateway’s', async () => {
  const { outbox, store, services, world } = outboxHarness();
  world.accepts = () => T - 5_000;
  const [former] = store.get().conversations[BEA]!;
  const source = { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 };
  applyControl({ kind: 'recall', msgId: T }, source, { store, services });
  await outbox.sendNew({
    ...{ id: T + 9, conversationId: BEA, isGroup: false, notify: false },
    ...{ text: encodeRecallControl(T), former },
  });
  expect([store.get().conversations[BEA]![0]!.recalled, world.toasts]).toEqual([true, []]);
});

test('a new timer for disappearing messages is sent until the gateway accepts it, but later messages only wait for its first attempts', async () => {
  const { outbox, world, text, statuses } = outboxHarness();
  const timer = encodeExpireControl(60, T);
  world.accepts = (sent) => sent !== timer;
  await outbox.sendNew({ ...text(T + 9), text: timer, notify: false });
  expect(await outbox.sendNew(text(T))).toMatchObject({ outcome: 'parked' });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(statuses()?.[0]).toBe('sent');
  world.accepts = () => true;
  await vi.advanceTimersByTimeAsync(600_000);
  expect(world.envelopes.at(-1)).toMatchObject({ text: timer, notify: false, service: true });
  expect(await outbox.getPendingCount()).toBe(0);
});
