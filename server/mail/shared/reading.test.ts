import { expect, test } from 'vitest';
import { createReading } from './reading';

test('who fetches a little waits for no crowd that fetches much', async () => {
  const batches: string[][] = [];
  const reading = createReading({
    postgres: {
      async query(_: string, dids: string) {
        const asked = dids.slice(1, -1).split(',');
        batches.push(asked);
        return asked.map((_did, i) => ({ reader: i + 1, last: 1, n: 1, size: 2_000_000, wake: null, key: 'k' }));
      },
    } as never,
    isPlaced: () => true,
    isSettled: () => false,
    sockets: () => ({ isOnline: () => true }),
    sources: { surroundingsOf: (did) => did[0]! },
    report: (_, error) => expect.unreachable(String(error)),
  });
  let answers = 0;
  const read = (did: string) => reading.read({ did, after: 0, take: () => answers++ });
  for (let i = 0; i < 200; i++) read(`crowd ${i}`);
  read('friend');
  await expect.poll(() => answers).toBe(201);
  expect(batches[0]).toContain('friend');
  expect(Math.max(...batches.slice(1).map(({ length }) => length))).toBeLessThanOrEqual(2);
});
