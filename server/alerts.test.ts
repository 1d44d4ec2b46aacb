import { expect, test } from 'vitest';
import type { Did } from '../src/foundation/records';
import { createAlerts } from './alerts';

const didOf = (name: string): Did => `did:quor:${name.padStart(32, '0')}`;

/** `a` is a friend of everybody, and everybody except `nobody` has a phone. Push notifications are passed to `send` and not sent. */
function start(send: (push: { did: Did; isFriend: boolean }) => void, report: (event: string, error: unknown) => void) {
  const asked: string[] = [];
  const alerts = createAlerts({
    store: {
      async query(sql: string, pairs: string) {
        asked.push(sql);
        if (!sql.includes('has_phone')) return [];
        return JSON.parse(pairs).map((pair: string) => ({
          mode: 'mutual',
          has_phone: !pair.includes('nobody'),
          pair,
          is_friend: pair.startsWith(didOf('a')),
        }));
      },
    },
    siblings: { hear() {}, onGap() {}, tell() {} },
    settings: { mailboxDays: 30 },
    push: { send },
    groups: { withMember: async () => undefined },
    sources: { add() {}, surroundingsOf: (did: Did) => (did.endsWith('eve') ? 'her network' : did) },
    chores: { every() {} },
    sockets: () => ({ of: () => [] }),
    clock: { now: () => 0, earliest: () => 0 },
    report,
  } as never);
  const write = (from: string, to: string, woken: () => void) =>
    alerts.absent(didOf(to), 1, { sender: didOf(from), tellSender: true }, woken);
  return { asked, write, noteCall: alerts.noteCall };
}

test('thousands of messages from strangers to one phone need few database queries, and do not prevent push notifications about messages from friends', async () => {
  const pushed: { did: Did; isFriend: boolean }[] = [];
  const { asked, write } = start(
    (push) => pushed.push(push),
    (_event, error) => expect.unreachable(String(error)),
  );
  let woken = 0;
  const count = () => void woken++;
  const flood = Array.from({ length: 5_000 }, (_, i) => write(`${i}`, 'b', count));
  await Promise.all([...flood, write('a', 'b', count), write('a', 'c', count)]);
  expect(asked.length).toBeLessThan(500);
  expect(pushed.filter(({ isFriend }) => isFriend).map(({ did }) => did)).toEqual([didOf('b'), didOf('c')]);
  // The friend causes 2 push notifications, and the strangers cause 50. For all other messages, the gateway notes that none is needed.
  expect(woken + pushed.length).toBe(5_002);
  // Strangers have used up their limit for this phone, so their further messages cause no push notifications.
  for (let i = 0; i < 100; i++) await write(`${i}`, 'b', count);
  expect(pushed).toHaveLength(52);
});

test('if the disk is too full to note that a push notification was sent, other people still get theirs', async () => {
  const pushed: unknown[] = [];
  const reported: string[] = [];
  const { write } = start(
    ({ did }) => pushed.push(did),
    (_event, error) => reported.push(String(error)),
  );
  const full = () => {
    throw new Error('database or disk is full');
  };
  // More strangers write to this phone than can cause push notifications, so the last messages cause none.
  await Promise.all(Array.from({ length: 60 }, (_, i) => write(`${i}`, 'b', full)));
  await write('a', 'c', full);
  expect([pushed.at(-1), new Set(reported)]).toEqual([didOf('c'), new Set(['Error: database or disk is full'])]);
});

test('a flood of messages to people without a phone does not delay pushes to others', async () => {
  const pushed: unknown[] = [];
  const { write } = start(
    ({ did }) => pushed.push(did),
    (_event, error) => expect.unreachable(String(error)),
  );
  for (let i = 0; i < 20_000; i++) void write(`b${i % 50}`, `nobody${i}`, () => {});
  const isWoken = write('a', 'c', () => {}).then(() => true);
  // The push has to be sent within five rounds of the event loop. The test does not measure the time, because one round may take some
  // hundred milliseconds on a busy machine.
  for (let round = 0; round < 5; round++) await new Promise(setImmediate);
  expect(pushed).toEqual([didOf('c')]);
  expect(await isWoken).toBe(true);
});

test('the push notification about a friend’s message is sent before thousands about messages from strangers to other people', async () => {
  const pushed: unknown[] = [];
  const { write } = start(
    ({ did }) => pushed.push(did),
    (_event, error) => expect.unreachable(String(error)),
  );
  for (let i = 0; i < 5_000; i++) void write(`b${i}`, `phone${i % 100}`, () => {});
  await write('a', 'c', () => {});
  expect(pushed).toContain(didOf('c'));
  expect(pushed.length).toBeLessThan(500);
});

test('the push notifications about a message to a large group need few database queries', async () => {
  const pushed: unknown[] = [];
  const { asked, write } = start(
    ({ did }) => pushed.push(did),
    (_event, error) => expect.unreachable(String(error)),
  );
  await Promise.all(Array.from({ length: 199 }, (_, i) => write('b', `member${i}`, () => {})));
  expect(pushed).toHaveLength(199);
  expect(asked.length).toBeLessThan(20);
});

test('thousands of accounts in one network can make only a limited number of phones ring, and others can still call', async () => {
  const { asked, noteCall } = start(
    () => {},
    (_event, error) => expect.unreachable(String(error)),
  );
  const invite = (caller: string) => noteCall(didOf(caller), didOf('b'), { id: 'x', action: 'invite', mode: 'audio' });
  for (let i = 0; i < 5_000; i++) await invite(`${i} eve`);
  const before = asked.length;
  expect(before).toBeLessThan(3_000);
  await invite('a');
  expect(asked).toHaveLength(before + 1);
});
