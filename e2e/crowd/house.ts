/**
 * Thousands of people share one IP address, as at a university. They register, upload backups, send photos to people who are offline, and
 * then all start their apps at the same moment. With the gateway's default rate limits, nobody may be refused or wait long.
 */
import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { startPostgres } from '../../server/testing/postgres';
import {
  connectTestClient,
  createTestIdentity,
  type TestClient,
  type TestIdentity,
  testEnvelope,
} from '../../server/testing/testClient';
import { startGateways } from './gateways';

/**
 * `people` has to be even and at least 2, because half of it serves as an index. `folder` has to
 * contain the built `gateway.js`.
 */
type Options = { people: number; processes: number; folder: string; log(line: string): void };

/**
 * Sizes before base64, which adds a third: a photo travels as 200,000 characters, a backup as
 * 80,000.
 */
const [PHOTO_BYTES, BACKUP_BYTES] = [150_000, 60_000];
/**
 * Each person may store 20 MB of files. All people share one IP address, which may fill a tenth of the database's disk. The files of all
 * people take less than that.
 */
const STORAGE_LIMITS_OF_TEST_GATEWAY = {
  HALVEX_FILES_MB: '20',
  HALVEX_TEXTS_MB: '5',
  HALVEX_DATABASE_DISK_MB: '10000',
};
/** The header in which a proxy tells the gateway the client's IP address. */
const headers = { 'X-Forwarded-For': '203.0.113.5' };
const PEOPLE_REGISTERING_OR_SENDING_PHOTOS_AT_ONCE = 50;
/** The longest pause before a disconnected app connects again. */
const MAX_RECONNECT_DELAY_OF_TEST_APP_MS = 1_000;
/**
 * Compared with the time of `startApp`, which includes failed attempts to connect and the pauses
 * after them.
 */
const MAX_START_TIME_OF_SLOWEST_APP_MS = 10_000;

/** Runs the test, and returns what went wrong, as sentences. */
export async function fillHouse({ people, processes, folder, log: write }: Options): Promise<string[]> {
  const startedAt = performance.now();
  const log = (line: string) => write(`${((performance.now() - startedAt) / 1_000).toFixed(1).padStart(7)} s ${line}`);
  const problems = new Map<string, number>();
  // Counts equal sentences together. If 300 people get status 429 for their handle, the result is
  // one entry, "handle: 429 (300 times)".
  const fail = (what: string) => void problems.set(what, (problems.get(what) ?? 0) + 1);
  const postgres = await startPostgres();
  if (!postgres) throw new Error('PostgreSQL is not installed (Debian: apt-get install postgresql)');
  const gateways = await startGateways({
    count: 1,
    program: join(folder, 'gateway.js'),
    logs: join(folder, 'logs-house'),
    databaseUrl: postgres.url,
    limits: {
      ...STORAGE_LIMITS_OF_TEST_GATEWAY,
      HALVEX_TRUSTED_PROXY: '127.0.0.1',
      HALVEX_PROCESSES: String(processes),
    },
  });
  const origin = gateways.origins[0]!;

  // Tries again until it succeeds, so a refused connection shows up as a longer wait and not as a
  // problem. The random pause keeps thousands of clients from coming back in step.
  async function connect(identity: TestIdentity): Promise<TestClient> {
    for (;;)
      try {
        // Without `await`, a rejected promise would leave the function past the `catch`, and
        // nothing would be tried again.
        return await connectTestClient(origin, { identity, headers });
      } catch {
        await new Promise((resolve) => setTimeout(resolve, Math.random() * MAX_RECONNECT_DELAY_OF_TEST_APP_MS));
      }
  }
  // Records any status but 200 and carries on. A request that fails without an answer rejects
  // instead: `each` records that, but during `startApp` it ends the whole test.
  async function expectOk(what: string, answer: Promise<Response>) {
    const { status } = await answer;
    if (status !== 200) fail(`${what}: ${status}`);
  }
  const ask = ({ token }: TestClient, path: string) =>
    fetch(origin + path, { headers: { ...headers, Authorization: `Bearer ${token}` } });
  // Runs `atOnce` workers that take their next item from one shared counter. Nothing is awaited
  // between the check of `next` and its increase, so no two workers get the same item.
  async function each<T>(
    list: readonly T[],
    run: (one: T, i: number) => Promise<void>,
    atOnce = PEOPLE_REGISTERING_OR_SENDING_PHOTOS_AT_ONCE,
  ) {
    let next = 0;
    const work = async () => {
      while (next < list.length) {
        const i = next++;
        // One person's failure is recorded, and the worker goes on with the next person. `run` has
        // to return a promise, because `catch` is called on its result.
        await run(list[i]!, i).catch((error) => fail(error.message.slice(0, 60)));
      }
    };
    await Promise.all(Array.from({ length: atOnce }, work));
  }

  // Runs twice for each person, in `moveIn` and in `startApp`, so the gateway has to accept the
  // same handle from the same `did` again.
  const register = (client: TestClient, i: number) =>
    expectOk(
      'handle',
      client.post('/quorid/register', { did: client.did, quor_id: `house_${i}`, nickname: `N ${i}` }, headers),
    );

  // The bundle has to be stored before this ends, because in `startApp` somebody else asks for
  // this person's keys.
  async function moveIn(client: TestClient, i: number) {
    const { did, post, identity } = client;
    client.send({
      action: 'PublishBundle',
      data: { bundle: { identity_key: identity.identityKey, keys: 'k'.repeat(3_000) } },
    } as never);
    await client.next('BUNDLE_STORED');
    await register(client, i);
    const copy = { quor_id: `house_${i}`, did, nickname: '', auth_token: 'token', encrypted_blob: 'x'.repeat(2_000) };
    await expectOk('copy', post('/quorid/vault/put', { ...copy, password_set_at: 1 }, headers));
    await expectOk('friends', post('/quorid/vault/people', { base: 0, sealed: 'x'.repeat(4_000) }, headers));
    const backup = { did, envelopeB64: randomBytes(BACKUP_BYTES).toString('base64') };
    await expectOk('backup', post('/backup/upload', backup, { ...headers, 'X-Quor-Did': did }));
  }

  async function sendPhoto(client: TestClient, to: string) {
    client.send({ action: 'PutBlob', data: { data_b64: randomBytes(PHOTO_BYTES).toString('base64') } });
    // A refusal has to end the wait too, or the loop below would never finish. The search covers
    // all events of the client, which is enough because a client sends one photo.
    const isAnswer = ({ event }: { event: string }) => event.startsWith('BLOB_') || event === 'RATE_LIMITED';
    while (!client.events.some(isAnswer)) await new Promise((resolve) => setTimeout(resolve, 20));
    const { event } = client.events.find(isAnswer)!;
    if (event !== 'BLOB_STORED') fail(`photo: ${event}`);
    client.relay(testEnvelope(client.did, to, { ct: 'x'.repeat(1_200) }));
    if ((await client.receipt([]))?.length) fail('text refused');
  }

  /** Connects and asks for everything that the app needs at its start. Returns the milliseconds that it took. */
  async function startApp(identity: TestIdentity, i: number): Promise<number> {
    const at = performance.now();
    const client = await connect(identity);
    here[i] = client;
    await client.receipt([]);
    await register(client, i);
    await expectOk('friends at the start', ask(client, '/quorid/vault/people?rev=1'));
    // Asks for the keys of the next person, and the last one asks for those of the first: of 2000
    // people, number 1999 asks for number 0.
    await expectOk('keys at the start', ask(client, `/prekeys/${identities[(i + 1) % people]!.did}`));
    return performance.now() - at;
  }

  const identities = Array.from({ length: people }, () => createTestIdentity());
  const here: TestClient[] = [];
  try {
    await each(identities, async (identity, i) => {
      here[i] = await connect(identity);
      await moveIn(here[i]!, i);
    });
    log(`${people} people have handles, copies and backups`);
    const half = people / 2;
    // The second half has to be offline before the photos are sent, so that the gateway must keep
    // the messages for them.
    await Promise.all(here.slice(half).map((client) => client.close()));
    // Of 2000 people, number 0 writes to number 1000, and number 999 to number 1999. So everybody
    // in the second half gets exactly one message.
    await each(here.slice(0, half), (client, i) => sendPhoto(client, identities[i + half]!.did));
    log('half of them have sent a photo to somebody who is away');
    await Promise.all(here.slice(0, half).map((client) => client.close()));
    // Deliberately without `each`, whose limit of 50 would spread the rush that is to be measured.
    const waits = await Promise.all(identities.map(startApp));
    waits.sort((a, b) => a - b);
    const [middle, last] = [waits[half]!, waits.at(-1)!];
    log(`all start their apps: half are there after ${Math.round(middle)} ms, the last after ${Math.round(last)} ms`);
    if (last > MAX_START_TIME_OF_SLOWEST_APP_MS) fail(`the last one was back after ${Math.round(last)} ms`);
    // `startApp` has put the new clients into `here`, so this looks at mail that came after the
    // restart. A message that came twice counts as a problem too.
    const waiting = here.slice(half).filter((client) => client.mail().length !== 1);
    if (waiting.length) fail(`${waiting.length} have not got their message`);
    return [...problems].map(([what, count]) => `${what} (${count} times)`);
  } finally {
    // `here` can have gaps if the test fails early, because connections are not made in the order
    // of their indices.
    for (const client of here) client?.socket.terminate();
    await gateways.stop();
    await postgres.stop();
  }
}
