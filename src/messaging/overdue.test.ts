import { expect, onTestFinished, test, vi } from 'vitest';
import { stubPage } from '../device/testing/stubPage';
import { createSharedClock, type GatewayTime } from '../foundation/clock';
import { hasExpired } from '../foundation/expiry';
import { encodePeerOfflineControl } from '../protocol/controlMessage';
import { decodeEnvelope, encodeRichMessage } from '../protocol/messageEnvelope';
import { applyControl } from './controlKinds';
import { messagesOf } from './conversations';
import { correctFuture } from './correctFuture';
import { sweepExpired, withOverdue } from './overdue';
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

test('what is over by the device’s clock alone leaves the screen, and comes back when the gateway says otherwise', () => {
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

test('nobody who is away is said to get a text later that was unsent, or has gone by then', () => {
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

const HOUR = 3_600_000;
/** By so much the gateway's clock is wrong, one after the other: each may follow on each. */
const WRONG_DAYS = [0, 40, 0, -40, 40, -40, 0];

const devices: [what: string, aheadMs: number, isSilent?: true][] = [
  ['right', 0],
  ['right, and the gateway tells of no jump', 0, true],
  ['five days behind', -5 * DAY],
  ['a year ahead', 365 * DAY],
];
test.each(devices)(
  'while the gateway’s clock is 40 days ahead, or behind, each text goes in its time and none before. The device’s own is %s',
  (_, deviceIsAheadMs, isSilent) => {
    stubPage();
    vi.useFakeTimers({ now: T + deviceIsAheadMs });
    onTestFinished(() => {
      vi.useRealTimers();
      vi.unstubAllGlobals();
    });
    const time = () => Date.now() - deviceIsAheadMs;
    const wrongBy = (ms: number): GatewayTime => {
      const ts = time() + ms;
      if (isSilent) return { ts };
      return ms < 0 ? { ts, earliest: ts, latest: time() } : { ts, earliest: time() };
    };
    const store = messagingStore();
    const clock = createSharedClock();
    onTestFinished(clock.onKnown(() => correctFuture(store, { stateSaver: {} as never }, clock)));

    type Letter = { body: string; id: number; expireAt: number; takenAt: number; lastsMs: number; writtenAt: number };
    const unread: Letter[][] = WRONG_DAYS.map(() => []);
    const ends = new Map<string, { from: number; to: number }>();

    /** `isUnaware`: by an app that knows nothing of jumps. */
    function write(body: string, lastsMs: number, takenAt: number, isUnaware = false): Letter {
      const { now, steady } = clock.moment();
      const expireAt = (isUnaware ? now : Math.max(now, steady)) + lastsMs;
      return { body, id: now, expireAt, takenAt, lastsMs, writtenAt: time() };
    }
    function read({ body, id: claimedId, expireAt: claimed, takenAt, lastsMs, writtenAt }: Letter) {
      // As the dispatcher takes it.
      const { now, steady } = clock.moment();
      const latest = Math.max(now, steady);
      const cameAt = takenAt > latest + 5 * 60_000 ? latest : takenAt;
      const expireAt = clock.endOf(claimed, cameAt, claimedId);
      const text = encodeRichMessage({ body, id: claimedId, expireAt: claimed });
      const row = message(cameAt + ends.size, text, { claimedId, expireAt });
      // It stands between its neighbours where this device knows better. What was taken while the clock was behind looks old afterwards.
      const place = clock.placeOf(cameAt);
      if (!deviceIsAheadMs && (takenAt >= writtenAt || clock.now() < time()))
        expect([place > writtenAt - HOUR, place < time() + HOUR], body).toEqual([true, true]);
      const to = time() + lastsMs;
      // What comes too late is not shown at all.
      if (writtenAt + lastsMs > time()) expect(hasExpired(row, clock.moment()), body).toBe(false);
      if (hasExpired(row, clock.moment())) return;
      store.set('conversations', (all) => ({ ...all, [BEA]: [...messagesOf(all, BEA), row] }));
      // What was dated by a clock that was ahead counts from when that came out.
      ends.set(body, { from: writtenAt + lastsMs, to: to + 3 * HOUR });
    }
    function look(phase: string) {
      sweepExpired(store, clock.moment(), clock.isSure());
      const shown = new Set(messagesOf(store.get().conversations, BEA).map(({ text }) => decodeEnvelope(text).body));
      for (const [body, { from, to }] of ends) {
        if (time() < from) expect(shown.has(body), `${body}, ${phase}`).toBe(true);
        if (time() > to) expect(shown.has(body), `${body}, ${phase}`).toBe(false);
      }
    }

    for (const [i, days] of WRONG_DAYS.entries()) {
      const phase = `phase ${i}, ${days} days`;
      const takenAt = time() + days * DAY;
      // By somebody who has yet to hear of that time.
      const early = i ? [write(`on the way into ${phase}`, DAY, takenAt)] : [];
      clock.ask()(wrongBy(days * DAY));
      for (const letter of [...early, ...unread[i]!]) read(letter);
      look(phase);
      for (const [name, ms] of Object.entries({ minute: 60_000, day: DAY, month: 30 * DAY })) {
        read(write(`${phase}: ${name}`, ms, takenAt));
        read(write(`${phase}: ${name}, unaware`, ms, takenAt, true));
        // Their reader was away, or ended before it was stored.
        for (let next = i + 1; next < WRONG_DAYS.length; next++)
          unread[next]!.push(write(`${phase}: ${name}, read in phase ${next}`, ms, takenAt));
      }
      for (let hour = 0; hour < 3; hour++) {
        vi.advanceTimersByTime(HOUR);
        clock.ask()(wrongBy(days * DAY));
        look(phase);
      }
    }
    for (let day = 0; day < 32; day++) {
      vi.advanceTimersByTime(DAY);
      clock.ask()(wrongBy(0));
      look(`day ${day}`);
    }
    expect(messagesOf(store.get().conversations, BEA)).toEqual([]);
  },
);
