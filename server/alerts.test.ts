import { expect, test } from 'vitest';
import type { Did } from '../src/foundation/records';
import { createAlerts } from './alerts';

const didOf = (name: string): Did => `did:quor:${name.padStart(32, '0')}`;

test('a flood of strangers to one phone asks the database little, and keeps nobody from being woken', async () => {
  let asked = 0;
  const pushed: { did: Did; isFriend?: boolean }[] = [];
  const alerts = createAlerts({
    store: {
      async query(sql: string, pairs: string) {
        asked++;
        if (!sql.includes('has_phone')) return [];
        const row = { mode: 'mutual', names_friends: 1, has_phone: 1 };
        return JSON.parse(pairs).map((pair: string) => ({ ...row, pair, is_friend: pair.startsWith(didOf('a')) }));
      },
    },
    siblings: { hear() {}, onGap() {}, tell() {} },
    settings: { mailboxDays: 30 },
    push: { send: (did: Did, _body: unknown, _topic: string, more: object) => void pushed.push({ did, ...more }) },
    groups: { withMember: async () => undefined },
    sources: { add() {} },
    chores: { every() {} },
    sockets: () => ({ of: () => [] }),
    clock: { now: () => 0, earliest: () => 0 },
    report: (_event: string, error: unknown) => expect.unreachable(String(error)),
  } as never);
  let woken = 0;
  const write = (from: string, to: string) =>
    alerts.absent(didOf(to), { sender: didOf(from), tellSender: true }, () => woken++);
  const flood = Array.from({ length: 5_000 }, (_, i) => write(`${i}`, 'b'));
  await Promise.all([...flood, write('a', 'b'), write('a', 'c')]);
  expect(asked).toBeLessThan(500);
  expect(pushed.filter(({ isFriend }) => isFriend).map(({ did }) => did)).toEqual([didOf('b'), didOf('c')]);
  // Nobody has to see to the others any more.
  expect(woken + pushed.length).toBe(5_002);
});
