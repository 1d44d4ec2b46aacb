/**
 * Tests that the next release can change the tables of a database that is in use. With PostgreSQL, gateways of the present release keep
 * running on the same database meanwhile.
 */
import { expect, inject, test } from 'vitest';
import { groupIdOf } from '../src/protocol/groups/groupId';
import { schema as postgresSchema } from './store/postgres/schema';
import { schema as sqliteSchema } from './store/sqlite/schema';
import { commit, founding } from './testing/groupCommits';
import { createDatabase } from './testing/postgres';
import { runGateway, temporaryFolder } from './testing/runGateway';
import { connectTestClient, createTestIdentity, testEnvelope } from './testing/testClient';

const server = inject('postgresUrl');
const schema = (server ? postgresSchema : sqliteSchema) as string[];
const nextStep = server
  ? // Each table gets one more column. Gateways of this release go on reading and writing these tables.
    `DO $$ DECLARE name TEXT; BEGIN FOR name IN SELECT tablename FROM pg_tables WHERE schemaname = 'public' LOOP
       EXECUTE format('ALTER TABLE %I ADD COLUMN later TEXT NOT NULL DEFAULT ''''', name); END LOOP; END $$;
     CREATE TABLE later AS SELECT did, mode FROM presence;`
  : 'CREATE TABLE later AS SELECT did, mode FROM presence;';

/**
 * Starts a gateway of the next release, which changes the tables of the database. Gateways that are started later belong to the present
 * release again.
 */
async function startNext(...options: Parameters<typeof runGateway>) {
  schema.push(nextStep);
  try {
    return await runGateway(...options);
  } finally {
    schema.pop();
  }
}

/**
 * Uses many tables of the database: Ann adds a friend, changes a group, writes to Bob, who is offline, and registers a handle. Returns
 * Ann's connection.
 */
async function fillGateway(
  origin: string,
  { ann, bob }: Record<'ann' | 'bob', ReturnType<typeof createTestIdentity>>,
  n: number,
) {
  const writer = await connectTestClient(origin, { identity: ann });
  await writer.befriend(bob.did);
  const ferns = groupIdOf(ann.did, 'r');
  await commit(writer, ferns, n === 1 ? founding([bob.did]) : { kind: 'rename', name: `Ferns ${n}` });
  await writer.next('GROUP_COMMIT', ({ data }) => data.seq === n);
  writer.relay(testEnvelope(ann.did, bob.did, { ct: `letter ${n}` }));
  expect(await writer.receipt()).toBeUndefined();
  const handle = { quor_id: `ann_${n}`, did: ann.did, nickname: 'Ann', avatar: '' };
  expect((await writer.post('/quorid/register', handle)).status).toBe(200);
  return writer;
}

async function expectMessages(origin: string, identity: ReturnType<typeof createTestIdentity>, last: number) {
  const reader = await connectTestClient(origin, { identity });
  const letters = () => reader.mail().map(({ envelope }) => envelope.ct);
  await expect.poll(letters).toEqual(Array.from({ length: last }, (_, i) => `letter ${i + 1}`));
}

test('when the next release changes the tables of a database that is in use, nothing is lost', async () => {
  const dataDir = temporaryFolder();
  const databaseUrl = server && (await createDatabase(server));
  const people = { ann: createTestIdentity(), bob: createTestIdentity() };
  const before = await runGateway({ dataDir, databaseUrl });
  await (await fillGateway(before.origin, people, 1)).close();
  await before.stop();

  const next = await startNext({ dataDir, databaseUrl });
  expect(await next.store.query('SELECT mode FROM later')).toEqual([{ mode: 'mutual' }]);
  await fillGateway(next.origin, people, 2);
  await expectMessages(next.origin, people.bob, 2);
});

test.runIf(server)(
  'gateways of this release keep working on the same database after one of the next release was started',
  async () => {
    const databaseUrl = await createDatabase(server!);
    const people = { ann: createTestIdentity(), bob: createTestIdentity() };
    const before = await runGateway({ databaseUrl });
    // Each connection to the database prepares its SQL statements only once. So use all connections before the next release changes the
    // tables, to test that these statements still work afterwards.
    for (let n = 1; n <= 10; n++) await fillGateway(before.origin, people, n);
    const next = await startNext({ databaseUrl });
    for (let n = 11; n <= 20; n++) await fillGateway(before.origin, people, n);
    await fillGateway(next.origin, people, 21);
    await before.stop();
    const again = await runGateway({ databaseUrl });
    await fillGateway(again.origin, people, 22);
    for (const { origin } of [next, again]) await expectMessages(origin, people.bob, 22);
  },
);
