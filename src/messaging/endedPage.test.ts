/**
 * A page closes while its user changes a message. Another tab, or the next start of the app, has to continue from what was stored until
 * then.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { Kv } from '../device/kv';
import { createMemoryKv } from '../device/testing/memoryKv';
import type { ChatMessage } from '../foundation/records';
import type { Accepted } from '../gateway/connectionRequest';
import { keepQuiet } from '../gateway/testing/quiet';
import { parsePeerControl } from '../protocol/controlMessage';
import { clampMessageId, decodeEnvelope, encodeRichMessage } from '../protocol/messageEnvelope';
import { createMessageActions } from '../thread/row/messageActions';
import type { Arrival } from './arrival';
import { applyControl, kindOf } from './controlKinds';
import { createMessageClock } from './messageClock';
import { placeMessages } from './placeMessages';
import { createSendControl } from './sending/sendControl';
import { createContactStore } from './stored/contactStore';
import { createHistoryStore } from './stored/historyStore';
import { createStateSaver } from './stored/stateSaver';
import { BEA, ME, message, messagingStore, ownSignals, person, T } from './testing/fixtures';
import { outboxHarness } from './testing/outboxHarness';

keepQuiet();
beforeEach(() => {
  vi.useFakeTimers({ now: T });
  // These tests fill the disk on purpose, which logs errors.
  vi.spyOn(console, 'error').mockReturnValue();
});
afterEach(() => void vi.useRealTimers());

const settle = () => vi.advanceTimersByTimeAsync(20);

/**
 * Simulates a page that closes after it has written to the disk `writes` times. While the disk is full, writes fail and are not counted.
 */
function untilEnd(disk: Kv) {
  const page = { writes: Number.POSITIVE_INFINITY, isFull: false };
  const guard =
    <A extends unknown[], R>(run: (...given: A) => Promise<R>) =>
    async (...given: A): Promise<R> => {
      if (page.isFull) throw new DOMException('full', 'QuotaExceededError');
      if (page.writes-- <= 0) return new Promise<R>(() => {});
      return run(...given);
    };
  const kv: Kv = { ...disk, updateMany: guard(disk.updateMany), put: guard(disk.put) };
  return { page, kv };
}

async function openTab(disk: Kv) {
  const { page, kv } = untilEnd(disk);
  const tab = outboxHarness(kv);
  const { store, services, outbox, world } = tab;
  const { crypto: worker } = services.session;
  const { encrypt } = worker;
  // Give each envelope an id that no other tab uses, because the simulated gateway takes envelopes with the same id for copies of one.
  worker.encrypt = (did, text, bundle, id = crypto.randomUUID()) => encrypt(did, text, bundle, id);
  const historyStore = createHistoryStore({ kv, contactStore: createContactStore({ kv }), now: Date.now });
  await Promise.all([historyStore.loadContacts(), historyStore.loadDrafts()]);
  store.set('contacts', [person(BEA, 'Bea')]);
  store.set('conversations', await historyStore.loadConversations());
  store.set('storedStateLoaded', true);
  Object.assign(services.stateSaver, createStateSaver({ store, historyStore }));
  const nextMessageId = createMessageClock(Date.now);
  const all = { ...services, messageOutbox: outbox };
  const sendControl = createSendControl({ store, services: all as never, nextMessageId, now: Date.now });
  const actions = createMessageActions({ store, services: { ...all, sendControl } as never, now: Date.now });
  return { ...tab, world, page, actions, save: services.stateSaver.save };
}

/** A gateway that recognises a repeated envelope by its id. */
function createGateway() {
  const taken = new Map<string, { at: number; text: string }>();
  return {
    take({ world }: Tab, isAnswering = true): Accepted | Promise<Accepted> {
      const { id, text } = world.envelopes.at(-1) as { id?: string; text?: string };
      const envelope = taken.get(id!) ?? { at: Date.now(), text: text! };
      taken.set(id!, envelope);
      return isAnswering ? envelope.at : new Promise(() => {});
    },

    /** The conversation as the friend's app shows it after receiving everything. */
    read(): readonly ChatMessage[] {
      const store = messagingStore({ myIdentity: { did: BEA, nickname: 'Bea', createdAt: 0 } });
      for (const { at, text } of taken.values()) {
        const control = parsePeerControl(text);
        const { id: claimedId } = decodeEnvelope(text);
        const row = message(clampMessageId(claimedId, at), text, { claimedId, senderDid: ME });
        if (!control) store.set('conversations', (all) => placeMessages(all, ME, [row]));
        if (!control || !('msgId' in control)) continue;
        const { from } = kindOf(control);
        const arrival = { delivery: {}, senderDid: ME, threadDid: ME, relayedAt: at } as Arrival;
        if (typeof from === 'function' && !from(control, arrival, store.get())) continue;
        const source = { threadDid: ME, actorDid: ME, isSelf: false, rowId: at };
        applyControl(control, source, { store, services: ownSignals(store) });
      }
      return store.get().conversations[ME] ?? [];
    },
  };
}

const said = (thread: readonly ChatMessage[]) =>
  thread
    .filter(({ recalled }) => !recalled)
    .map(({ text, reactions = [] }) => [decodeEnvelope(text).body, ...reactions.map(({ emoji }) => emoji)].join(' '));

const ways = {
  'waits to be sent': { isOnline: false, answers: true },
  'was sent but not confirmed by the gateway': { isOnline: true, answers: false },
  'was sent': { isOnline: true, answers: true },
};
type Tab = Awaited<ReturnType<typeof openTab>>;
const changes: Record<string, (tab: Tab, row: ChatMessage) => Promise<void>> = {
  edited: ({ actions }, row) => actions.sendEdit(BEA, row.id, 'at seven'),
  unsent: ({ actions }, row) => actions.sendRecall(BEA, row),
  'reacted to': ({ actions }, row) => actions.sendReaction(BEA, row.id, '👍'),
};
const moments = [false, true].flatMap((isFull) =>
  [0, 8].flatMap((hours) => Array.from({ length: 8 }, (_, writes) => ({ writes, isFull, hours }))),
);
const cases = Object.keys(ways).flatMap((way) =>
  Object.keys(changes).flatMap((change) =>
    ['a tab that has loaded the message', 'a tab that has not loaded the message', 'the next start'].map(
      (next) => [way, change, next] as const,
    ),
  ),
);

test.each(cases)(
  'a changed message looks the same to both people, even if the page closes at any moment during the change: a message that %s is %s, and %s finishes the work',
  async (way, change, next) => {
    for (const { writes, isFull, hours } of moments) {
      const when = `after ${writes} writes${isFull ? ', for which there was no room at first' : ''}; ${hours} hours later`;
      vi.setSystemTime(T);
      const disk = createMemoryKv();
      const beside = await openTab(disk);
      const tab = await openTab(disk);
      const { isOnline, answers } = ways[way as keyof typeof ways];
      const gateway = createGateway();
      Object.assign(tab.world, { isOnline, accepts: () => gateway.take(tab, answers) });
      const text = encodeRichMessage({ id: T, body: 'at six' });
      tab.store.set('conversations', { [BEA]: [message(T, text, { isSelf: true, status: 'sending' })] });
      void tab.outbox.sendNew({ id: T, conversationId: BEA, isGroup: false, text });
      await settle();
      await tab.save();
      if (next === 'a tab that has loaded the message') await beside.services.stateSaver.reread([BEA]);

      Object.assign(tab.page, { writes, isFull });
      void changes[change]!(tab, tab.store.get().conversations[BEA]![0]!);
      await settle();
      void tab.save();
      if (isFull) {
        tab.page.isFull = false;
        // After a failed write to a full disk, the app tries again after five seconds.
        await vi.advanceTimersByTimeAsync(6_000);
      }
      await settle();
      tab.page.writes = 0;
      tab.world.isOnline = false;

      vi.setSystemTime(Date.now() + hours * 3_600_000);
      const other = next === 'the next start' ? await openTab(disk) : beside;
      other.world.accepts = () => gateway.take(other);
      for (let i = 0; i < 3; i++) {
        await vi.advanceTimersByTimeAsync(5_000);
        await other.outbox.flush();
      }
      await other.save();
      const { store } = await openTab(disk);
      const mine = store.get().conversations[BEA]!;
      expect(said(mine), when).toEqual(said(gateway.read()));
      // If an unsending reaches the gateway hours after the message, readers ignore it. So the writer's app shows the message again. It
      // cannot tell whether the reader has the message, so the status may differ from "sent".
      const isKnown = ({ recalled, status }: ChatMessage) => recalled || status === 'sent' || hours > 0;
      expect(mine.every(isKnown), when).toBe(true);
    }
  },
);

test.each(['edited', 'unsent'])(
  'if a message is %s in an offline tab and the gateway gets this after the time limit, both people still see an edit that another tab had sent in time',
  async (change) => {
    const disk = createMemoryKv();
    const tab = await openTab(disk);
    const gateway = createGateway();
    tab.world.accepts = () => gateway.take(tab);
    const text = encodeRichMessage({ id: T, body: 'at six' });
    tab.store.set('conversations', { [BEA]: [message(T, text, { isSelf: true, status: 'sending' })] });
    await tab.outbox.sendNew({ id: T, conversationId: BEA, isGroup: false, text });
    const beside = await openTab(disk);
    beside.world.accepts = () => gateway.take(beside);
    const row = beside.store.get().conversations[BEA]![0]!;
    await tab.actions.sendEdit(BEA, T, 'at eight');

    beside.world.isOnline = false;
    await changes[change]!(beside, row);
    vi.setSystemTime(Date.now() + 180_000);
    beside.world.isOnline = true;
    await beside.outbox.flush();
    expect(said(beside.store.get().conversations[BEA]!)).toEqual(['at eight']);
    expect(said(gateway.read())).toEqual(['at eight']);
  },
);

test('a message that is unsent while it waits to be sent stays unsent, whatever random id the unsending gets', async () => {
  const random = vi.spyOn(Math, 'random');
  onTestFinished(() => void random.mockRestore());
  for (const drawn of [0, 1 - 2 ** -53]) {
    random.mockReturnValue(drawn);
    const disk = createMemoryKv();
    const tab = await openTab(disk);
    const text = encodeRichMessage({ id: T, body: 'at six' });
    tab.store.set('conversations', { [BEA]: [message(T, text, { isSelf: true, status: 'sending' })] });
    tab.world.isOnline = false;
    void tab.outbox.sendNew({ id: T, conversationId: BEA, isGroup: false, text });
    await settle();
    // The page closes after the message and its unsending are stored, and before the changed message is.
    tab.page.writes = 2;
    void tab.actions.sendRecall(BEA, tab.store.get().conversations[BEA]![0]!);
    await settle();
    expect((await tab.outbox.getAll()).map(({ id }) => id)).toEqual([]);
    const next = await openTab(disk);
    next.world.accepts = () => Date.now();
    await next.outbox.flush();
    await next.save();
    expect(said(next.store.get().conversations[BEA]!)).toEqual([]);
  }
});

test('both people see a reaction, although the page closed right after it and another tab then saved an older state', async () => {
  const disk = createMemoryKv();
  const beside = await openTab(disk);
  const tab = await openTab(disk);
  tab.store.set('conversations', {
    [BEA]: [message(T, encodeRichMessage({ id: T, body: 'at six' }), { senderDid: BEA })],
  });
  await tab.save();
  // The page closes after the reaction's signal is stored, and before the changed message is.
  tab.page.writes = 1;
  void tab.actions.sendReaction(BEA, T, '👍');
  tab.world.isOnline = false;
  await settle();

  beside.world.accepts = () => Date.now();
  const text = encodeRichMessage({ id: T + 50, body: 'see you' });
  await beside.outbox.sendNew({ id: T + 50, conversationId: BEA, isGroup: false, text });
  await beside.save();
  expect(beside.world.relayed).toHaveLength(2);
  expect(said((await openTab(disk)).store.get().conversations[BEA]!)).toEqual(['at six 👍']);
});
