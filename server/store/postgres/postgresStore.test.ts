/*
 * Runs the PostgreSQL store against a real database and checks how it retries, shares its
 * connections and plans its queries. The first test sends requests through a whole gateway, while
 * the others call `openPostgres` directly. Faults come from outside the store: a stopped server, a
 * replaced name lookup, a proxy that cuts connections, a clock that jumps ahead. Cleanup is
 * registered with `onTestFinished`, so it also runs when an assertion fails.
 */
import dns from 'node:dns';
import { once } from 'node:events';
import { connect, createServer } from 'node:net';
import { expect, inject, onTestFinished, test, vi } from 'vitest';
import { createDatabase, startPostgres } from '../../testing/postgres';
import { runGateway } from '../../testing/runGateway';
import { connectTestClient } from '../../testing/testClient';
import { isThere } from '../store';
import { openPostgres } from './postgresStore';

test('while the database restarts, all requests wait, and none is refused or answered wrongly', async () => {
  const postgres = (await startPostgres())!;
  onTestFinished(postgres.stop);
  const said: string[] = [];
  // Puts a password into the URL, so that the last assertion can notice if it gets into the log.
  const databaseUrl = (await createDatabase(postgres.url)).replace('//halvex', '//halvex:secret');
  const gateway = await runGateway({ databaseUrl, log: (line) => void said.push(line) });
  const ann = await connectTestClient(gateway.origin);
  // Each file is filled with its own byte value, 1 to 8, so no two have the same content.
  const files = Array.from({ length: 8 }, (_, n) => Buffer.alloc(700_000, n + 1));
  const backup = { did: ann.did, timestamp: 1, messageCount: 1, envelopeB64: 'AAAA'.repeat(1_000_000) };

  for (const file of files) ann.send({ action: 'PutBlob', data: { data_b64: file.toString('base64') } });
  await ann.next('BLOB_STORED');
  // Not awaited yet, so that the next requests are sent while the database is shutting down. The
  // name is registered only once it has stopped.
  const away = postgres.end();
  const uploaded = ann.post('/backup/upload', backup, { 'X-Quor-Did': ann.did });
  const people = Promise.all(['one', 'two'].map((sealed) => ann.post('/quorid/vault/people', { base: 0, sealed })));
  await away;
  const name = ann.post('/quorid/register', { quor_id: 'fern', did: ann.did });
  await new Promise((resolve) => setTimeout(resolve, 500));
  await postgres.start();

  expect([(await uploaded).status, (await name).status]).toEqual([200, 200]);
  // Both writes are based on version 0, so only the first to be stored can succeed. Which one that
  // is stays open, hence the sorting.
  expect((await people).map(({ status }) => status).sort()).toEqual([200, 412]);
  // One of the eight confirmations was already taken before the shutdown, so seven are left.
  for (const _ of files.slice(1)) await ann.next('BLOB_STORED');
  for (const event of ann.events)
    if (event.event === 'BLOB_STORED') {
      const found = Buffer.from(await (await fetch(`${gateway.origin}/blobs/${event.cid}`)).arrayBuffer());
      expect(files.some((file) => file.equals(found))).toBe(true);
    }
  const headers = { Authorization: `Bearer ${ann.token}`, 'X-Quor-Did': ann.did };
  expect(await (await fetch(`${gateway.origin}/backup/latest?did=${ann.did}`, { headers })).json()).toEqual(backup);
  expect(said.join()).toContain('the database cannot be reached');
  expect(said.join()).not.toContain('secret');
});

test('when the name server fails for a moment, the gateway still starts, and its queries wait', async () => {
  const url = new URL(await createDatabase(inject('postgresUrl')!));
  const address = url.hostname;
  url.hostname = 'database.test';
  let failures = 2;
  const lookUp = vi.spyOn(dns, 'lookup').mockImplementation(((
    _host: string,
    options: dns.LookupOptions,
    answer: (...result: unknown[]) => void,
  ) => {
    // With `failures` at 2, the first two lookups fail and the third gets the real address.
    // `isAway` accepts `EAI_AGAIN`, so the store tries again instead of giving up.
    if (failures-- > 0) answer(Object.assign(new Error('getaddrinfo EAI_AGAIN database.test'), { code: 'EAI_AGAIN' }));
    else if (options.all) answer(null, [{ address, family: 4 }]);
    else answer(null, address, 4);
  }) as never);
  onTestFinished(() => lookUp.mockRestore());
  const store = await openPostgres({ url: url.href, report: () => {} });
  onTestFinished(store.close);
  failures = 2;
  // Two queries at the same time need two connections. So the store opens a new one, and asks the name server again.
  expect(await Promise.all([1, 2].map((n) => store.query(`SELECT ${n} AS n, pg_sleep(0.1)`)))).toHaveLength(2);
  // If this were still 2, no new lookup would have happened and the waiting would not have been
  // tested.
  expect(failures).toBeLessThan(2);
});

test('a database connection that breaks at the moment when it is ready does not end the gateway', async () => {
  const ready = Buffer.from('Z\0\0\0\x05I', 'latin1');
  const text = 'SFATAL\0C57P01\0Mterminating connection due to administrator command\0\0';
  // The length field counts its own four bytes but not the letter `E`: 68 characters of text give
  // 72. One character can hold this only while the sum stays below 256.
  const shutdownError = Buffer.from(`E\0\0\0${String.fromCharCode(text.length + 4)}${text}`, 'latin1');
  const url = new URL(await createDatabase(inject('postgresUrl')!));
  const port = Number(url.port);
  let count = 0;
  const proxy = createServer((near) => {
    const far = connect(port, url.hostname);
    const isLast = ++count > 2;
    far.on('data', (data) => {
      // The error goes out in the same write as the ready message, so it arrives just as the
      // connection becomes usable.
      if (isLast || !data.subarray(-ready.length).equals(ready)) near.write(data);
      else near.end(Buffer.concat([data, shutdownError]));
    });
    near.pipe(far);
    for (const socket of [near, far]) socket.on('error', () => {});
  }).listen(0, '127.0.0.1');
  await once(proxy, 'listening');
  url.port = String((proxy.address() as { port: number }).port);
  const store = await openPostgres({ url: url.href, report: () => {} });
  onTestFinished(async () => {
    await store.close();
    proxy.close();
  });
  // Two connections were cut. The third carried the schema update and then, reused from the pool,
  // this query.
  expect([await store.query('SELECT 1 AS n'), count]).toEqual([[{ n: 1 }], 3]);
});

test('thousands of identical database queries do not delay a different one', async () => {
  const store = await openPostgres({ url: await createDatabase(inject('postgresUrl')!), report: () => {} });
  onTestFinished(store.close);
  let answered = 0;
  // All 2,000 calls reach the queue before the next line runs: eight take the connections and
  // 1,992 wait as one kind. In plain order of arrival, nearly all would be answered first.
  const flood = Array.from({ length: 2_000 }, () => store.query('SELECT 1 AS n').then(() => answered++));
  await store.query('SELECT 2 AS n');
  expect(answered).toBeLessThan(100);
  await Promise.all(flood);
});

test('asking the database whether a row exists uses an index, even in a table that was empty a moment ago', async () => {
  const store = await openPostgres({ url: await createDatabase(inject('postgresUrl')!), report: () => {} });
  onTestFinished(store.close);
  const planOf = async (column: string) =>
    JSON.stringify(await store.query(`EXPLAIN SELECT value, ${column} AS is_there FROM json_each(?)`, '[]'));
  // Shows that the plain form does not get the index by itself, so the next assertion really
  // depends on `isThere`.
  expect(await planOf('EXISTS (SELECT 1 FROM friends WHERE did = value)')).not.toContain('Index Cond');
  expect(await planOf(isThere('FROM friends WHERE did = value'))).toContain('Index Cond');
});

test('a database query that has waited for more than a minute fails without being sent', async () => {
  const store = await openPostgres({ url: await createDatabase(inject('postgresUrl')!), report: () => {} });
  onTestFinished(store.close);
  // Keeps the real clock, because the replacement would otherwise call itself without end.
  const now = performance.now.bind(performance);
  let ahead = 0;
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now() + ahead);
  onTestFinished(() => clock.mockRestore());
  // Occupies all eight connections, so the 20 queries after it have to queue.
  const busy = Array.from({ length: 8 }, () => store.query('SELECT pg_sleep(0.5)'));
  const late = Promise.allSettled(Array.from({ length: 20 }, () => store.query('SELECT 1 AS n')));
  // Must come after the calls, which have already noted their starting time. Their wait now counts
  // as over 61 seconds, above the limit of 60.
  ahead = 61_000;
  await Promise.all(busy);
  expect(new Set((await late).map(({ status }) => status))).toEqual(new Set(['rejected']));
  // The failed queries must have given back their places, or this one would never get a
  // connection.
  expect(await store.query('SELECT 1 AS n')).toEqual([{ n: 1 }]);
});
