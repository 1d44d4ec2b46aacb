import { expect, onTestFinished, test, vi } from 'vitest';
import { createClock, wasDoubted } from '../../server/clock';
import { stubPage } from '../device/testing/stubPage';
import { createSharedClock } from '../foundation/clock';
import { encodePeerOfflineControl } from '../protocol/controlMessage';
import { decodeEnvelope, encodeRichMessage, MAX_UNCORRECTED_MESSAGE_TIME_ERROR_MS } from '../protocol/messageEnvelope';
import { applyControl } from './controlKinds';
import { messagesOf } from './conversations';
import { correctFutureTimes } from './correctFutureTimes';
import { shownAt } from './messageOrder';
import { deleteOverdue, sweepExpired, withOverdue } from './overdue';
import { createInboundMessages } from './receiving/inboundMessages';
import { systemRow } from './systemRow';
import { BEA, CAL, ME, message, messagingStore, T } from './testing/fixtures';

const DAY = 86_400_000;
const talk = {
  [BEA]: [
    message(T),
    message(T + 1, 'brief', { expireAt: T + DAY }),
    message(T + 2, 'long', { expireAt: T + 7 * DAY }),
  ],
  [CAL]: [message(T)],
};

test("a message that has expired only by the device's clock is hidden, and comes back if the gateway's time disagrees", () => {
  const store = messagingStore({ conversations: talk });
  sweepExpired(store, T + 2 * DAY, false);
  const { conversations, overdue } = store.get();
  expect(conversations[BEA]?.map(({ text }) => text)).toEqual([`text ${T}`, 'long']);
  expect(conversations[CAL]).toBe(talk[CAL]);
  expect(withOverdue(conversations, overdue)).toEqual(talk);
  sweepExpired(store, T + 2 * DAY, false);
  expect(store.get().conversations).toBe(conversations);

  sweepExpired(store, T + 5, true);
  expect(store.get()).toMatchObject({ conversations: talk, overdue: {} });
  sweepExpired(store, T + 2 * DAY, true);
  expect(store.get()).toMatchObject({ conversations, overdue: {} });
});

test('a hidden disappearing message is deleted once its time is certainly over, although the gateway doubts its clock', () => {
  const store = messagingStore({ conversations: talk });
  sweepExpired(store, T + 8 * DAY, false);
  deleteOverdue(store, (end) => end <= T + 2 * DAY);
  expect(store.get().overdue[BEA]?.map(({ text }) => text)).toEqual(['long']);
});

test('the notice that an offline friend gets a message later is removed when that message is unsent or has expired', () => {
  const notice = systemRow(BEA, T + 2, encodePeerOfflineControl('Bea'));
  const sent = (id: number, expireAt?: number) => message(id, `text ${id}`, { isSelf: true, status: 'sent', expireAt });
  const store = messagingStore({ conversations: { [BEA]: [sent(T, T + DAY), sent(T + 1), notice] } });
  const isSaid = () => messagesOf(store.get().conversations, BEA).includes(notice);
  const unsend = (msgId: number) =>
    applyControl(
      { kind: 'recall', msgId },
      { threadDid: BEA, actorDid: ME, isSelf: true, rowId: 0 },
      { store, services: {} as never },
    );
  unsend(T + 1);
  expect(isSaid()).toBe(true);
  sweepExpired(store, T + 2 * DAY, true);
  expect(isSaid()).toBe(false);

  store.set('conversations', { [BEA]: [sent(T), notice] });
  unsend(T);
  expect(isSaid()).toBe(false);
});

const HOUR_MS = 3_600_000;

test('a disappearing message that arrived while the clock was days ahead still lasts as long as its writer chose', () => {
  const ahead = message(T + 3 * DAY, 'an hour', { expireAt: T + 3 * DAY + HOUR_MS });
  const store = messagingStore({ conversations: { [BEA]: [message(T, 'a day', { expireAt: T + DAY }), ahead] } });
  for (const now of [T + 5, T + HOUR_MS / 2])
    correctFutureTimes(store, { stateSaver: {} as never }, { now: () => now });
  expect(messagesOf(store.get().conversations, BEA).map(({ expireAt }) => expireAt)).toEqual([
    T + DAY,
    T + 5 + HOUR_MS,
  ]);
});

/**
 * By how many days the gateway's clock is wrong in each phase of the test. The order contains every change from one of these values to
 * another.
 */
const GATEWAY_CLOCK_ERRORS_IN_DAYS = [0, 40, 0, -40, 40, -40, 0];

const devices: [what: string, aheadMs: number, startsAnew?: true][] = [
  ['right', 0],
  ['right, with a reload at each change', 0, true],
  ['five days behind', -5 * DAY],
  ['five days behind, with a reload at each change', -5 * DAY, true],
  ['a year ahead', 365 * DAY],
];
test.each(devices)(
  "disappearing messages last exactly as long as chosen while the gateway's clock is 40 days ahead or behind and the device's own is %s",
  (_, deviceIsAheadMs, startsAnew) => {
    stubPage();
    vi.useFakeTimers({ now: T + deviceIsAheadMs });
    onTestFinished(() => {
      vi.useRealTimers();
      vi.unstubAllGlobals();
    });
    const time = () => Date.now() - deviceIsAheadMs;
    let wrongByMs = 0;
    const gateway = createClock(() => time() + wrongByMs);
    const store = messagingStore();
    const nothing = () => {};
    const services = {
      otherTabs: { post: nothing, postRead: nothing },
      mediaFiles: { forget: async () => undefined },
      receipts: { arrived: nothing, follow: nothing, refuse: nothing, wasRead: () => false, wasRefused: () => false },
      unread: { bumpUnread: nothing, maybeSendReceiptForThread: nothing },
    };
    let clock = createSharedClock();
    function open() {
      clock = createSharedClock();
      onTestFinished(clock.onKnown(() => correctFutureTimes(store, { stateSaver: {} as never }, clock)));
    }
    open();

    type SentMessage = { text: string; body: string; takenAt: number; writtenAt: number; endsAt: number };
    const unread: SentMessage[][] = GATEWAY_CLOCK_ERRORS_IN_DAYS.map(() => []);
    const known = new Map<string, Pick<SentMessage, 'writtenAt' | 'endsAt'>>();
    let count = 0;

    const write = (body: string, lastsMs: number): SentMessage => ({
      text: encodeRichMessage({ body, id: clock.now() + ++count, expireAt: clock.now() + lastsMs }),
      ...{ body, takenAt: gateway.mailTime(), writtenAt: time(), endsAt: time() + lastsMs },
    });
    function read({ text, body, takenAt, writtenAt, endsAt }: SentMessage) {
      const inbound = createInboundMessages({ store, services, now: clock.now, clock });
      const delivery = { envelope: {} as never, relayed_at: takenAt, is_doubted: wasDoubted(takenAt) || undefined };
      const relayedAt = takenAt > clock.now() + MAX_UNCORRECTED_MESSAGE_TIME_ERROR_MS ? clock.now() : takenAt;
      inbound.add(text, { delivery, senderDid: BEA, threadDid: BEA, fromMe: false, relayedAt });
      inbound.flush();
      known.set(body, { writtenAt, endsAt });
    }
    /** Checks that each message is shown until it expires, at the place that fits the time at which it was written. */
    function look(phase: string) {
      sweepExpired(store, clock.now(), clock.isSure());
      const rows = messagesOf(store.get().conversations, BEA);
      const places = new Map(rows.map((row) => [decodeEnvelope(row.text).body, shownAt(row)]));
      for (const [body, { writtenAt, endsAt }] of known) {
        expect(places.has(body), `${body}, ${phase}`).toBe(time() < endsAt);
        if (places.has(body))
          expect(Math.abs(places.get(body)! - writtenAt), `${body}, ${phase}`).toBeLessThan(HOUR_MS);
      }
    }

    for (const [i, days] of GATEWAY_CLOCK_ERRORS_IN_DAYS.entries()) {
      const phase = `phase ${i}, ${days} days`;
      wrongByMs = days * DAY;
      if (startsAnew) open();
      // This message was written by a person whose app does not know the gateway's new time yet.
      const early = i ? [write(`on the way into ${phase}`, DAY)] : [];
      clock.ask()(gateway.tell());
      for (const sent of [...early, ...unread[i]!]) read(sent);
      look(phase);
      for (const [name, ms] of Object.entries({ minute: 60_000, day: DAY, month: 30 * DAY })) {
        read(write(`${phase}: ${name}`, ms));
        // Write a copy of this message for each later phase of the test. The reader receives it only in that phase, as if they had been
        // offline until then.
        for (let next = i + 1; next < GATEWAY_CLOCK_ERRORS_IN_DAYS.length; next++)
          unread[next]!.push(write(`${phase}: ${name}, read in phase ${next}`, ms));
      }
      for (let hour = 0; hour < 3; hour++) {
        vi.advanceTimersByTime(HOUR_MS);
        clock.ask()(gateway.tell());
        look(phase);
      }
    }
    for (let day = 0; day < 32; day++) {
      vi.advanceTimersByTime(DAY);
      clock.ask()(gateway.tell());
      look(`day ${day}`);
    }
    expect(messagesOf(store.get().conversations, BEA)).toEqual([]);
  },
);
