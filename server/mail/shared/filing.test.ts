import { expect, test } from 'vitest';
import type { Did } from '../../../src/foundation/records';
import { defaultSettings } from '../../settings';
import type { Filing } from './carefulFiling';
import { createFriendsFirstQueue } from './envelopeQueues';
import { createFiling } from './filing';

/**
 * Starts the code that stores envelopes, with a simulated database. For each query that writes envelopes, `answer` gets the recipients and
 * returns the answer of the database. `other` answers all other queries.
 */
function start(
  answer: (people: string[]) => unknown,
  other: (sql: string) => unknown = () => [],
  onNews: (did: Did) => void = () => {},
) {
  const query = async (sql: string, ...values: unknown[]) => {
    if (sql.includes('letter_blocks')) return [{ n: 1 }];
    return sql.includes('INSERT INTO mail') ? answer(String(values[1]).slice(1, -1).split(',')) : other(sql);
  };
  return createFiling({
    postgres: { query, withoutSlowRetries: { query, transaction: () => other('BEGIN') } },
    siblings: { own: 'g1', tell() {} },
    settings: defaultSettings(),
    disk: { hasRoomFor: () => true },
    allowances: { hasRoom: () => true, use() {} },
    sockets: () => ({ isOnline: () => false }),
    clock: { now: () => 0 },
    onNews,
    report: (_event: string, error: unknown) => expect.unreachable(String(error)),
  } as never);
}
const filingFor = (recipient: Did, envelope = '{}'): Filing => ({
  source: 0,
  item: { n: 0, key: recipient, acceptedAt: 0, expiresAt: 1, envelope },
  cameAt: 0,
  size: envelope.length,
  sender: 'ann',
  recipients: [recipient],
  quiet: false,
});
const filedFor = (people: string[]) => people.map((did) => ({ did, last: 1, places: '', is_elsewhere: false }));

test('if the database stores all envelopes except one quickly, only this one is refused, and it delays no others', async () => {
  const tooLong = Object.assign(new Error('canceling statement due to statement timeout'), { code: '57014' });
  /** Simulates that the whole database is too slow at first. The gateway checks this by a query, which fails once. */
  let isBusy = true;
  const asked: string[] = [];
  const file = await start(
    (people) => {
      asked.push(people.join(' '));
      if (people.includes('bob')) throw tooLong;
      return filedFor(people);
    },
    (sql) => {
      if (!sql.includes('UPDATE gateways') || !isBusy) return [];
      isBusy = false;
      throw tooLong;
    },
  );
  const filed = await Promise.allSettled(['ann', 'bob', 'eve'].map((did) => file(filingFor(did))));
  expect(filed.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled']);
  expect(asked).toEqual(['ann bob eve', 'ann', 'bob', 'bob', 'eve']);
});

test('if storing large envelopes took long, the next large ones wait for as long, so that small ones can be stored', async () => {
  let endedAt = 0;
  let pause = 0;
  const others: Promise<unknown>[] = [];
  const file = await start(async (people) => {
    if (people[0] === 'bob') return filedFor(people);
    if (endedAt) pause = performance.now() - endedAt;
    else others.push(file(filingFor('eve', 'x'.repeat(20_000))), file(filingFor('bob')));
    await new Promise((resolve) => setTimeout(resolve, 150));
    endedAt = performance.now();
    return filedFor(people);
  });
  await file(filingFor('ann', 'x'.repeat(20_000)));
  await Promise.all(others);
  expect(pause).toBeGreaterThan(100);
});

test('a large envelope or a full mailbox delays only senders who write to the same person', async () => {
  const asked: string[] = [];
  const heard: Did[] = [];
  const never = new Promise(() => {});
  const file = await start(
    (people) => {
      asked.push(people.join(' '));
      return people.includes('cal') ? never : filedFor(people.filter((did) => did !== 'full'));
    },
    (sql) => (sql === 'BEGIN' ? never : []),
    (did) => heard.push(did),
  );
  const done: string[] = [];
  const send = (did: Did, envelope?: string) => void file(filingFor(did, envelope)).then(() => done.push(did));
  send('cal', 'x'.repeat(100_000));
  send('full');
  await expect.poll(() => asked).toEqual(['cal', 'full']);
  for (const did of ['cal', 'full', 'eve']) send(did);
  await expect.poll(() => done).toEqual(['eve']);
  expect(asked).toEqual(['cal', 'full', 'eve']);
  // Dan gets this group message without a delay, although it is also for a person whose mailbox is full.
  void file({ ...filingFor('full'), recipients: ['full', 'dan'] });
  await expect.poll(() => heard).toEqual(['dan']);
});

test('a sender does not wait for another sender’s flood of envelopes, and friends do not wait for thousands of strangers', async () => {
  const asked: string[][] = [];
  const file = await start((people) => {
    asked.push(people);
    return filedFor(people);
  });
  for (let i = 0; i < 10_000; i++) void file({ ...filingFor(`away ${i}`), sender: 'eve' });
  await file(filingFor('bob'));
  expect([asked.length, asked[0]!.length]).toEqual([1, 3_000]);

  const waiting = createFriendsFirstQueue<Filing>((async () => [{ pair: 'ann bob' }]) as never, () => []);
  const add = (sender: Did) => waiting.add({ ...filingFor('bob'), sender });
  const takeNext = async (count: number) => {
    await waiting.arrange!();
    return Array.from({ length: count }, () => waiting.take()?.sender);
  };
  for (let i = 0; i < 5_000; i++) add(`stranger ${i}`);
  await takeNext(500);
  for (let i = 0; i < 2; i++) add('ann');
  expect(await takeNext(3)).toEqual(['ann', 'ann', undefined]);
  add('ann');
  // The next batch has the messages of strangers, although another message of a friend is waiting.
  expect((await takeNext(5_000)).filter(Boolean)).toHaveLength(5_000 - 500);
});

test('a message to a group does not overtake an earlier envelope of its sender to one of the members', async () => {
  type Named = Filing & { name: string };
  const waiting = createFriendsFirstQueue<Named>((async () => [{ pair: 'ann bob' }]) as never, (envelope, readers) =>
    readers.map((recipients) => ({ ...envelope, recipients })),
  );
  const add = (name: string, recipients: Did[]) => waiting.add({ ...filingFor('eve'), recipients, name });
  add('key', ['eve']);
  add('text', ['bob', 'eve']);
  const taken: string[] = [];
  for (let i = 0; i < 2; i++) {
    await waiting.arrange!();
    for (let one = waiting.take(); one; one = waiting.take()) taken.push(`${one.name} for ${one.recipients}`);
  }
  expect(taken).toEqual(['text for bob', 'key for eve', 'text for eve']);
});
