/*
 * Two tests run `createReading` against a simulated `query`, which turns the list of people it
 * receives into rows. All requests are queued in one synchronous loop, and `expect.poll` then
 * waits until everybody has an answer. The recorded batches or query counts show how the work was
 * split.
 */
import { expect, test } from 'vitest';
import { createReading } from './reading';

test('a person gets their waiting message before hundreds of people in another network have got theirs', async () => {
  const batches: string[][] = [];
  const reading = createReading({
    postgres: {
      async query(_: string, dids: string) {
        const asked = dids.slice(1, -1).split(',');
        batches.push(asked);
        // `reader` counts from 1, because the tested code finds the person at `all[reader - 1]`.
        return asked.map((_did, i) => ({ reader: i + 1, last: 1, n: 1, size: 2_000_000, wake: null, key: 'k' }));
      },
    } as never,
    isPlaced: () => true,
    isRemoved: () => false,
    sockets: () => ({ isOnline: () => true }),
    sources: { surroundingsOf: (did) => did[0]! },
    report: (_, error) => expect.unreachable(String(error)),
  });
  let answers = 0;
  const read = (did: string) => reading.read({ did, after: 0, take: () => answers++ });
  // The first letter stands for the network here, so these 200 people share "c", while "friend" is
  // alone in "f".
  for (let i = 0; i < 200; i++) read(`crowd ${i}`);
  read('friend');
  await expect.poll(() => answers).toBe(201);
  expect(batches[0]).toContain('friend');
  expect(Math.max(...batches.slice(1).map(({ length }) => length))).toBeLessThanOrEqual(2);
});

test('when thousands of people behind one address connect at the same moment, the gateway looks for their messages in large batches', async () => {
  const PEOPLE_BEHIND_ONE_ADDRESS = 20_000;
  /** For each person, how many queries the gateway had made when this person got an answer. */
  const answeredAt = new Map<string, number>();
  const pages = new Map<string, number>();
  let questions = 0;
  const reading = createReading({
    postgres: {
      async query(sql: string, dids: string) {
        questions++;
        await new Promise(setImmediate);
        const hasNews = (did: string) => did.endsWith('7');
        // Only the query that reads pages has the word "envelope" in its SQL. The check for
        // waiting mail must not contain it, or this simulation would confuse the two.
        const isLookUp = !sql.includes('envelope');
        return dids
          .slice(1, -1)
          .split(',')
          .map((did, i) => ({
            reader: i + 1,
            last: 1,
            has_news: hasNews(did),
            n: !isLookUp && hasNews(did) ? 1 : null,
            size: 100,
            wake: null,
            key: 'k',
          }));
      },
    } as never,
    isPlaced: () => true,
    isRemoved: () => false,
    sockets: () => ({ isOnline: () => true }),
    sources: { surroundingsOf: () => 'town' },
    report: (_, error) => expect.unreachable(String(error)),
  });
  for (let i = 0; i < PEOPLE_BEHIND_ONE_ADDRESS; i++) {
    const did = `person ${i}`;
    reading.read({
      did,
      after: 0,
      take(page, last) {
        // `last` is 1 even for people with a message, because a page that reaches no limit is
        // passed on with it.
        expect([page.length, last]).toEqual([did.endsWith('7') ? 1 : 0, 1]);
        answeredAt.set(did, questions);
        pages.set(did, page.length);
      },
    });
  }
  await expect.poll(() => answeredAt.size).toBe(PEOPLE_BEHIND_ONE_ADDRESS);
  expect([...pages.values()].filter(Boolean)).toHaveLength(PEOPLE_BEHIND_ONE_ADDRESS / 10);
  // A person with a waiting message gets it after at most two queries, before the gateway has looked for the messages of everybody else.
  expect(answeredAt.get('person 7')).toBeLessThanOrEqual(2);
  // The limit is 100. Ten checks of 2,000 people and at least 34 reads of up to 60 mailboxes, for
  // the 2,000 people with mail, fit below it.
  expect(questions).toBeLessThan(PEOPLE_BEHIND_ONE_ADDRESS / 200);
});
