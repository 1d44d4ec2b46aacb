import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { Kv } from '../../device/kv';
import { createMemoryKv } from '../../device/testing/memoryKv';
import { stubPage } from '../../device/testing/stubPage';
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
import { decodeEnvelope, encodeRichMessage, splitPassage } from '../../protocol/messageEnvelope';
import { applyControl } from '../controlKinds';
import { appendMessages, setOutgoingStatus } from '../conversations';
import { MEDIA_OUTBOX_KEY } from '../media/mediaOutbox';
import { shownAt } from '../messageOrder';
import { sharedIdOf } from '../messageReducers';
import { canEdit, canRecall } from '../messageRules';
import { createContactStore } from '../stored/contactStore';
import { createHistoryStore } from '../stored/historyStore';
import { createStateSaver } from '../stored/stateSaver';
import { BEA, CAL, GROUP, ME, message, person, T } from '../testing/fixtures';
import { outboxHarness } from '../testing/outboxHarness';
import { MESSAGE_OUTBOX_KEY } from './messageOutbox';

keepQuiet();
beforeEach(() => void vi.useFakeTimers({ now: T }));
afterEach(() => void vi.useRealTimers());

/** One that also stores its conversations. */
async function openTab(kv: Kv) {
  const tab = outboxHarness(kv);
  const historyStore = createHistoryStore({ kv, contactStore: createContactStore({ kv }), now: Date.now });
  await Promise.all([historyStore.loadContacts(), historyStore.loadDrafts()]);
  tab.store.set('conversations', await historyStore.loadConversations());
  tab.store.set('storedStateLoaded', true);
  Object.assign(tab.services.stateSaver, createStateSaver({ store: tab.store, historyStore }));
  return tab;
}

test('a text is stored before it is sent, and removed once the gateway has it', async () => {
  const kv = createMemoryKv();
  const { outbox, world, text, statuses } = outboxHarness(kv);
  const stored: number[] = [];
  world.accepts = async () => stored.push(await outbox.getPendingCount(BEA)) > 0;
  expect(await outbox.deliver(text(T))).toEqual({ outcome: 'sent' });
  expect([stored, await outbox.getPendingCount()]).toEqual([[1], 0]);
  expect(statuses()?.[0]).toBe('sent');
});

test('what was written offline leaves once, in order, also after a reload', async () => {
  const kv = createMemoryKv();
  const offline = outboxHarness(kv);
  offline.world.isOnline = false;
  // The page ended before anything else was stored of the last text.
  const ids = [T, T + 1, T + 2, T + 9];
  for (const id of ids) expect((await offline.outbox.deliver(offline.text(id))).outcome).toBe('parked');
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

test('a refused text is tried five times in the same envelope, by itself, with growing pauses', async () => {
  const { outbox, world, text, statuses } = outboxHarness();
  world.accepts = () => false;
  expect((await outbox.deliver(text(T))).outcome).toBe('parked');
  const times: number[] = [];
  world.accepts = () => times.push(Date.now() - T) < 0;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(times.map((ms) => Math.round(ms / 100) / 10)).toEqual([1, 2.8, 6, 11.9]);
  expect(new Set(world.envelopes.map(({ id }) => id)).size).toBe(1);
  expect(statuses()?.[0]).toBe('failed');
  expect(await outbox.getPendingCount()).toBe(0);
});

test('what a closed tab had no time to send leaves through another one', async () => {
  const kv = createMemoryKv();
  const [closed, other] = [outboxHarness(kv), outboxHarness(kv)];
  closed.world.encrypt = () => new Promise(() => {});
  void closed.outbox.deliver(closed.text(T));
  await vi.advanceTimersByTimeAsync(0);
  await other.outbox.wakeWhenDue();
  // The first tab may only be slow.
  expect(other.world.relayed).toEqual([]);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(other.world.relayed).toEqual([`text ${T}`]);
});

test('two tabs that send a text at the same moment do so in one envelope, which the gateway recognises', async () => {
  const kv = createMemoryKv();
  const [slow, other] = [outboxHarness(kv), outboxHarness(kv)];
  await other.outbox.deliver(other.text(T));
  let finish = () => {};
  slow.world.encrypt = () =>
    new Promise((sealed) => {
      finish = sealed;
    });
  const delivery = slow.outbox.deliver(slow.text(T + 1));
  await vi.advanceTimersByTimeAsync(0);
  other.world.accepts = () => new Promise(() => {});
  void other.outbox.flush();
  await vi.waitFor(() => expect(other.world.envelopes).toHaveLength(2), 60_000);
  finish();
  expect((await delivery).outcome).toBe('sent');
  expect(slow.world.envelopes).toEqual([other.world.envelopes[1]]);
});

test('no attempt counts while there is no connection, in a tab that sends through another one neither', async () => {
  const { outbox, world, store, text } = outboxHarness();
  const attempts = async () => (await outbox.getAll()).map((entry) => entry.attempts);
  store.set('isCryptoLeader', false);
  store.set('gatewayStatus', 'reconnect');
  world.accepts = () => false;
  await outbox.deliver(text(T));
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

test('a clock that is set back an hour does not keep a text waiting', async () => {
  const { outbox, world, text } = outboxHarness();
  world.encrypt = () => Promise.reject(new Error('not yet'));
  world.isOnline = false;
  await outbox.deliver(text(T));
  world.isOnline = true;
  expect(await outbox.flush()).toEqual({ sent: 0, failed: 0 });
  world.encrypt = async () => {};
  vi.setSystemTime(T - 3_600_000);
  expect(await outbox.flush()).toEqual({ sent: 1, failed: 0 });
});

test('what a fast clock numbered stands above its answer for its writer, too', async () => {
  const { outbox, store, world, text } = outboxHarness();
  const [asked, answered] = [T + 60_000, T + 10_000];
  store.set('conversations', { [BEA]: [message(asked, '', { isSelf: true, status: 'sending' })] });
  world.accepts = () => T + 5;
  await outbox.deliver(text(asked));
  store.set('conversations', (all) => appendMessages(all, BEA, message(answered, 'Yes', { takenAt: answered })));
  expect(store.get().conversations[BEA]?.map(({ id }) => id)).toEqual([asked, answered]);
});

const textOf = (body: string) => encodeRichMessage({ body, id: T });

/** A tab with one text of the user's, which is stored. */
async function writeText(kv: Kv, status: MessageStatus) {
  const tab = await openTab(kv);
  tab.world.isOnline = false;
  tab.store.set('conversations', { [BEA]: [message(T, textOf('at six'), { isSelf: true, status })] });
  await tab.services.stateSaver.save();
  return tab;
}

test.each(['before the text was written', 'after it was edited'])(
  'a text that was edited while it waited stands there once, as it left, though its page ended before it stored that: a tab opened %s',
  async (opened) => {
    const kv = createMemoryKv();
    const before = await openTab(kv);
    const closed = await writeText(kv, 'sending');
    await closed.outbox.deliver({ id: T, conversationId: BEA, isGroup: false, text: textOf('at six') });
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
  ['answered by a reaction', encodeReactionControl(T, '👍', ME), { reactions: [{ emoji: '👍', dids: [ME] }] }],
])(
  'a text that was %s right before its page ended is so in the tab that tells the others, too, though it had yet to hear of that text',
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

test('the time of a disappearing text begins when it leaves, and only once', async () => {
  const { outbox, store, world } = outboxHarness();
  const text = encodeRichMessage({ body: 'psst', id: T, expireAt: T + 30_000 });
  const row = message(T, text, { isSelf: true, status: 'sending', expireAt: T + 30_000 });
  store.set('conversations', { [BEA]: [row] });
  world.isOnline = false;
  await outbox.deliver({ id: T, conversationId: BEA, isGroup: false, text });
  vi.setSystemTime(T + 20_000);
  world.isOnline = true;
  world.accepts = () => false;
  await outbox.flush();
  world.accepts = () => true;
  await vi.advanceTimersByTimeAsync(5_000);
  expect(world.relayed.map((sent) => decodeEnvelope(sent).expireAt)).toEqual([T + 50_000, T + 50_000]);
  expect(store.get().conversations[BEA]).toMatchObject([
    { id: T, text: splitPassage(world.relayed[0]!).text, expireAt: T + 50_000 },
  ]);
});

test('what was handed into a dying line stands where its reader has it', async () => {
  const hour = 3_600_000;
  const cases: [what: string, takenAt: number, place: number, said?: Partial<ChatMessage>, againAt?: number][] = [
    ['only an hour later', T + hour, T + hour - 10_000],
    ['at once, though the answer was lost', T + 20, T],
    ['at once, though it was killed before it wrote that down', T + hour, T, { status: 'delivered' }],
    ['the same, and its reader spoke of a later one', T + hour, T, { reported: 'read' }],
    [
      'an hour later, of which a tab that closed heard nothing',
      T + hour,
      T + hour - 10_000,
      { status: 'read' },
      T + hour + 9,
    ],
    [
      'by a clock that ran ahead, though the page ended before it noted that',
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
    await outbox.deliver(text(T));
    store.set('conversations', (all) => ({ [BEA]: all[BEA]!.map((row) => ({ ...row, ...said })) }));
    vi.setSystemTime(againAt);
    world.accepts = () => {
      // Its reader may be faster than the gateway's answer.
      store.set('conversations', (all) => setOutgoingStatus(all, BEA, T, 'delivered'));
      return takenAt;
    };
    await outbox.resetAttempts();
    await outbox.flush();
    expect(shownAt(store.get().conversations[BEA]![0]!), what).toBe(place);
  }
});

test('a text that waited tells its readers its place, which does not depend on the times that the gateway names', async () => {
  for (const lateMs of [20, 4_000, 100_000]) {
    vi.setSystemTime(T);
    const { outbox, store, world, text } = outboxHarness();
    world.isOnline = false;
    await outbox.deliver({ ...text(T), text: encodeRichMessage({ id: T, body: 'hi' }) });
    vi.setSystemTime(T + 3_600_000);
    world.isOnline = true;
    world.accepts = () => Date.now() + lateMs;
    await outbox.flush();
    const { place } = splitPassage(world.relayed[0]!);
    expect([place, shownAt(store.get().conversations[BEA]!.find(({ id }) => id === T)!)]).toEqual([
      T + 3_595_000,
      T + 3_595_000,
    ]);
  }
});

test('what a new phone lacks leaves before a text that was just being encrypted', async () => {
  const { outbox, world, text } = outboxHarness();
  const written = (id: number) => ({ ...text(id), text: encodeRichMessage({ id, body: `${id - T}` }) });
  await outbox.deliver(written(T));
  let isOpen = false;
  world.encrypt = async () => {
    if (isOpen) return;
    isOpen = true;
    await outbox.sendAgain(BEA);
  };
  world.relayed.length = 0;
  await outbox.deliver(written(T + 1));
  await vi.advanceTimersByTimeAsync(5_000);
  expect(world.relayed.map((sent) => decodeEnvelope(sent).body)).toEqual(['0', '1']);
});

test('a text that was minutes in a dead line can no longer be changed, since a gateway that was restarted may have brought it before', async () => {
  for (const [waitsMs, isOpen] of [
    [60_000, true],
    [600_000, false],
  ] as const) {
    vi.setSystemTime(T);
    const { outbox, store, world, text } = outboxHarness();
    world.accepts = () => new Promise((accept) => setTimeout(() => accept(Date.now()), waitsMs));
    const sending = outbox.deliver(text(T));
    await vi.advanceTimersByTimeAsync(waitsMs + 1_000);
    expect((await sending).outcome).toBe('sent');
    const row = store.get().conversations[BEA]!.find(({ id }) => id === T)!;
    expect([canEdit(row, Date.now()), canRecall(row, Date.now())]).toEqual([isOpen, isOpen]);
  }
});

test('a row whose text waits nowhere is called failed after a minute, and can be sent again', async () => {
  const { outbox, world, text, statuses } = outboxHarness();
  world.isOnline = false;
  await outbox.deliver(text(T));
  await outbox.failLost();
  expect(statuses()?.slice(0, 2)).toEqual(['sending', 'sending']);
  vi.setSystemTime(T + 61_000);
  await outbox.failLost();
  expect(statuses()).toEqual(['failed', 'failed', 'failed', 'sending']);
});

test('a text never overtakes an earlier one of its conversation; others do not wait', async () => {
  const { outbox, world, text } = outboxHarness();
  world.accepts = (sent) => sent !== `text ${T}` || Date.now() > T;
  await outbox.deliver(text(T));
  expect((await outbox.deliver(text(T + 1))).outcome).toBe('parked');
  expect((await outbox.deliver({ ...text(T + 2), conversationId: CAL })).outcome).toBe('sent');
  vi.setSystemTime(T + 2_000);
  expect(await outbox.flush()).toEqual({ sent: 2, failed: 0 });
  expect(world.relayed).toEqual([T, T + 2, T, T + 1].map((id) => `text ${id}`));
});

test('without keys a text to a person fails at once; a group’s text waits, and so does one whose file was uploaded', async () => {
  const kv = createMemoryKv();
  const { outbox, services, world, text, statuses } = outboxHarness(kv);
  world.encrypt = () => Promise.reject(new Error('PEER_NO_KEYS'));
  const error = expect.objectContaining({ message: 'PEER_NO_KEYS' });
  expect(await outbox.deliver(text(T))).toEqual({ outcome: 'failed', error });
  expect([statuses()?.[0], await outbox.getPendingCount()]).toEqual(['failed', 0]);

  await kv.put(MEDIA_OUTBOX_KEY, { [T + 2]: { ...text(T + 2), attempts: 0, createdAt: T } });
  expect((await outbox.deliverUploaded(text(T + 2))).outcome).toBe('parked');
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
    conversationId: GROUP,
    isGroup: true,
    text: mentioning,
  };
  expect((await outbox.deliver(group)).outcome).toBe('parked');
  vi.setSystemTime(T + 2_000);
  expect(await outbox.flush()).toEqual({ sent: 1, failed: 0 });
  expect(buildGroupFanout).toHaveBeenLastCalledWith(GROUP, mentioning, { notify: true, mentionedDids: [CAL] });
});

test('an unsent message that waits never leaves, even when it is just being encrypted', async () => {
  const { outbox, world, text, store } = outboxHarness();
  const unsend = (id: number) => outbox.unsend(id, encodeRecallControl(id), () => {});
  world.isOnline = false;
  await outbox.deliver(text(T));
  expect(await unsend(T)).toBe(true);
  expect(await unsend(T)).toBe(false);

  world.isOnline = true;
  const taken: boolean[] = [];
  world.encrypt = async () => void taken.push(await unsend(T + 1));
  await outbox.deliver(text(T + 1));
  expect([taken, world.relayed]).toEqual([[true], []]);

  // This one may have arrived: the peer has to be told.
  world.encrypt = async () => {};
  world.accepts = () => false;
  await outbox.deliver(text(T + 2));
  expect([await unsend(T + 2), await outbox.getPendingCount()]).toEqual([false, 1]);
  const former = store.get().conversations[BEA]![2]!;
  const word = { id: T + 2.5, text: encodeRecallControl(T + 2), notify: false, former } as const;
  world.accepts = () => true;
  await outbox.deliver({ ...text(T + 2), ...word });
  expect([world.relayed.slice(1), await outbox.getPendingCount()]).toEqual([[word.text], 0]);
});

test('an edited message that waits leaves with its new text and its id', async () => {
  const { outbox, services, world, text } = outboxHarness();
  world.isOnline = false;
  const envelope = encodeRichMessage({ body: 'helo', id: T, expireAt: T + 9 });
  // At first while its row is being stored.
  vi.spyOn(services.stateSaver, 'save').mockImplementationOnce(async () => void (await outbox.rewrite(T, 'hallo', T)));
  await outbox.deliver({ ...text(T), text: envelope });
  expect(await outbox.rewrite(T, 'hello', T)).toBe(true);
  world.isOnline = true;
  // Edited again while it is being encrypted.
  world.encrypt = async (_did, sealing) => {
    if (decodeEnvelope(sealing).body === 'hello') await outbox.rewrite(T, 'hello!', T);
  };
  await outbox.flush();
  expect(world.relayed.map(decodeEnvelope)).toMatchObject([{ body: 'hello!', id: T, expireAt: T + 9 }]);
  expect(await outbox.rewrite(T, 'too late', T)).toBe(false);
});

test('control traffic wakes nobody and is not listed; a deleted conversation takes its texts along', async () => {
  const { outbox, world, text } = outboxHarness();
  world.isOnline = false;
  await outbox.deliver({ ...text(T), notify: false });
  await outbox.deliver(text(T + 1));
  await outbox.deliver({ ...text(T + 2), conversationId: CAL });
  expect((await outbox.getAll()).map(({ id }) => id)).toEqual([T + 1, T + 2]);
  await outbox.dropConversation(CAL.toUpperCase());
  world.isOnline = true;
  await outbox.flush();
  expect(world.envelopes.map(({ notify }) => notify)).toEqual([false, true]);
});

test('what others are told holds here as well, though the page ended before it stored that', async () => {
  const { outbox, store, world } = outboxHarness();
  store.set('contacts', [person(BEA, 'Bea')]);
  const shown: unknown[] = [];
  store.subscribe(() => shown.push(store.get().conversations[BEA]?.[1]?.reactions?.[0]?.emoji));
  const controls = [
    ...[encodeExpireControl(300, T + 8), encodeExpireControl(60, T + 7), encodeRecallControl(T)],
    ...[encodeReactionControl(T + 1, '👍', ME), encodeReactionControl(T + 1, '❤️', ME)],
    encodeEditControl(T + 2, 'new text', T + 9),
  ];
  for (const [i, text] of controls.entries())
    await outbox.enqueue({ id: T + 10 + i, conversationId: BEA, isGroup: false, text, notify: false });
  await outbox.flush();
  // The second reaction has taken the place of the first.
  expect(world.relayed).toEqual(controls.toSpliced(3, 1));
  expect(store.get().contacts[0]?.expireAfterSec).toBe(300);
  const [unsent, reactedTo, edited] = [...store.get().conversations[BEA]!].sort((a, b) => a.id - b.id);
  expect([unsent, edited]).toMatchObject([{ id: T, recalled: true }, { isEdited: true }]);
  expect(reactedTo?.reactions).toEqual([{ emoji: '❤️', dids: [ME] }]);
  expect(shown).not.toContain('👍');
});

test('a reaction that waited takes no place from the one that is just being stored', async () => {
  const { outbox, store, services } = outboxHarness();
  const signal = { conversationId: BEA, isGroup: false, notify: false } as const;
  await outbox.enqueue({ ...signal, id: T + 10, text: encodeReactionControl(T, '👍', ME) });
  const source = { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 };
  applyControl({ kind: 'react', msgId: T, author: ME, emoji: '❤️' }, source, { store, services });
  services.stateSaver.storeFirst = async (write) => {
    await new Promise((done) => setTimeout(done, 500));
    return write();
  };
  const leaving = outbox.deliver({ ...signal, id: T + 11, text: encodeReactionControl(T, '❤️', ME) });
  void outbox.flush();
  await vi.advanceTimersByTimeAsync(5_000);
  await leaving;
  expect(store.get().conversations[BEA]![0]!.reactions).toEqual([{ emoji: '❤️', dids: [ME] }]);
});

test('nor from one that is chosen while the outbox is being read', async () => {
  const kv = createMemoryKv();
  const { outbox, store, services, world } = outboxHarness(kv);
  const signal = { conversationId: BEA, isGroup: false, notify: false } as const;
  await outbox.enqueue({ ...signal, id: T + 10, text: encodeReactionControl(T, '👍', ME) });
  const { get } = kv;
  kv.get = async (key) => {
    const stored = await get(key);
    if (world.relayed.length) {
      kv.get = get;
      const source = { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 };
      applyControl({ kind: 'react', msgId: T, author: ME, emoji: '❤️' }, source, { store, services });
      await outbox.deliver({ ...signal, id: T + 11, text: encodeReactionControl(T, '❤️', ME) });
    }
    return stored;
  };
  await outbox.flush();
  expect(store.get().conversations[BEA]![0]!.reactions).toEqual([{ emoji: '❤️', dids: [ME] }]);
});

test('a timer that was chosen by a clock ahead of time gives way to a later one', async () => {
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

test('after a session began anew, what waits or is just being encrypted is so for the new one', async () => {
  const { outbox, world, text } = outboxHarness();
  world.accepts = () => false;
  await outbox.deliver(text(T));
  await outbox.forgetEnvelopes(BEA);
  world.accepts = () => true;
  await outbox.flush();
  expect(world.envelopes.splice(0).map(({ id }) => id)).toEqual(['envelope 1', 'envelope 2']);

  let finish = () => {};
  world.encrypt = () =>
    new Promise((sealed) => {
      finish = sealed;
    });
  const delivery = outbox.deliver(text(T + 1));
  await vi.advanceTimersByTimeAsync(0);
  await outbox.forgetEnvelopes(BEA);
  world.encrypt = async () => {};
  finish();
  await delivery;
  expect(world.envelopes.map(({ id }) => id)).toEqual(['envelope 4']);
});

test('so is what goes once more when its reader begins the new session', async () => {
  const { outbox, world, text } = outboxHarness();
  await outbox.deliver(text(T));
  world.envelopes.length = 0;
  let finish = () => {};
  world.encrypt = () =>
    new Promise((sealed) => {
      finish = sealed;
    });
  const delivery = outbox.sendMissing(BEA, [[0, T]]);
  await vi.advanceTimersByTimeAsync(0);
  await outbox.sendAgain(BEA);
  world.encrypt = async () => {};
  finish();
  await delivery;
  expect(world.envelopes.map(({ id }) => id)).toEqual(['envelope 3']);
});

test('a text that was on its way when its reader began a new session goes once more', async () => {
  const { outbox, world, text, statuses } = outboxHarness();
  let accept = (_word: true) => {};
  world.accepts = () => new Promise<true>((resolve) => (accept = resolve));
  const delivery = outbox.deliver(text(T));
  await vi.advanceTimersByTimeAsync(0);
  await outbox.forgetEnvelopes(BEA);
  world.accepts = () => true;
  accept(true);
  expect([(await delivery).outcome, statuses()?.[0]]).toEqual(['parked', 'sending']);
  await outbox.resetAttempts(T);
  await outbox.flush();
  expect(world.envelopes.map(({ id }) => id)).toEqual(['envelope 1', 'envelope 2']);
  expect(await outbox.getPendingCount()).toBe(0);
});

test('what a peer had not received waits again after their new session, first and in order, and no earlier word counts for it', async () => {
  const { outbox, services, world, text, statuses } = outboxHarness();
  const reported = (id: number) => services.peerSignals.applyPeerDelivered(BEA, id);
  await outbox.deliver(text(T));
  reported(T);
  await outbox.deliver(text(T + 1));
  await outbox.deliver(text(T + 2));
  world.isOnline = false;
  await outbox.deliver(text(T + 3));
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

test('what leaves once more goes in portions, and whoever keeps beginning new sessions has to say that the last one came', async () => {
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
  // Their app may not say it.
  expect(await left(50_000)).toBe(0);
  expect(await left(10_000)).toBe(30);
});

test('what was written since then leaves behind it, and stands below it on both sides', async () => {
  const { outbox, store, world, text } = outboxHarness();
  await outbox.deliver(text(T));
  vi.setSystemTime(T + 3_600_000);
  world.isOnline = false;
  const id = Date.now();
  const last = encodeRichMessage({ id, body: 'last' });
  const row = message(id, last, { isSelf: true, status: 'sending' });
  store.set('conversations', (all) => appendMessages(all, BEA, row));
  await outbox.deliver({ ...text(id), text: last });
  await outbox.sendAgain(BEA);
  const taken: number[] = [];
  // So slow that the outbox looks for what is due several times meanwhile.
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
  // Its reader may have had it since then.
  expect(shownAt(rows[0]!)).toBe(T);
});

test('texts whose page ended before it heard that they had left keep their order, though their reader speaks up between them', async () => {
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

test('a photo whose page ended when it had been uploaded, but its row was not stored, is there for its writer, too', async () => {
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

test('so does what another tab has just sent, though this one has yet to hear that it left', async () => {
  stubPage();
  onTestFinished(() => void vi.unstubAllGlobals());
  const kv = createMemoryKv();
  const [writer, leader] = [outboxHarness(kv), outboxHarness(kv)];
  const written = [T, T + 1].map((id) => encodeRichMessage({ id, body: 'hello' }));
  const stored = written.map((text, i) => message(T + i, text, { isSelf: true, status: 'sending' }));
  leader.store.set('conversations', {});
  leader.services.stateSaver.reread = async () => leader.store.set('conversations', { [BEA]: stored });
  for (const [i, text] of written.entries()) await writer.outbox.deliver({ ...writer.text(T + i), text });
  await leader.outbox.sendAgain(BEA);
  await vi.advanceTimersByTimeAsync(0);
  expect(leader.world.relayed.map((text) => splitPassage(text).text)).toEqual(written);
});

type World = ReturnType<typeof outboxHarness>['world'];
test.each<[how: string, world: Partial<World>, hasNewReader?: true]>([
  ['waits for a connection', { isOnline: false }],
  ['waits, also for a new phone of its reader,', { isOnline: false }, true],
  ['finds no room', { accepts: () => false }],
  ['is taken later than that', { accepts: () => T + 121_000 }],
])(
  'an unsend or edit that %s until readers refuse it is undone, and its writer told',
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
      await outbox.deliver({ ...job, former: message });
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
  ['into a line that is just dying', false, (world) => Object.assign(world, { accepts: () => new Promise(() => {}) })],
  ['without room at the gateway', true, (world) => Object.assign(world, { accepts: () => false })],
])('a change %s is marked as pending until others have it, and so is the next one', async (_how, isAtOnce, hinder) => {
  const kv = createMemoryKv();
  const { outbox, store, world } = outboxHarness(kv);
  const [former] = store.get().conversations[BEA]!;
  const common = { conversationId: BEA, isGroup: false, notify: false, former } as const;
  hinder(world);
  void outbox.deliver({ ...common, id: T + 8, text: encodeEditControl(T, 'better', T + 8) });
  await vi.advanceTimersByTimeAsync(100);
  expect(Boolean(store.get().conversations[BEA]![0]!.isChangeWaiting)).toBe(isAtOnce);
  await vi.advanceTimersByTimeAsync(3_000);
  await outbox.failLost();
  expect(store.get().conversations[BEA]![0]!.isChangeWaiting).toBe(true);

  void outbox.deliver({ ...common, id: T + 9, text: encodeRecallControl(T) });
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

  // Another tab marks it a moment too late.
  next.store.set('conversations', store.get().conversations);
  await next.outbox.failLost();
  expect(next.store.get().conversations[BEA]![0]!.isChangeWaiting).toBeUndefined();
});

test('an unsending that the gateway takes while it doubts its clock holds, as it does for the reader', async () => {
  const kv = createMemoryKv();
  const closed = outboxHarness(kv);
  closed.world.accepts = () => new Promise(() => {});
  void closed.outbox.deliver(closed.text(T));
  await vi.advanceTimersByTimeAsync(100);
  closed.outbox.stop();

  vi.setSystemTime(T + 8 * 3_600_000);
  const { outbox, store, services, world } = outboxHarness(kv);
  const [former] = store.get().conversations[BEA]!;
  const text = encodeRecallControl(T);
  const source = { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 };
  applyControl(parsePeerControl(text) as PeerControl, source, { store, services });
  await outbox.deliver({ id: T + 9, conversationId: BEA, isGroup: false, text, notify: false, former });
  await vi.advanceTimersByTimeAsync(5_000);
  expect([store.get().conversations[BEA]![0]!.recalled, world.toasts]).toEqual([true, []]);
});

test('nobody gets what waited for them who was blocked right before the page ended', async () => {
  const { outbox, store, world, text } = outboxHarness();
  for (const id of [T, T + 1]) await outbox.enqueue(text(id));
  store.set('blockedPeers', [{ did: BEA, name: 'Bea' }]);
  await outbox.flush();
  expect([world.relayed, await outbox.getPendingCount()]).toEqual([[], 0]);
});

test('whoever unsends a text too late hears so, also where its chat is gone by then', async () => {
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
  await outbox.deliver({ ...word, former });
  store.set('conversations', {});
  await outbox.dropConversation(BEA);
  await vi.advanceTimersByTimeAsync(130_000);
  world.isOnline = true;
  await outbox.flush();
  await vi.advanceTimersByTimeAsync(60_000);
  expect([world.toasts, await outbox.getPendingCount()]).toEqual([[translate('toast.recallTooLate')], 0]);
});

test('a word about later texts covers one whose receipt was lost, and none that had not left yet', async () => {
  const { outbox, store, world, text, statuses } = outboxHarness();
  const reportAll = () =>
    store.set('conversations', (all) => ({ [BEA]: all[BEA]!.map((row) => ({ ...row, reported: 'read' as const })) }));
  reportAll();
  world.accepts = () => false;
  await outbox.deliver(text(T));
  reportAll();
  world.accepts = () => true;
  vi.setSystemTime(T + 1_000);
  await outbox.flush();
  await outbox.deliver(text(T + 1));
  expect(statuses()?.slice(0, 2)).toEqual(['read', 'sent']);
});

test('what came too late to be unsent stays, though another tab undoes that in the same moment', async () => {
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

test('an unsending holds that reached the gateway right behind its text, which another tab had written before an outage', async () => {
  const { outbox, store, services, world } = outboxHarness();
  const [former] = store.get().conversations[BEA]!;
  const [text, takenAt] = [encodeRecallControl(T), T + 3_600_000];
  const source = { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 };
  applyControl(parsePeerControl(text) as PeerControl, source, { store, services });
  world.accepts = () => takenAt;
  // As the other tab files it by then.
  services.stateSaver.reread = async () => services.stateSaver.changeMessages([{ did: BEA, id: T, to: { takenAt } }]);
  await outbox.deliver({ id: T + 9, conversationId: BEA, isGroup: false, notify: false, text, former });
  expect(store.get().conversations[BEA]!.find(({ id }) => id === T)?.recalled).toBe(true);
});

test('nor is one too late whose text waited in a dead connection all the time, though the page ends right then', async () => {
  const kv = createMemoryKv();
  const { outbox, store, services, world, text } = outboxHarness(kv);
  const source = { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 };
  const recall = encodeRecallControl(T);
  const word = { id: T + 9, conversationId: BEA, isGroup: false, notify: false, text: recall } as const;
  const [former] = store.get().conversations[BEA]!;
  world.accepts = () => new Promise(() => {});
  void outbox.deliver(text(T));
  await vi.advanceTimersByTimeAsync(10);
  world.isOnline = false;
  applyControl(parsePeerControl(recall) as PeerControl, source, { store, services });
  await outbox.deliver({ ...word, former });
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
  ['has', 180_000, T],
  ['has', 600_000, T + 2_000],
  // It waited in the line, and so both came at once.
  ['got with the first word of it', 180_000, T + 180_000, undefined, true],
  ['never got', 180_000, undefined],
  ['never got', 600_000, undefined],
  // Its reader has said that they have it.
  ['forgot', 90_000_000, undefined, 'delivered' as const],
])(
  'whether a text can still be unsent that the gateway %s tells its answer, %i ms later, and the words go to nobody',
  async (_what, lateMs, takenAt, said?: 'delivered', isInTime = takenAt === undefined && !said) => {
    const { outbox, store, services, world, text } = outboxHarness();
    const rows = () => store.get().conversations[BEA]!;
    const [[former], recall] = [rows(), encodeRecallControl(T)];
    const encryptedEnvelope = { id: 'of the text' } as CipherEnvelope;
    await outbox.enqueue({ ...text(T), state: { name: 'sealed', envelope: encryptedEnvelope } });
    world.isOnline = false;
    const source = { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 };
    applyControl(parsePeerControl(recall) as PeerControl, source, { store, services });
    await outbox.deliver({ id: T + 9, conversationId: BEA, isGroup: false, notify: false, text: recall, former });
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
    // Where its readers have it.
    if (takenAt) expect(shownAt(row)).toBe(Math.max(T, takenAt - 5_000));
    expect(await outbox.getPendingCount()).toBe(0);
  },
);

test('a text that waited for an hour can be unsent right after it left, though its answer and the gateway’s memory are lost', async () => {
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
  await outbox.deliver({ id: T + 9, conversationId: BEA, isGroup: false, notify: false, text: recall, former });
  await vi.advanceTimersByTimeAsync(60_000);
  expect([store.get().conversations[BEA]![0]!.recalled, world.relayed.length]).toEqual([true, 2]);
});

test.each([
  ['got, though its answer was lost', 3],
  ['has confirmed', 1],
])(
  'a text that the gateway %s, and that was unsent too late, leaves for its reader’s new session',
  async (what, times) => {
    const { outbox, store, services, world, text } = outboxHarness();
    const isConfirmed = what === 'has confirmed';
    if (isConfirmed) store.set('conversations', (all) => setOutgoingStatus(all, BEA, T, 'sent'));
    else await outbox.enqueue({ ...text(T), state: { name: 'sealed', envelope: { id: 'first' } as CipherEnvelope } });
    const [[former], recall] = [store.get().conversations[BEA]!, encodeRecallControl(T)];
    world.isOnline = false;
    const source = { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 };
    applyControl(parsePeerControl(recall) as PeerControl, source, { store, services });
    await outbox.deliver({ id: T + 9, conversationId: BEA, isGroup: false, notify: false, text: recall, former });
    await vi.advanceTimersByTimeAsync(600_000);
    world.isOnline = true;
    world.accepts = () => (world.envelopes.at(-1)!.id === 'first' ? T + 20 : Date.now());
    await outbox.sendAgain(BEA);
    await vi.advanceTimersByTimeAsync(60_000);
    expect(store.get().conversations[BEA]![0]).toMatchObject({ recalled: undefined, status: 'sent' });
    expect(decodeEnvelope(world.relayed.at(-1)!).body).toBe(decodeEnvelope(text(T).text).body);
    expect([world.relayed.length, await outbox.getPendingCount()]).toEqual([times, 0]);
  },
);

test.each([
  ['in time', T + 20, 1],
  ['too late', T + 3_600_000, 2],
])(
  'an edit from a tab that had yet to hear of an unsending leaves only if that came too late: %s',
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

test('a text stays unsent where one copy of the word came in time, though its answer was lost and the reader began a new session', async () => {
  for (const [firstTakenAt, isDoubted] of [[T + 20], [undefined], [undefined, true]] as const) {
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
    world.accepts = () => (isFirst() ? firstTakenAt : isDoubted) || Date.now();
    await outbox.sendAgain(BEA);
    await vi.advanceTimersByTimeAsync(60_000);
    expect(Boolean(store.get().conversations[BEA]![0]!.recalled)).toBe(Boolean(firstTakenAt ?? isDoubted));
    // The new session can read it, too.
    expect([isFirst(), await outbox.getPendingCount()]).toEqual([false, 0]);
  }
});

test('what is undone leaves the last words that the others have, though another tab had written these a moment before', async () => {
  const { outbox, store, services, world } = outboxHarness();
  const rows = () => store.get().conversations[BEA]!;
  const source = { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 };
  const [former] = rows();
  const words = [encodeEditControl(T, 'better', T + 10), encodeRecallControl(T)];
  for (const [i, text] of words.entries()) {
    const word = { id: T + 10 + i, conversationId: BEA, isGroup: false, notify: false, text, former } as const;
    // The page ended when the first one was on its way.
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
  ['unsent', 'too late, after a page that ended before it stored that'],
  ['edited once more', 'in time'],
  ['edited once more', 'too late'],
  ['edited once more', 'too late, after a page that ended before it stored that'],
] as const)(
  'an edit that never left stays here when its message is %s, and if that comes %s, both sides have the same words',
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
      await outbox.deliver({ id: T + 10 + i, conversationId: BEA, isGroup: false, notify: false, text, former });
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

test('a text stays unsent that two tabs have unsent, though the second word comes too late', async () => {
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
  'edits that came too late one after another leave the first words, though one is undone %i ms later',
  async (slowness) => {
    const { outbox, store, services, world } = outboxHarness();
    const row = () => store.get().conversations[BEA]![0]!;
    const former = row();
    for (const [i, body] of ['better', 'best'].entries()) {
      const text = encodeEditControl(T, body, T + 10 + i);
      const word = { id: T + 10 + i, conversationId: BEA, isGroup: false, notify: false, text, former: row() } as const;
      // The page ended when the first one was on its way.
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

test('what speaks of a text that was written a moment ago leaves behind it, though that takes longer to encrypt', async () => {
  const { outbox, world, text } = outboxHarness();
  world.encrypt = async (_did, sent) => {
    if (sent === text(T).text) await new Promise((done) => setTimeout(done, 500));
  };
  const reaction = encodeReactionControl(T, '❤️', ME);
  const leaving = [outbox.deliver(text(T)), outbox.deliver({ ...text(T + 9), text: reaction, notify: false })];
  await vi.advanceTimersByTimeAsync(1_000);
  expect(await Promise.all(leaving)).toEqual([{ outcome: 'sent' }, { outcome: 'sent' }]);
  expect(world.relayed).toEqual([text(T).text, reaction]);
});

test.each<[what: string, before: string | undefined, word: string]>([
  ['a reaction arrives after its text', undefined, encodeReactionControl(T, '❤️', ME)],
  ['an edit arrives after its text', undefined, encodeEditControl(T, 'new text', T + 9)],
  ['the last reaction arrives last', encodeReactionControl(T, '👍', BEA), encodeReactionControl(T, '❤️', BEA)],
])('%s, though the connection fails for a moment just before it leaves', async (_what, before, word) => {
  const { outbox, world, text } = outboxHarness();
  const taken: string[] = [];
  world.accepts = (sent) => {
    if (world.relayed.length === 1) return false;
    taken.push(sent);
    return true;
  };
  void outbox.deliver(before ? { ...text(T + 8), text: before, notify: false } : text(T));
  void outbox.deliver({ ...text(T + 9), text: word, notify: false });
  await vi.advanceTimersByTimeAsync(5_000);
  expect(taken).toEqual(before ? [word] : [text(T).text, word]);
});

test('what is written while an earlier text leaves after an outage stays behind it', async () => {
  const { outbox, world, text } = outboxHarness();
  await outbox.enqueue(text(T));
  world.encrypt = async (_did, sent) => {
    if (sent !== text(T).text) return;
    void outbox.deliver(text(T + 1));
    await new Promise((done) => setTimeout(done, 300));
  };
  void outbox.flush();
  await vi.advanceTimersByTimeAsync(5_000);
  expect(world.relayed).toEqual([text(T).text, text(T + 1).text]);
});

test('a reaction waits for its photo, between whichever two looks that goes from the uploads to the outbox', async () => {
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

test('an unsend holds whose message is ahead of the gateway’s clock', async () => {
  const { outbox, store, services, world } = outboxHarness();
  world.accepts = () => T - 5_000;
  const [former] = store.get().conversations[BEA]!;
  const source = { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 };
  applyControl({ kind: 'recall', msgId: T }, source, { store, services });
  await outbox.deliver({
    ...{ id: T + 9, conversationId: BEA, isGroup: false, notify: false },
    ...{ text: encodeRecallControl(T), former },
  });
  expect([store.get().conversations[BEA]![0]!.recalled, world.toasts]).toEqual([true, []]);
});

test('a timer is never given up, and holds up no texts for ever', async () => {
  const { outbox, world, text, statuses } = outboxHarness();
  const timer = encodeExpireControl(60, T);
  world.accepts = (sent) => sent !== timer;
  await outbox.deliver({ ...text(T + 9), text: timer, notify: false });
  expect(await outbox.deliver(text(T))).toMatchObject({ outcome: 'parked' });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(statuses()?.[0]).toBe('sent');
  world.accepts = () => true;
  await vi.advanceTimersByTimeAsync(600_000);
  expect(world.envelopes.at(-1)).toMatchObject({ text: timer, notify: false, service: true });
  expect(await outbox.getPendingCount()).toBe(0);
});
