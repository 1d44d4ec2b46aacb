import { expect, test } from 'vitest';
import type { Connection } from '../connection';
import type { Sockets } from '../sockets';
import { createDelivery } from './delivery';
import type { Mailbox, MailboxItem } from './mailbox';

/** Connects `count` people at the same moment. For each of them, the mailbox has the same waiting envelopes. */
function start(count: number, envelope: string) {
  const item: MailboxItem = { n: 1, key: 'k'.repeat(38), acceptedAt: 0, expiresAt: Number.MAX_VALUE, envelope };
  const waiting: MailboxItem[] = [];
  const got = new Map<string, number>();
  const weights = new Map<string, number>();
  let sentNow = 0;
  let mostAtOnce = 0;
  const connections = Array.from({ length: count }, (_, i) => {
    const name = `did:quor:${String(i).padStart(32, '0')}`;
    return {
      did: name,
      sendText(text: string) {
        got.set(name, (got.get(name) ?? 0) + 1);
        // The first text of a round schedules the reset, so `mostAtOnce` holds the largest sum
        // between two resets, not the total.
        if (!sentNow)
          setImmediate(() => {
            sentNow = 0;
          });
        sentNow += text.length;
        mostAtOnce = Math.max(mostAtOnce, sentNow);
      },
      ping() {},
      next: (piece: () => void) => void setImmediate(piece),
      backlog: () => 0,
      weigh: (bytes: number) => void weights.set(name, bytes),
    } as unknown as Connection;
  });
  const mailbox = {
    // Answers at once, without a database. A page with items leaves `last` undefined, so delivery
    // asks again. The empty page that follows makes the connection live.
    after: (_, n, take) => {
      const page = waiting.filter((one) => one.n > n);
      take(page, page.length ? undefined : n);
    },
    removeEnvelopes() {},
    toWake: () => [],
    readsInPieces: false,
    isNext: () => true,
    onNews() {},
  } as Partial<Mailbox> as Mailbox;
  const looks: (() => unknown)[] = [];
  const delivery = createDelivery({
    mailbox,
    alerts: { absent: async () => {} },
    chores: { every: (_, run) => void looks.push(run), run: async () => {}, stop() {} },
    clock: { elapsed: () => 0, earliest: () => 0 },
    sources: { surroundingsOf: () => '' },
    sockets: () =>
      ({ of: (did) => new Set(connections.filter((one) => one.did === did)) }) as Partial<Sockets> as Sockets,
    report(_, error) {
      throw error;
    },
  });
  return { connections, delivery, got, item, looks, waiting, weights, mostAtOnce: () => mostAtOnce };
}

test.each(['new', 'waiting'])(
  'a large %s envelope for 50 connected people is sent to a few of them at a time',
  async (when) => {
    const { connections, delivery, got, item, waiting, mostAtOnce } = start(50, 'x'.repeat(1_000_000));
    if (when === 'waiting') waiting.push(item);
    for (const connection of connections) delivery.begin(connection);
    if (when !== 'waiting') {
      // The envelope must be in the mailbox before it is announced: connections that are over the
      // limit of the round fall behind and read it from there later.
      waiting.push(item);
      for (const { did } of connections) delivery.sendToConnected(item, did, 1);
    }
    expect(got.size).toBeLessThan(10);
    await expect.poll(() => got.size).toBe(50);
    // Each text is a little longer than 1,000,000 characters, so at most five fit into one round.
    expect(mostAtOnce()).toBeLessThan(6_000_000);
    expect([...got.values()].every((times) => times === 1)).toBe(true);
  },
);

test('delivery ids that the gateway has to remember for a client count as memory of that client', () => {
  const { connections, delivery, item, looks, waiting, weights } = start(1, 'x'.repeat(2_000_000));
  waiting.push(item);
  const [reader] = connections;
  delivery.begin(reader!);
  // The weight is reported only when the number of ids has changed. Otherwise the map still holds
  // the previous value.
  const look = () => {
    for (const run of looks) run();
    return weights.get(reader!.did);
  };
  const open = look()!;
  expect(open).toBeGreaterThan(0);
  // Nothing here awaits, so the connection is still `behind` after its first page. Only in such a
  // stage are unknown ids remembered, in `confirmedEarly`.
  delivery.heard(reader!, [...Array(1_000).keys()].map(String));
  const named = look()!;
  expect(named).toBeGreaterThan(1_000 * 50);
  // The gateway creates only short delivery ids, so it does not remember these long ones.
  delivery.heard(
    reader!,
    [...Array(1_000).keys()].map((n) => String(n).padStart(500)),
  );
  expect(look()).toBe(named);
});
