/**
 * Simulates a gateway after years of use, with ten thousand people. `fillTown` creates their data. `visitTown` checks that nobody has lost
 * any of it, also after the data has moved to PostgreSQL.
 */
import { createCipheriv, createHash, hash } from 'node:crypto';
import { commit, founding } from '../../server/testing/groupCommits';
import { connectTestClient, createTestIdentity, type TestClient, testEnvelope } from '../../server/testing/testClient';
import { groupIdOf } from '../../src/protocol/groups/groupId';

/** Every person in this test has this many messages in their mailbox. */
const MESSAGES_IN_EACH_TEST_MAILBOX = 10;
const TEST_FILE_STORED_AT_GATEWAY_BYTES = 750_000;
/** How many people there are for each one who has a copy of their account, a file or a backup at the gateway, or a group of their own. */
const [PEOPLE_PER_COPY, PEOPLE_PER_FILE, PEOPLE_PER_BACKUP, PEOPLE_PER_GROUP] = [5, 7, 200, 100];
const PEOPLE_LOGGED_IN_AT_ONCE_IN_TOWN_TEST = 40;
const FRIENDS_PER_SIMULATED_PERSON = 20;
const STOP_CHECKING_TEST_DATA_AFTER_PROBLEMS = 40;
/** The text of the message that each person writes after their stored data was checked. */
const TEXT_OF_MESSAGE_SENT_AFTER_CHECKING_OWN_DATA = 'life goes on';

const seedOf = (what: string) => createHash('sha256').update(what).digest();
const identityOf = (i: number) => createTestIdentity(seedOf(`town ${i}`));
const friendsOf = (i: number, dids: readonly string[]) =>
  Array.from({ length: FRIENDS_PER_SIMULATED_PERSON }, (_, k) => dids[(i + k + 1) % dids.length]!);
const handleOf = (i: number) => `town_${i}`;
const bundleOf = (i: number, client: TestClient) => ({
  identity_key: client.identity.identityKey,
  keys: seedOf(`keys ${i}`).toString('hex').repeat(50),
});
const vaultOf = (i: number) => seedOf(`vault ${i}`).toString('base64').repeat(40);
const backupOf = (i: number, did: string) => ({
  did,
  timestamp: i,
  messageCount: 1,
  envelopeB64: seedOf(`backup ${i}`).toString('hex').repeat(4_000),
});
/** Random bytes, because real files are encrypted and cannot be compressed either. */
const fileOf = (i: number) =>
  createCipheriv('aes-256-ctr', seedOf(`file ${i}`), Buffer.alloc(16)).update(
    Buffer.alloc(TEST_FILE_STORED_AT_GATEWAY_BYTES),
  );
const messageTo = (i: number, n: number) => ({ ct: `${i} ${n} ${'x'.repeat(800)}` });

async function each(count: number, run: (i: number) => Promise<void>) {
  let next = 0;
  await Promise.all(
    Array.from({ length: PEOPLE_LOGGED_IN_AT_ONCE_IN_TOWN_TEST }, async () => {
      while (next < count) await run(next++);
    }),
  );
}

async function expectOk(answer: Promise<Response>, what: string) {
  const { status } = await answer;
  if (status !== 200) throw new Error(`${what}: ${status}`);
}

async function copyAccount({ did, post }: TestClient, i: number) {
  const copy = { quor_id: handleOf(i), did, nickname: '', auth_token: `password ${i}`, encrypted_blob: vaultOf(i) };
  await expectOk(post('/quorid/vault/put', copy), 'vault');
  await expectOk(post('/quorid/vault/people', { base: 0, sealed: vaultOf(i) }), 'people');
}

async function moveIn(origin: string, i: number, dids: readonly string[]) {
  const client = await connectTestClient(origin, { identity: identityOf(i) });
  const { did } = client;
  client.send({ action: 'PublishBundle', data: { bundle: bundleOf(i, client) } });
  client.send({ action: 'Presence', data: { mode: 'mutual', allow: friendsOf(i, dids), friends: [] } });
  const quor_id = handleOf(i);
  await expectOk(client.post('/quorid/register', { quor_id, did, nickname: `Nick ${i}`, avatar: '🦊' }), 'handle');
  if (i % PEOPLE_PER_COPY === 0) await copyAccount(client, i);
  if (i % PEOPLE_PER_FILE === 0) {
    client.send({ action: 'PutBlob', data: { data_b64: fileOf(i).toString('base64') } });
    await client.next('BLOB_STORED');
  }
  if (i % PEOPLE_PER_BACKUP === 0)
    await expectOk(client.post('/backup/upload', backupOf(i, did), { 'X-Quor-Did': did }), 'backup');
  if (i % PEOPLE_PER_GROUP === 0) await commit(client, groupIdOf(did, 'r'), founding([did, ...friendsOf(i, dids)]));
  await client.receipt([]);
  await client.close();
}

/** Sends ten messages to everybody. All people get their first message before anybody gets the second. */
async function writeMessages(origin: string, dids: readonly string[]) {
  for (let n = 0; n < MESSAGES_IN_EACH_TEST_MAILBOX; n++) {
    const writer = await connectTestClient(origin, { identity: identityOf(n) });
    for (const [i, did] of dids.entries()) {
      writer.relay(testEnvelope(writer.did, did, messageTo(i, n)));
      if (i % 500 === 499 && (await writer.receipt([]))?.length) throw new Error('a message was refused');
    }
    await writer.receipt([]);
    await writer.close();
  }
}

/** Creates this many people at the gateway, with their files, backups and groups, and with messages in their mailboxes. */
export async function fillTown(origin: string, people: number, log: (line: string) => void): Promise<void> {
  const dids = Array.from({ length: people }, (_, i) => identityOf(i).did);
  await each(people, (i) => moveIn(origin, i, dids));
  log(`${people} people have moved in`);
  await writeMessages(origin, dids);
  log(`${people * MESSAGES_IN_EACH_TEST_MAILBOX} messages wait`);
}

/** Logs all people in, distributed over the gateways. Returns, as sentences, which of their data is missing. */
export async function visitTown(
  origins: readonly string[],
  people: number,
  log: (line: string) => void,
): Promise<string[]> {
  const problems: string[] = [];
  const dids = Array.from({ length: people }, (_, i) => identityOf(i).did);

  async function visit(i: number) {
    if (problems.length > STOP_CHECKING_TEST_DATA_AFTER_PROBLEMS) return;
    const origin = origins[i % origins.length]!;
    const other = origins[(i + 1) % origins.length]!;
    const client = await connectTestClient(origin, { identity: identityOf(i) });
    const { did } = client;
    const check = (what: string, found: unknown, wanted: unknown) => {
      if (JSON.stringify(found) !== JSON.stringify(wanted))
        problems.push(`${what} of ${i}: ${JSON.stringify(found)?.slice(0, 200)}`);
    };
    const ask = async (path: string, headers: Record<string, string> = {}) => {
      const answer = await fetch(other + path, { headers: { Authorization: `Bearer ${client.token}`, ...headers } });
      return answer.ok ? answer.json() : answer.status;
    };
    // The gateway sends the mailbox in order and before new messages, so after its last message all others have arrived.
    const last = messageTo(i, MESSAGES_IN_EACH_TEST_MAILBOX - 1).ct;
    await client
      .next('INCOMING_MESSAGE', ({ data }) => (data.envelope as { ct?: unknown }).ct === last)
      .catch(() => {});
    const texts = client.mail().map(({ envelope }) => (envelope as unknown as { ct: string }).ct);
    // Ignore the new message that another simulated person may already have sent to this one.
    const messages = texts.filter((text) => text !== TEXT_OF_MESSAGE_SENT_AFTER_CHECKING_OWN_DATA);
    const wanted = Array.from({ length: MESSAGES_IN_EACH_TEST_MAILBOX }, (_, n) => messageTo(i, n).ct);
    check('messages', messages, wanted);
    await client.receipt(client.mail().map(({ delivery_id }) => delivery_id!));

    check('keys', await ask(`/prekeys/${did}`), bundleOf(i, client));
    check('handle', ((await ask(`/quorid/${handleOf(i)}`)) as { did?: string }).did, did);
    if (i % PEOPLE_PER_COPY === 0) {
      check('people', await ask('/quorid/vault/people'), { rev: 1, sealed: vaultOf(i) });
      const copy = await client.post('/quorid/vault/fetch', { quor_id: handleOf(i), auth_token: `password ${i}` });
      check('vault', ((await copy.json()) as { encrypted_blob?: string }).encrypted_blob, vaultOf(i));
    }
    if (i % PEOPLE_PER_FILE === 0) {
      const file = await fetch(`${other}/blobs/${hash('sha256', fileOf(i))}`);
      check('file', hash('sha256', Buffer.from(await file.arrayBuffer())), hash('sha256', fileOf(i)));
    }
    if (i % PEOPLE_PER_BACKUP === 0)
      check('backup', await ask(`/backup/latest?did=${did}`, { 'X-Quor-Did': did }), backupOf(i, did));
    if (i % PEOPLE_PER_GROUP === 0) {
      client.send({ action: 'GroupSync', data: { group_id: groupIdOf(did, 'r'), after_seq: 0 } });
      check('group', (await client.next('GROUP_SYNC')).commits.length, 1);
    }
    client.relay(testEnvelope(did, dids[(i + 1) % dids.length]!, { ct: TEXT_OF_MESSAGE_SENT_AFTER_CHECKING_OWN_DATA }));
    check('refusals', await client.receipt([]), undefined);
    await client.close();
  }

  await each(people, (i) => visit(i).catch((error) => void problems.push(`${i}: ${error.message}`)));
  log(`${people} people have looked after what is theirs`);
  return problems;
}
