import { expect, test } from 'vitest';
import type { Did } from '../src/foundation/records';
import { createAlerts } from './alerts';

const didOf = (name: string): Did => `did:quor:${name.padStart(32, '0')}`;

/** `a` is the only friend of everybody, and everybody but `nobody` has a phone. Pushes go to `send`. */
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

test('a flood of strangers to one phone asks the database little, and keeps nobody from being woken', async () => {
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
  // Nobody has to see to the others any more.
  expect(woken + pushed.length).toBe(5_002);
  // Not even when they write one after the other.
  for (let i = 0; i < 100; i++) await write(`${i}`, 'b', count);
  expect(pushed).toHaveLength(52);
});

test('a full disk that cannot note who was woken keeps nobody from being woken later', async () => {
  const pushed: unknown[] = [];
  const reported: string[] = [];
  const { write } = start(
    ({ did }) => pushed.push(did),
    (_event, error) => reported.push(String(error)),
  );
  const full = () => {
    throw new Error('database or disk is full');
  };
  // The last ones of so many strangers are not pushed any more.
  await Promise.all(Array.from({ length: 60 }, (_, i) => write(`${i}`, 'b', full)));
  await write('a', 'c', full);
  expect([pushed.at(-1), new Set(reported)]).toEqual([didOf('c'), new Set(['Error: database or disk is full'])]);
});

test('nobody waits until a flood to people whom nothing can wake has been looked through', async () => {
  const pushed: unknown[] = [];
  const { write } = start(
    ({ did }) => pushed.push(did),
    (_event, error) => expect.unreachable(String(error)),
  );
  for (let i = 0; i < 20_000; i++) void write(`b${i % 50}`, `nobody${i}`, () => {});
  const isWoken = write('a', 'c', () => {}).then(() => true);
  // On a busy gateway each round of its work may take some hundred milliseconds.
  for (let round = 0; round < 5; round++) await new Promise(setImmediate);
  expect(pushed).toEqual([didOf('c')]);
  expect(await isWoken).toBe(true);
});

test('a friend is woken before thousands of strangers who write to one phone each', async () => {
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

test('the writer to a large group does not wait until the database has noted each member by itself', async () => {
  const pushed: unknown[] = [];
  const { asked, write } = start(
    ({ did }) => pushed.push(did),
    (_event, error) => expect.unreachable(String(error)),
  );
  await Promise.all(Array.from({ length: 199 }, (_, i) => write('b', `member${i}`, () => {})));
  expect(pushed).toHaveLength(199);
  expect(asked.length).toBeLessThan(20);
});

test('thousands of accounts of one network let only so many calls ring, and others go on calling', async () => {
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
