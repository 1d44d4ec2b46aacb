import { expect, onTestFinished, test, vi } from 'vitest';
import { stubPage } from '../device/testing/stubPage';
import { createSharedClock, type GatewayTime } from '../foundation/clock';
import { hasExpired } from '../foundation/expiry';
import { encodeRichMessage } from '../protocol/messageEnvelope';
import { messagesOf } from './conversations';
import { correctFuture } from './correctFuture';
import { sweepExpired, withOverdue } from './overdue';
import { BEA, CAL, message, messagingStore, T } from './testing/fixtures';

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

const HOUR = 3_600_000;
/** What a gateway says whose clock was put forward or set back by so much a moment ago. */
const wrongBy = (ms: number): GatewayTime => {
  const ts = Date.now() + ms;
  return ms < 0 ? { ts, earliest: ts, latest: Date.now() } : { ts, earliest: Date.now() };
};

test('while the gateway’s clock is 40 days ahead, back, and right again, each text goes in its time and none before', () => {
  stubPage();
  vi.useFakeTimers({ now: T });
  onTestFinished(() => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
  });
  const store = messagingStore();
  const clock = createSharedClock();
  const stop = clock.onKnown(() => correctFuture(store, { stateSaver: {} as never }, clock));
  const ends = new Map<string, { at: number; late: number }>();

  function write(phase: string, days: number) {
    for (const [name, ms] of Object.entries({ minute: 60_000, day: DAY, month: 30 * DAY }))
      for (const app of ['this', 'older']) {
        const { now, steady } = clock.moment();
        const claimed = (app === 'this' ? Math.max(now, steady) : now) + ms;
        const body = `${phase} ${name} ${app}`;
        const text = encodeRichMessage({ body, id: now, expireAt: claimed });
        const row = message(now + ends.size, text, { expireAt: clock.endOf(claimed, now) });
        expect(hasExpired(row, clock.moment()), body).toBe(false);
        store.set('conversations', (all) => ({ ...all, [BEA]: [...messagesOf(all, BEA), row] }));
        // What was dated by a clock that was ahead counts from when that came out.
        ends.set(body, { at: Date.now() + ms, late: days > 0 ? 3 * HOUR : 0 });
      }
  }
  function look(phase: string) {
    sweepExpired(store, clock.moment(), clock.isSure());
    const shown = messagesOf(store.get().conversations, BEA).map(({ text }) => text);
    for (const [body, { at, late }] of ends) {
      const isThere = shown.some((text) => text.includes(body));
      if (Date.now() < at) expect(isThere, `${body}, ${phase}`).toBe(true);
      if (Date.now() > at + late) expect(isThere, `${body}, ${phase}`).toBe(false);
    }
  }

  for (const [phase, days] of [
    ['before', 0],
    ['ahead', 40],
    ['right', 0],
    ['back', -40],
    ['right again', 0],
  ] as const) {
    // The gateway takes a text by a time that its writer has yet to hear of.
    const { now: written, steady } = clock.moment();
    const end = Math.max(written, steady) + DAY;
    clock.ask()(wrongBy(days * DAY));
    if (phase !== 'before') {
      const text = encodeRichMessage({ body: `while ${phase}`, id: written, expireAt: end });
      const expireAt = clock.endOf(end, clock.now(), written);
      const row = message(clock.now(), text, { claimedId: written, expireAt });
      store.set('conversations', (all) => ({ ...all, [BEA]: [...messagesOf(all, BEA), row] }));
      ends.set(`while ${phase}`, { at: Date.now() + DAY, late: 0 });
    }
    look(phase);
    write(phase, days);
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
  stop();
});
