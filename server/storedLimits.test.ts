/*
 * Starts a gateway, lets it store one blob, and compares its tables and the folders in its data
 * folder with the keys of `storedLimits`.
 */
import { readdirSync } from 'node:fs';
import { expect, inject, test } from 'vitest';
import { storedLimits } from './storedLimits';
import { runGateway, temporaryFolder } from './testing/runGateway';
import { connectTestClient } from './testing/testClient';

test('every table and folder in which the gateway stores something has a limit', async () => {
  const dataDir = temporaryFolder();
  const { origin, store } = await runGateway({ dataDir });
  const ann = await connectTestClient(origin);
  ann.send({ action: 'PutBlob', data: { data_b64: 'YQ==' } });
  await ann.next('BLOB_STORED');
  const tables = await store.query<{ name: string }>(
    inject('postgresUrl')
      ? "SELECT tablename AS name FROM pg_tables WHERE schemaname = 'public'"
      : "SELECT name FROM sqlite_schema WHERE type = 'table'",
  );
  const folders = readdirSync(dataDir, { withFileTypes: true }).filter((entry) => entry.isDirectory());
  // Folders get a trailing slash, as in the key `blobs/`.
  const stored = [...tables.map(({ name }) => name), ...folders.map(({ name }) => `${name}/`)];
  // An empty list would also pass the next check.
  expect(stored.length).toBeGreaterThan(20);
  // Keys without a table or folder do not fail, because some exist only with PostgreSQL.
  expect(stored.filter((name) => !(name in storedLimits))).toEqual([]);
});
