import { readdirSync, readFileSync, statfsSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Did } from '../../../src/foundation/records';
import { createChores } from '../../chores';
import { createClock } from '../../clock';
import { createDisk } from '../../disk';
import { startGateway } from '../../gateway';
import { createMailbox, deliveryId, type MailboxItem } from '../../mail/mailbox';
import { defaultSettings } from '../../settings';
import { damage } from '../../testing/damage';
import { asIfKilled, runGateway, temporaryFolder } from '../../testing/runGateway';
import { connectTestClient, createTestIdentity, testEnvelope } from '../../testing/testClient';
import { openSqlite, storeIn } from './sqliteStore';

function openMailbox(path: string, now = Date.now, onLost: (error: unknown) => void = () => {}) {
  const sqlite = openSqlite({
    path,
    onLost(error) {
      onLost(error);
      mailbox.reload();
    },
  });
  const chores = createChores(now, (error) => expect.unreachable(String(error)));
  const sockets = () => ({ isOnline: () => false });
  const mailbox = createMailbox({
    sqlite,
    chores,
    settings: defaultSettings(),
    disk: { hasRoomFor: () => true, freeBytes: () => 0 },
    allowances: { hasRoom: () => true, use: () => {} },
    sockets,
    clock: createClock(now),
    sources: { surroundingsOf: () => '192.0.2.1' },
    acceptedRows: { sourceOf: () => 0, add() {} },
  });
  const close = () => {
    chores.stop();
    sqlite.close();
  };
  const itemsOf = (did: Did) => {
    let items: MailboxItem[] = [];
    mailbox.after(did, 0, (page) => {
      items = page;
    });
    return items;
  };
  return { sqlite, chores, mailbox, itemsOf, close };
}

test('when the disk is full, nothing is confirmed that was not written', async () => {
  const losses: unknown[] = [];
  const path = join(temporaryFolder(), 'gateway.db');
  const { sqlite, mailbox, itemsOf, close } = openMailbox(path, Date.now, (error) => losses.push(error));
  const bob = 'did:quor:6ba8b859ba0e827383220b02a6bb5dba';
  const send = (key: string, text: string) => mailbox.file(mailbox.createItem(key, text), bob, [bob], false);

  send('small', '{}');
  await sqlite.committed();
  sqlite.read('PRAGMA max_page_count = 100').one();
  for (let i = 0; i < 10; i++) send(`large ${i}`, 'x'.repeat(100_000));
  await expect(sqlite.committed()).rejects.toThrow('full');
  expect(losses).toHaveLength(1);
  // The envelopes that did not fit on the disk were not confirmed, so the sender sends them again later. Then they must not count as
  // duplicates.
  expect(itemsOf(bob).map(({ key }) => key)).toEqual(['small']);
  sqlite.read('PRAGMA max_page_count = 100000').one();
  expect(send('large 0', 'x'.repeat(100_000))).toMatchObject([[bob, { stored: true, dropped: 0 }]]);
  await sqlite.committed();
  expect(itemsOf(bob).map(({ key }) => key)).toEqual(['small', 'large 0']);
  close();
});

/** Opens a database with simulated timers, so that it writes only when the test moves the time. */
function openHolding() {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const sqlite = openSqlite({ path: join(temporaryFolder(), 'gateway.db'), onLost: expect.unreachable });
  let writes = 0;
  const holding = sqlite.holdBack(() => {
    writes++;
  });
  return { sqlite, holding, writes: () => writes };
}

test('many new envelopes are written in several steps, because everybody waits while the database writes', () => {
  const { sqlite, holding, writes } = openHolding();
  const soonAfter = (bytes: number) => {
    holding.mark(bytes);
    vi.advanceTimersByTime(1);
    return writes();
  };
  expect([soonAfter(1_000_000), soonAfter(2_000_000), soonAfter(1_000_000)]).toEqual([0, 1, 1]);
  sqlite.close();
});

test('if megabytes of changes wait in memory, they are written immediately, but not during a transaction that may be undone', async () => {
  const { sqlite, holding, writes } = openHolding();
  const afterThisInput = () => new Promise((resolve) => process.nextTick(() => setImmediate(resolve)));
  holding.mark(3_000_000);
  expect(writes()).toBe(0);
  await afterThisInput();
  expect(writes()).toBe(1);

  const insert = sqlite.write('INSERT INTO secrets VALUES (?, ?)');
  const isThere = () => sqlite.read("SELECT 1 FROM secrets WHERE name = 'a'").one() !== undefined;
  const undone = sqlite.undoable(async () => {
    insert('a', 'b');
    holding.mark(3_000_000);
    await afterThisInput();
    expect([isThere(), writes()]).toEqual([true, 1]);
    throw new Error('no');
  });
  await expect(undone).rejects.toThrow('no');
  expect(isThere()).toBe(false);
  vi.advanceTimersByTime(1);
  expect(writes()).toBe(2);
  sqlite.close();
});

test('many short envelopes to hundreds of people are written in several steps, so that other clients do not wait long', () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const { sqlite, mailbox, close } = openMailbox(join(temporaryFolder(), 'gateway.db'));
  const written = () => sqlite.read<{ n: number }>('SELECT count(*) AS n FROM mail').one()!.n;
  const didOf = (i: number): Did => `did:quor:${String(i).padStart(32, '0')}`;
  const readers = Array.from({ length: 250 }, (_, i) => didOf(i));
  let count = 0;
  while (!written() && count < 100) {
    mailbox.file(mailbox.createItem(`${count++}`, '{}'), didOf(0), readers, false);
    vi.advanceTimersByTime(0);
  }
  expect(count * readers.length).toBeLessThan(5_000);
  close();
});

test('an envelope to several people is kept until the last of them has confirmed it', async () => {
  const { sqlite, mailbox, itemsOf, close } = openMailbox(join(temporaryFolder(), 'gateway.db'));
  // All four DIDs end in the same way, and anybody can create such a DID. The gateway must not confuse these recipients.
  const people = ['a', 'b', 'c', 'd'].map((letter) => `did:quor:${letter.repeat(24)}01234567`);
  const item = mailbox.createItem('key', '{}');
  mailbox.file(item, people[0]!, people, false);
  const settle = (at: number) => mailbox.removeEnvelopes(people[at]!, [[deliveryId(item, people[at]!), item.n]]);
  // The first reader confirms the envelope before it is written to the disk, and the others do so afterwards.
  settle(0);
  await sqlite.committed();
  const waiting = () => people.map((did) => itemsOf(did).length);
  expect(waiting()).toEqual([0, 1, 1, 1]);
  settle(1);
  settle(1);
  sqlite.commit();
  settle(3);
  expect(waiting()).toEqual([0, 0, 1, 0]);
  settle(2);
  sqlite.commit();
  expect(sqlite.read('SELECT n FROM letters').all()).toEqual([]);
  close();
});

test('if an envelope gets the number of an expired one, it is still delivered only to its own recipient', () => {
  const path = join(temporaryFolder(), 'gateway.db');
  const [bob, eve] = ['did:quor:b', 'did:quor:e'];
  let time = Date.now();
  const open = () => openMailbox(path, () => time);

  const first = open();
  first.mailbox.file(first.mailbox.createItem('old', '{}', 1_000), eve, [bob], false);
  first.sqlite.commit();
  time += 60_000;
  first.chores.run();
  first.close();
  const second = open();
  second.mailbox.file(second.mailbox.createItem('new', '{}'), bob, [eve], false);
  expect([bob, eve].map((did) => second.itemsOf(did).map(({ n, key }) => [n, key]))).toEqual([[], [[1, 'new']]]);
  second.close();
});

test('a gateway does not open the database of a newer version', () => {
  const path = join(temporaryFolder(), 'gateway.db');
  const sqlite = openSqlite({ path, onLost: () => {} });
  sqlite.write('PRAGMA user_version = 1000')();
  sqlite.close();
  expect(() => openSqlite({ path, onLost: () => {} })).toThrow('newer version');
});

test("each problem that the gateway's operator has to solve is logged only once, and never with a whole DID", async () => {
  const said: string[] = [];
  const dataDir = temporaryFolder();
  const gateway = await runGateway({ dataDir, log: (line) => said.push(line) });
  const ann = await connectTestClient(gateway.origin);
  const id = ann.did.slice('did:quor:'.length);
  // There is a file where the gateway needs the folder "backups", so it cannot create this folder, and each upload of a backup fails.
  writeFileSync(join(dataDir, 'backups'), '');
  for (let i = 0; i < 2; i++) {
    expect((await fetch(`${gateway.origin}/ws`)).status).toBe(426);
    const backup = { did: ann.did, timestamp: 1, messageCount: 1, envelopeB64: 'AAAA' };
    expect((await ann.post('/backup/upload', backup, { 'X-Quor-Did': ann.did })).status).toBe(500);
  }
  expect(said).toEqual([expect.stringContaining('"Upgrade"'), expect.stringContaining(`${id.slice(0, 8)}…`)]);
  expect(said.join()).not.toContain(id);
});

test('free space inside the database file can be used for messages, but not for uploaded files or for the journal', () => {
  const { bavail, bsize } = statfsSync(tmpdir());
  const roomFor = (reserved: number, spare: number) => {
    const disk = createDisk({
      dataDir: tmpdir(),
      settings: { ...defaultSettings(), reservedBytes: reserved * bavail * bsize },
      sqlite: { spareBytes: () => spare * bavail * bsize },
      allowances: { heaviest: async () => undefined },
      say: () => {},
    });
    return (['files', 'mail', 'live'] as const).filter((what) => disk.hasRoomFor(what));
  };
  expect([roomFor(0.5, 0), roomFor(12, 0), roomFor(12, 1), roomFor(20, 100)]).toEqual([
    ['files', 'mail', 'live'],
    ['live'],
    ['mail', 'live'],
    [],
  ]);
});

test("the gateway's log says what is refused on a full disk, without repeating it for each message", () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const { bavail, bsize } = statfsSync(tmpdir());
  const settings = { ...defaultSettings(), reservedBytes: 0 };
  const said: string[] = [];
  const disk = createDisk({
    dataDir: tmpdir(),
    settings,
    sqlite: { spareBytes: () => 0 },
    allowances: { heaviest: async () => undefined },
    say: (line) => void said.push(line.replace(/^.*: /, '')),
  });
  for (const reserved of [0.5, 1.2, 0.95, 1.2, 12, 20, 0.5]) {
    settings.reservedBytes = reserved * bavail * bsize;
    vi.advanceTimersByTime(200);
    disk.hasRoomFor('files');
  }
  expect(said).toEqual([
    'new files are refused',
    'mail for people who are away is refused',
    'all mail is refused',
    'the disk has room again',
  ]);
});

test("if the gateway's disk is full, people who are online can still write to each other, but nobody can write to people who are away", async () => {
  const { bavail, bsize } = statfsSync(tmpdir());
  const gateway = await runGateway({ reservedBytes: 12 * bavail * bsize });
  const [ann, bob] = [await connectTestClient(gateway.origin), await connectTestClient(gateway.origin)];
  ann.relay(testEnvelope(ann.did, createTestIdentity().did));
  expect(await ann.next('MAILBOX_FULL')).toMatchObject({ stored: false });
  expect(await ann.receipt()).toHaveLength(1);
  ann.relay(testEnvelope(ann.did, bob.did, { text: 'live' }));
  await bob.next('INCOMING_MESSAGE');
  expect(await ann.receipt()).toBeUndefined();
  bob.send({ action: 'PublishBundle', data: { bundle: { identity_key: bob.identity.identityKey } } });
  expect(await bob.next('BUNDLE_REJECTED')).toMatchObject({ reason: 'the gateway has no room left' });
});

test("if the gateway's disk is full, handles and push subscriptions can be renewed, but no new ones can be registered", async () => {
  const gateway = await runGateway({ pushToLoopback: true });
  const { did, post } = await connectTestClient(gateway.origin);
  const keys = { p256dh: Buffer.alloc(65).toString('base64url'), auth: Buffer.alloc(16).toString('base64url') };
  const ask = async (name: string, auth = keys.auth) => {
    const subscription = { endpoint: `https://push.example.org/${name}`, keys: { ...keys, auth } };
    const answers = [
      await post('/quorid/register', { did, quor_id: name }),
      await post('/push/subscribe', { did, subscription }),
    ];
    return answers.map(({ status }) => status);
  };
  expect(await ask('fern')).toEqual([200, 200]);
  expect(await ask('fern', 'A'.repeat(60_000))).toEqual([200, 400]);
  gateway.settings.reservedBytes = Number.MAX_SAFE_INTEGER;
  expect([await ask('fern'), await ask('moss')]).toEqual([
    [200, 200],
    [507, 507],
  ]);
});

test('the gateway continues to run when it cannot store how much space each person uses', async () => {
  const said: string[] = [];
  const gateway = await runGateway({ log: (line) => void said.push(line) });
  const { query } = gateway.store;
  await query("CREATE TRIGGER no_room BEFORE INSERT ON text_usage BEGIN SELECT RAISE(ABORT, 'no room'); END");
  const ann = await connectTestClient(gateway.origin);
  ann.relay(testEnvelope(ann.did, createTestIdentity().did));
  await ann.receipt();
  expect(said.join()).toContain('no room');
});

test('a NUL character in a stored text is replaced, and the text after it is kept', async () => {
  const { sqlite, close } = openMailbox(':memory:');
  const { query } = storeIn(sqlite);
  await query('INSERT INTO secrets VALUES (?, ?)', 'name', 'be\0hind');
  expect(await query('SELECT value FROM secrets')).toEqual([{ value: 'be\ufffdhind' }]);
  close();
});

test('a gateway does not start with an emptied database file', async () => {
  const dataDir = temporaryFolder();
  writeFileSync(join(dataDir, 'gateway.db'), '');
  await expect(startGateway({ dataDir })).rejects.toThrow('is empty');
});

test('after a crash or an error, a gateway searches its database for damage, and does not start if it finds any', async () => {
  const dataDir = temporaryFolder();
  const path = join(dataDir, 'gateway.db');
  await (await startGateway({ dataDir })).stop();
  damage(path, 'account_people');
  const gateway = await startGateway({ dataDir });
  const killed = asIfKilled(dataDir);
  // This query reads the damaged table, so the gateway notices the damage.
  await expect(gateway.store.query('SELECT * FROM account_people')).rejects.toThrow('malformed');
  await gateway.stop();
  await expect(startGateway({ dataDir: killed })).rejects.toThrow('page');
  await expect(startGateway({ dataDir })).rejects.toThrow('page');
});

test("after a message was delivered, neither the message nor its recipient can be found on the gateway's disk", async () => {
  const dataDir = temporaryFolder();
  const gateway = await runGateway({ dataDir });
  const ann = await connectTestClient(gateway.origin);
  const bob = createTestIdentity();
  const isOnDisk = (text: string) =>
    readdirSync(dataDir).some(
      (name) => name.startsWith('gateway.db') && readFileSync(join(dataDir, name)).includes(text),
    );
  ann.relay(testEnvelope(ann.did, bob.did, { text: 'heron', ct: 'x'.repeat(9_000), end: 'kestrel' }));
  await ann.receipt();
  expect(['heron', 'kestrel', bob.did.slice(-16)].map(isOnDisk)).toEqual([true, true, true]);
  const client = await connectTestClient(gateway.origin, { identity: bob });
  const { data } = await client.next('INCOMING_MESSAGE');
  await client.receipt([data.delivery_id!]);
  gateway.advance(600_000);
  expect(['heron', 'kestrel', bob.did.slice(-16)].map(isOnDisk)).toEqual([false, false, false]);
});
