/*
 * Checks what is special about files in PostgreSQL: they lie there in pieces, and an upload can be
 * left half done. Each test creates its own database and closes the store at the end. The first
 * controls the clock and pauses an upload midway, the second counts the queries that run at once.
 */
import { randomBytes } from 'node:crypto';
import { Readable } from 'node:stream';
import { expect, inject, onTestFinished, test } from 'vitest';
import { createDatabase } from '../../testing/postgres';
import { createPostgresFiles } from './postgresFiles';
import { openPostgres } from './postgresStore';

test('files that a crashed gateway did not finish are deleted after an hour, and no others', async () => {
  const store = await openPostgres({ url: await createDatabase(inject('postgresUrl')!), report: () => {} });
  onTestFinished(store.close);
  let hours = 0;
  const files = createPostgresFiles({
    store,
    clock: { now: () => hours * 3_600_000, earliest: () => hours * 3_600_000 },
  });
  const piecesLeft = async () => (await store.query('SELECT 1 FROM pieces')).length;
  // Replaced once the upload has reached its pause. Calling it earlier would do nothing, and the
  // upload would then wait forever.
  let goOn = () => {};
  async function* slowly() {
    yield Buffer.alloc(3_000_000);
    await new Promise<void>((resolve) => {
      goOn = resolve;
    });
    yield Buffer.alloc(3_000_000);
  }
  await files.write([Buffer.from('whole')], () => 'a/1');
  const unfinished = files.write(slowly(), () => 'a/2');
  // One piece of `a/1` and two of `a/2`: 3,000,000 bytes fill two pieces of 1,048,576, and the
  // other 902,848 wait in memory for more.
  await expect.poll(piecesLeft).toBe(3);
  await files.sweep();
  expect(await piecesLeft()).toBe(3);
  // The sweep now deletes what began before 3,600,000, and the upload began at 0. `a/1` is just as
  // old but has a name, so it stays.
  hours = 2;
  await files.sweep();
  expect(await piecesLeft()).toBe(1);
  goOn();
  // The upload's row is gone, so the remaining chunks can no longer become a complete file.
  await expect(unfinished).rejects.toThrow();
  expect([await piecesLeft(), await files.list('a')]).toEqual([1, ['1']]);
});

test('thirty parallel downloads leave most database connections free for messages', async () => {
  const store = await openPostgres({ url: await createDatabase(inject('postgresUrl')!), report: () => {} });
  onTestFinished(store.close);
  let [busy, most] = [0, 0];
  const query: typeof store.query = async (sql, ...values) => {
    most = Math.max(most, ++busy);
    return store.query(sql, ...values).finally(() => busy--) as never;
  };
  const files = createPostgresFiles({ store: { ...store, query }, clock: { now: () => 0, earliest: () => 0 } });
  const bytes = randomBytes(1_500_000);
  await files.write([bytes], () => 'a/1');
  const file = (await files.find('a/1'))!;
  // Each download takes six queries, as 1,500,000 bytes are read 262,144 at a time.
  const read = await Promise.all(Array.from({ length: 30 }, () => Readable.from(file.read()).toArray()));
  expect(read.every((parts: Buffer[]) => Buffer.concat(parts).equals(bytes))).toBe(true);
  expect(most).toBeLessThan(4);
  // A file is read in parts of less than 300 kB. Each part stays in memory until its reader has received it, which may take long.
  expect(Math.max(...read[0]!.map(({ length }: Buffer) => length))).toBeLessThan(300_000);
});
