/**
 * Simulates four people who use a gateway while the gateway has all kinds of trouble, in random schedules. Afterwards the stored data has
 * to be right: each confirmed message is there once or was read, the used space of each person is what they have stored, and nothing is
 * left over. `SCHEDULES=100` runs 100 new schedules, `SEED=123` repeats one. Without these, the schedules are always the same.
 */
import { randomBytes } from 'node:crypto';
import { onTestFailed, onTestFinished, test } from 'vitest';
import { type Chance, createChance, seedsToPlay } from '../src/crypto/core/testing/chance';
import type { CipherEnvelope, Did } from '../src/foundation/records';
import type { GatewayAction } from '../src/gateway/wire';
import { groupIdOf } from '../src/protocol/groups/groupId';
import { storedLimits } from './storedLimits';
import { type FragileHost, startFragileHost, type Trouble } from './testing/fragileHost';
import { commit, founding } from './testing/groupCommits';
import { runPushService } from './testing/runPushService';
import { connectTestClient, createTestIdentity, type TestClient, type TestIdentity } from './testing/testClient';

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;
const RANDOM_STEPS_PER_GATEWAY_TEST_RUN = 30;
const STORED_DATA_CONSISTENCY_TIMEOUT_IN_TEST_MS = Number(process.env.PATIENCE_MS ?? 60_000);
/** How many envelopes fit into a mailbox. The limit is low, so that mailboxes get full in this test. */
const MAX_MAILBOX_ENVELOPES_IN_TEST = 100;
const TEST_FILE_QUOTA_PER_PERSON_BYTES = 6 * 16_384;

type Frame = Extract<GatewayAction, { action: 'Relay' | 'RelayFanout' }>;
type Text = {
  id: string;
  readers: readonly Person[];
  /**
   * What became of the message at the gateway. "maybe": the gateway had accepted it, but was then restored from an older copy of its data,
   * which may lack the message.
   */
  state: 'waiting' | 'taken' | 'refused' | 'maybe';
  /** For each reader, how many push notifications they had got when this message was written. */
  pushes: readonly number[];
};
type Person = {
  name: string;
  identity: TestIdentity;
  client?: TestClient;
  /** Frames that the gateway has not confirmed yet. They are sent again until it has, as by a real app. */
  queue: Frame[];
  /** For each message that this person has received, the delivery ids under which it came. There should be only one. */
  got: Map<string, Set<string>>;
  /** The ids of messages that this person has saved and confirmed, so the gateway may have deleted them. */
  saved: Set<string>;
  /** The last account copy, backup and key bundle of this person that the gateway has accepted. It must have them in the end. */
  copy?: { token: string; blob: string };
  backup?: number;
  bundle?: number;
};
type World = {
  host: FragileHost;
  chance: Chance;
  people: Person[];
  texts: Text[];
  pushesTo(person: Person): number;
  /** `isAway` is true while the push service refuses all push notifications. */
  pushes: { isAway: boolean };
  log: string[];
  problems: string[];
};

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** Connects a person to a random gateway, unless they are connected, and tries again until it works. */
async function login({ host, chance }: World, person: Person): Promise<TestClient> {
  for (;;) {
    if (person.client?.socket.readyState === person.client?.socket.OPEN && person.client) return person.client;
    const { origin } = chance.pick(host.gateways);
    person.client = await connectTestClient(origin, { identity: person.identity }).catch(() => undefined);
    if (!person.client) await pause(20);
  }
}

/**
 * Waits until the gateway has confirmed everything. Returns the ids of the envelopes that it has refused, or undefined if the connection
 * broke before that.
 */
const receiptOf = (client: TestClient, saved: string[] = []) =>
  Promise.race([client.receipt(saved).then((refused) => refused ?? []), client.closed.then(() => undefined)]);

/** Sends the frames in a person's queue, again and again, until the gateway has confirmed all of them. */
async function deliver(world: World, person: Person) {
  while (person.queue.length) {
    const client = await login(world, person);
    const frames = [...person.queue];
    for (const frame of frames) client.send(frame);
    const refused = await receiptOf(client);
    if (!refused) {
      await pause(20);
      continue;
    }
    person.queue = person.queue.filter((frame) => !frames.includes(frame));
    for (const { data } of frames) {
      const { id } = data.envelope as CipherEnvelope;
      const text = world.texts.find((one) => one.id === id);
      if (text) text.state = refused.includes(id!) ? 'refused' : 'taken';
    }
  }
}

/** Returns the gateway's time, by which apps date a new password. */
async function timeAt(world: World, person: Person): Promise<number> {
  for (;;) {
    const client = await login(world, person);
    if (!(await receiptOf(client))) continue;
    return client.events.flatMap((one) => (one.event === 'HEARTBEAT_PONG' ? [one.ts!] : [])).at(-1)!;
  }
}

const textsFor = ({ texts }: World, person: Person) => texts.filter(({ readers }) => readers.includes(person));
const countOf = (world: World, person: Person) =>
  textsFor(world, person).filter(({ id }) => !person.saved.has(id)).length;

/**
 * Puts a message into the queue of its writer. `twins` are further recipients, who do not exist. Their DIDs end like those of real readers,
 * and the gateway must not confuse the two.
 */
function compose(world: World, from: Person, readers: readonly Person[], { twins = [] as Did[], size = 10 } = {}) {
  const id = randomBytes(16).toString('base64url');
  const common = { id, sender_did: from.identity.did, notify: true, ct: 'x'.repeat(size) };
  const real = readers.map(({ identity }) => identity.did);
  const dids = world.chance.below(2) ? [...twins, ...real] : [...real, ...twins];
  world.texts.push({ id, readers, state: 'waiting', pushes: readers.map(world.pushesTo) });
  if (dids.length === 1)
    from.queue.push({
      action: 'Relay',
      data: { envelope: { ...common, type: 'MESSAGE', recipient_did: dids[0]! }, notify: true },
    });
  else
    from.queue.push({
      action: 'RelayFanout',
      data: { envelope: { ...common, type: 'GROUP_FANOUT' } as never, recipients: dids, notify: true },
    });
}

/** Notes which messages have arrived on the person's connection, and returns their delivery ids. */
function hear(person: Person) {
  const mail = person.client?.mail() ?? [];
  for (const { envelope, delivery_id } of mail) {
    const id = (envelope as CipherEnvelope).id!;
    person.got.set(id, (person.got.get(id) ?? new Set()).add(delivery_id!));
  }
  return mail.map(({ delivery_id }) => delivery_id!);
}

async function read(world: World, person: Person) {
  for (;;) {
    const client = await login(world, person);
    if (!(await receiptOf(client))) continue;
    const ids = hear(person);
    if (!(await receiptOf(client, ids))) continue;
    for (const id of person.got.keys()) person.saved.add(id);
    return;
  }
}

async function leave(person: Person) {
  hear(person);
  await person.client?.close();
  person.client = undefined;
}

async function post(world: World, person: Person, path: string, body: unknown): Promise<number> {
  for (;;) {
    const client = await login(world, person);
    const headers = { 'X-Quor-Did': person.identity.did };
    const status = await client.post(path, body, headers).then(
      (answer) => answer.status,
      () => 500,
    );
    if (status !== 500 && status !== 401) return status;
    // If the clock of a gateway is wrong, it may refuse an access token as expired. The person then logs in again.
    if (status === 401) await leave(person);
    await pause(20);
  }
}

/** The id of the group that has all four people as members. */
const ferns = ({ people }: World) => groupIdOf(people[0]!.identity.did, 'r');

const steps = {
  async write(world: World, by: Person, other: Person) {
    const count = 1 + world.chance.below(6);
    for (let i = 0; i < count && countOf(world, other) < MAX_MAILBOX_ENVELOPES_IN_TEST / 2; i++)
      compose(world, by, [other], { size: world.chance.pick([10, 10, 20_000]) });
    await deliver(world, by);
  },
  async writeToAll(world: World, by: Person) {
    const readers = world.people.filter((one) => one !== by && countOf(world, one) < MAX_MAILBOX_ENVELOPES_IN_TEST / 2);
    const victim = world.chance.pick(readers);
    const twin = `did:quor:${randomBytes(8).toString('hex')}${victim?.identity.did.slice(-16)}`;
    if (readers.length > 1) compose(world, by, readers, { twins: world.chance.below(2) ? [twin] : [] });
    if (victim) compose(world, by, [victim], { twins: [twin] });
    await deliver(world, by);
  },
  /** Fills mailboxes with signals. If a mailbox is full, the gateway removes signals before it removes any message. */
  async flood(world: World, by: Person, other: Person) {
    const frames = Array.from({ length: MAX_MAILBOX_ENVELOPES_IN_TEST }, (): Frame => {
      const id = randomBytes(16).toString('base64url');
      const envelope = { id, sender_did: by.identity.did, notify: false, ct: 'x'.repeat(100) };
      return world.chance.below(4)
        ? {
            action: 'Relay',
            data: { envelope: { ...envelope, type: 'MESSAGE', recipient_did: other.identity.did }, notify: false },
          }
        : {
            action: 'RelayFanout',
            data: {
              envelope: { ...envelope, type: 'GROUP_FANOUT' } as never,
              recipients: world.people.map(({ identity }) => identity.did),
              notify: false,
            },
          };
    });
    by.queue.push(...frames);
    await deliver(world, by);
  },
  read: (world: World, by: Person) => read(world, by),
  leave: (_: World, by: Person) => leave(by),
  async stay(world: World, by: Person) {
    await login(world, by);
  },
  async kill({ host, chance }: World) {
    await host.kill(chance.below(host.gateways.length), chance.pick([0, 0, -HOUR_MS / 2, HOUR_MS]));
  },
  /**
   * Sets the clock of one gateway wrong for a moment. Then people store a backup or account copy, and store a new one after the clock was
   * corrected. The new one has to count as newer, even if the older one has a later date.
   */
  async clock(world: World, by: Person, other: Person) {
    const { host, chance } = world;
    const i = chance.below(host.gateways.length);
    host.setClock(i, chance.pick([-31 * DAY_MS, -HOUR_MS, HOUR_MS, 31 * DAY_MS]));
    await host.advanceClocks(0);
    const dated = chance.pick(['backup', 'copy'] as const);
    for (const step of [dated, chance.pick(userSteps)]) await steps[step](world, by, other);
    await host.advanceClocks(10_000);
    host.setClock(i, 0);
    await host.advanceClocks(0);
    await steps[dated](world, by);
  },
  async trouble(world: World, by: Person, other: Person) {
    const { host, chance } = world;
    const trouble = chance.pick<Trouble>(host.isShared ? ['full', 'read-only'] : ['full']);
    world.log.push(`  the database: ${trouble}`);
    let work: Promise<unknown> = Promise.resolve();
    await host.causeTrouble(trouble, async () => {
      work = Promise.all([steps.write(world, by, other), steps.copy(world, other), steps.group(world, by)]);
      await Promise.race([work, pause(300)]);
    });
    await work;
  },
  /** Replaces the gateway's data by an older copy. What people have done since this copy was made is lost. */
  async restore(world: World, by: Person, other: Person) {
    const { host, chance, people, texts, log } = world;
    const before = texts.length;
    const things = people.map(({ copy, backup, bundle }) => ({ copy, backup, bundle }));
    const putBack = await host.backUp();
    for (let i = chance.below(8); i >= 0; i--) {
      const step = chance.pick(userSteps);
      const [one, two] = chance.below(2) ? [by, other] : [other, by];
      log.push(`  ${one.name} ${step} ${two.name}, which is lost`);
      await steps[step](world, one, two);
    }
    await putBack();
    for (const [i, person] of people.entries()) Object.assign(person, things[i]);
    for (const text of texts.slice(before)) if (text.state === 'taken') text.state = 'maybe';
    // People who have stayed connected must still get new messages, although the older copy of the data gives these messages numbers that
    // were already used.
    await steps.write(world, by, other);
  },
  async silence({ pushes }: World) {
    pushes.isAway = !pushes.isAway;
  },
  async files(world: World, by: Person) {
    const client = await login(world, by);
    for (let i = 0; i < 8; i++)
      client.send({ action: 'PutBlob', data: { data_b64: randomBytes(2).toString('base64') } });
    await receiptOf(client);
  },
  async backup(world: World, by: Person) {
    const number = world.chance.below(1e9);
    const body = { did: by.identity.did, timestamp: number, messageCount: 1, envelopeB64: 'AAAA' };
    if ((await post(world, by, '/backup/upload', body)) === 200) by.backup = number;
  },
  /**
   * Stores an account copy, in half of the cases with a new password. Sometimes its date is invalid, as from a faulty app, and the gateway
   * has to refuse it.
   */
  async copy(world: World, by: Person) {
    const { chance } = world;
    const isNew = !by.copy || chance.below(2) === 0;
    const copy = { token: isNew ? String(chance.below(1e9)) : by.copy!.token, blob: `copy ${chance.below(1e9)}` };
    const body = {
      quor_id: by.name,
      did: by.identity.did,
      auth_token: copy.token,
      encrypted_blob: copy.blob,
      password_set_at: isNew ? await timeAt(world, by) : 0,
    };
    const isBroken = by.copy && isNew && chance.below(2) === 0;
    if (isBroken) body.password_set_at += 0.5;
    const client = await login(world, by);
    const put = () =>
      client.post('/quorid/vault/put', body).then(
        ({ status }) => status,
        () => 500,
      );
    let status = isBroken ? await put() : await post(world, by, '/quorid/vault/put', body);
    // After a crash, the gateway's time may be slightly earlier than before. So a new password can seem older than the former one, and is
    // refused. Then the app tries again a moment later.
    if (status === 412 && isNew && !isBroken) {
      body.password_set_at = await timeAt(world, by);
      status = await post(world, by, '/quorid/vault/put', body);
    }
    if (status === 200) by.copy = copy;
    else if (!isBroken) world.problems.push(`the account copy of ${by.name} is refused: ${status}`);
  },
  async group(world: World, by: Person) {
    const client = await login(world, by);
    await commit(client, ferns(world), { kind: 'rename', name: String(world.chance.below(1e9)) });
    await receiptOf(client);
  },
  async bundle(world: World, by: Person) {
    const client = await login(world, by);
    const { identityKey } = by.identity;
    const numbers = [1, 2, 3].map(() => world.chance.below(1e9));
    for (const number of numbers)
      client.send({ action: 'PublishBundle', data: { bundle: { identity_key: identityKey, number } as never } });
    if (await receiptOf(client)) by.bundle = numbers.at(-1);
  },
};
/** What people may do at each random step of this test. `hostSteps` has the accidents that may happen to the gateway, such as a crash. */
const userSteps = [
  'write',
  'write',
  'writeToAll',
  'flood',
  'read',
  'leave',
  'stay',
  'files',
  'backup',
  'copy',
  'group',
  'bundle',
] as const;
const hostSteps = ['kill', 'clock', 'trouble', 'restore', 'silence'] as const;

type Room = { did: Did; bytes: number };
/**
 * SQL queries for one gateway with its own database, and for several with a shared one. They find entries that should not exist, and
 * calculate how much space each person uses.
 */
const mailOf = {
  own: {
    noted: 'SELECT did, bytes FROM text_usage',
    orphans: 'SELECT n FROM letters WHERE n NOT IN (SELECT letter FROM mail)',
    lost: 'SELECT letter FROM mail WHERE letter NOT IN (SELECT n FROM letters)',
    room: `SELECT sender AS did, sum(size) + 200 * sum(readers) AS bytes FROM (
      SELECT sender, max(size) AS size, count(*) AS readers FROM mail JOIN letters ON n = letter GROUP BY n) GROUP BY sender`,
  },
  shared: {
    noted: 'SELECT did, bytes FROM text_usage UNION ALL SELECT did, bytes FROM text_changes',
    orphans: 'SELECT id FROM letters WHERE id NOT IN (SELECT letter FROM mail WHERE letter IS NOT NULL)',
    lost: 'SELECT letter FROM mail WHERE letter IS NOT NULL AND letter NOT IN (SELECT id FROM letters)',
    room: `SELECT did, sum(bytes) AS bytes FROM (
      SELECT sender AS did, 600 + CASE WHEN letter IS NULL THEN size ELSE 0 END AS bytes FROM mail
      UNION ALL SELECT sender, size FROM letters) AS all_mail GROUP BY did`,
  },
};
const miscounted = `
  SELECT people.did, people.count, people.bytes FROM people
  LEFT JOIN (SELECT recipient, count(*) AS count, sum(size) AS bytes, sum(quiet) AS quiet FROM mail GROUP BY recipient) AS box
    ON recipient = did
  WHERE people.count <> coalesce(box.count, 0) OR people.bytes <> coalesce(box.bytes, 0) OR people.quiet <> coalesce(box.quiet, 0)`;

/** Repeats a check of the stored data until it finds no problems. Gateways with a shared database write some data only a moment later. */
async function settle(world: World, what: string, findProblems: () => Promise<unknown[]> | unknown[]) {
  const until = performance.now() + STORED_DATA_CONSISTENCY_TIMEOUT_IN_TEST_MS;
  for (;;) {
    const found = await findProblems();
    if (!found.length) return;
    if (performance.now() > until) return void world.problems.push(`${what}: ${JSON.stringify(found.slice(0, 5))}`);
    await pause(50);
  }
}

async function checkBooks(world: World) {
  const { host, people } = world;
  // Moves the clock, because the gateway writes only every ten seconds how much space each person uses.
  await host.advanceClocks(10_000);
  await host.advanceClocks(10_000);
  const { query } = host.gateways[0]!.store;
  const asks = mailOf[host.isShared ? 'shared' : 'own'];
  await settle(world, 'letters that nobody waits for', () => query(asks.orphans));
  await settle(world, 'mail without its letter', () => query(asks.lost));
  if (host.isShared) await settle(world, 'wrong counts of mailboxes', () => query(miscounted));
  const others = `SELECT did, octet_length(encrypted_blob) + ${storedLimits.vault_copies.bytes} AS bytes FROM vault_copies WHERE is_counted = 1
    UNION ALL SELECT sender, octet_length(payload_hex) FROM commits
    UNION ALL SELECT sender, ${storedLimits.late_pushes.bytes} FROM late_pushes`;
  await settle(world, 'room that is not what lies there', async () => {
    const there = [...(await query<Room>(asks.room)), ...(await query<Room>(others))];
    const noted = await query<Room>(asks.noted);
    const sumOf = (rows: Room[], { identity }: Person) =>
      rows.reduce((sum, { did, bytes }) => sum + (did === identity.did ? Number(bytes) : 0), 0);
    return people
      .map((person) => ({ of: person.name, noted: sumOf(noted, person), there: sumOf(there, person) }))
      .filter((one) => one.noted !== one.there);
  });
}

/** Checks that everybody who is offline with unread messages has got a push notification since the last of these was written. */
async function checkWoken(world: World) {
  const { host, people, pushesTo } = world;
  for (const person of people) await leave(person);
  await host.forgetKilled();
  // If the database was replaced by an older copy, it may say that a gateway is sending a push notification right now. Then the other
  // gateways wait for up to three minutes before they send it (`latePushes`).
  for (let i = 0; i < 18; i++) await host.advanceClocks(11_000);
  await settle(world, 'people who were not woken', () =>
    people.flatMap((person) => {
      const unread = textsFor(world, person).filter(({ id, state }) => state === 'taken' && !person.saved.has(id));
      const before = Math.max(-1, ...unread.map(({ readers, pushes }) => pushes[readers.indexOf(person)]!));
      return pushesTo(person) > before ? [] : person.name;
    }),
  );
}

async function checkTexts(world: World) {
  for (const person of world.people) {
    await leave(person);
    await read(world, person);
    const mine = textsFor(world, person);
    const problems = {
      lost: mine.filter(({ id, state }) => state === 'taken' && !person.got.has(id)).length,
      'came under two ids': mine.filter(({ id }) => (person.got.get(id)?.size ?? 0) > 1).length,
      refused: mine.filter(({ state }) => state === 'refused').length,
    };
    for (const [what, count] of Object.entries(problems))
      if (count) world.problems.push(`texts for ${person.name} ${what}: ${count}`);
  }
}

/** Checks that everybody's mailbox is empty after all messages were read, and that as many messages fit into it as at the beginning. */
async function checkRoom(world: World) {
  const { host, people } = world;
  const dids = JSON.stringify(people.map(({ identity }) => identity.did));
  // Delayed push notifications use up storage space of the writer. Gateways with a shared database delete them only a moment after the
  // messages were read.
  await settle(world, 'phones that are still to be woken for what was read', async () => {
    await host.advanceClocks(10_000);
    return host.gateways[0]!.store.query('SELECT did, host, next_at FROM late_pushes');
  });
  await settle(world, 'mail that was read and has not gone', () =>
    host.gateways[0]!.store.query(
      'SELECT recipient, quiet FROM mail WHERE recipient IN (SELECT value FROM json_each(?))',
      dids,
    ),
  );
  const [writer, ...readers] = people;
  // Connects the readers, so that their new messages cause no push notifications, which would use up storage space.
  for (const reader of readers) await login(world, reader);
  for (let i = 0; i < MAX_MAILBOX_ENVELOPES_IN_TEST; i++) compose(world, writer!, readers);
  await deliver(world, writer!);
  await checkTexts(world);
}

async function checkThings(world: World, when: string) {
  const { host, people } = world;
  const { origin, store } = host.gateways[0]!;
  for (const person of people) {
    const { name, copy, backup, bundle, identity } = person;
    // Logs in again to get a new access token, because the last one may have expired.
    await leave(person);
    const client = await login(world, person);
    const headers = { Authorization: `Bearer ${client.token}`, 'X-Quor-Did': identity.did };
    const ask = async (path: string, init: RequestInit = { headers }) => (await fetch(origin + path, init)).json();
    const body = JSON.stringify({ quor_id: name, auth_token: copy?.token });
    const things = {
      backup: [backup, (await ask(`/backup/latest?did=${identity.did}`)).timestamp],
      keys: [bundle, (await ask(`/prekeys/${identity.did}`)).number],
      account: [copy?.blob, (await ask('/quorid/vault/fetch', { method: 'POST', body })).encrypted_blob],
    };
    for (const [what, [left, found]] of Object.entries(things))
      if (left !== found) world.problems.push(`${when} ${name} finds ${found} instead of ${left}: ${what}`);
  }
  const files = await store.query<{ did: Did; count: number }>('SELECT did, count(*) AS count FROM files GROUP BY did');
  for (const { did, count } of files)
    if (count * 16_384 > TEST_FILE_QUOTA_PER_PERSON_BYTES) world.problems.push(`${did} has left ${count} files`);
}

/** Checks that a minute after the test has set all clocks right, each gateway tells its clients the right time. */
async function checkClocks(world: World) {
  const { host, people } = world;
  await host.advanceClocks(60_000);
  for (const [i, { origin }] of host.gateways.entries()) {
    const client = await connectTestClient(origin, { identity: people[0]!.identity });
    await client.receipt([]);
    const wrongByMs = client.events.flatMap((one) =>
      one.event === 'HEARTBEAT_PONG' ? [one.ts! - Date.now()] : [],
    )[0]!;
    if (Math.abs(wrongByMs) > HOUR_MS / 4) world.problems.push(`the clock of gateway ${i} is wrong by ${wrongByMs} ms`);
    await client.close();
  }
}

/** Checks that each gateway can read the group's log and add a commit to it. */
async function checkGroup(world: World) {
  const founder = world.people[0]!;
  await leave(founder);
  for (const { origin } of world.host.gateways) {
    const client = await connectTestClient(origin, { identity: founder.identity });
    const payload = await commit(client, ferns(world), { kind: 'rename', name: origin });
    await client.receipt([]);
    client.send({ action: 'GroupSync', data: { group_id: ferns(world), after_seq: 0 } });
    const { commits, latest_seq } = await client.next('GROUP_SYNC');
    const isWhole = commits.length === latest_seq && commits.every(({ seq }, i) => seq === i + 1);
    if (!isWhole || commits.at(-1)?.payload_hex !== payload)
      world.problems.push(`the log of the group has ${commits.map(({ seq }) => seq)} and ends with ${latest_seq}`);
    await client.close();
  }
}

/**
 * Connects the same person to each gateway, each time with another device. What the person changes on one device has to take effect at all
 * gateways.
 */
async function checkDevices(world: World, owner: Person, friend: Person) {
  const { host } = world;
  const show = (client: TestClient, allow: Did[]) =>
    client.send({ action: 'Presence', data: { mode: 'mutual', allow, friends: [] } });
  const seenBy = async (client: TestClient) => {
    client.send({ action: 'ListOnline' });
    return (await client.next('ONLINE_PEERS')).peers.length;
  };
  await leave(owner);
  const devices = await Promise.all(
    host.gateways.map(({ origin }) => connectTestClient(origin, { identity: owner.identity })),
  );
  show(await login(world, friend), [owner.identity.did]);
  await receiptOf(friend.client!);
  for (const client of devices) {
    show(client, []);
    await client.receipt([]);
    await seenBy(client);
  }
  show(devices[0]!, [friend.identity.did]);
  await settle(world, `devices that do not see ${friend.name}`, async () =>
    (await Promise.all(devices.map(seenBy))).filter((count) => !count),
  );
  for (const client of devices) await client.close();
}

async function run(chance: Chance, log: string[]) {
  const service = await runPushService();
  const host = await startFragileHost({
    pushToLoopback: true,
    mailboxCount: MAX_MAILBOX_ENVELOPES_IN_TEST,
    blobQuotaBytes: TEST_FILE_QUOTA_PER_PERSON_BYTES,
    framesPerSecond: 10_000,
    lookupsPerMinute: 10_000,
    strangersPerAddress: 1_000,
  });
  onTestFinished(service.stop);
  const people = ['ann', 'bob', 'cal', 'dan'].map(
    (name): Person => ({ name, identity: createTestIdentity(), queue: [], got: new Map(), saved: new Set() }),
  );
  const pushesTo = ({ name }: Person) => service.pushes.filter(({ to }) => to === name).length;
  const world: World = { host, chance, people, texts: [], pushesTo, pushes: service.state, log, problems: [] };
  for (const person of people) {
    const subscription = service.subscription(person.name);
    await post(world, person, '/push/subscribe', { did: person.identity.did, subscription });
    // Everybody registers their handle. Otherwise their account copies would be deleted after thirty days.
    await post(world, person, '/quorid/register', { did: person.identity.did, quor_id: person.name });
  }
  await commit(await login(world, people[0]!), ferns(world), founding(people.map(({ identity }) => identity.did)));
  await receiptOf(people[0]!.client!);
  for (let i = 0; i < RANDOM_STEPS_PER_GATEWAY_TEST_RUN; i++) {
    const step = chance.below(4) ? chance.pick(userSteps) : chance.pick(hostSteps);
    const by = chance.pick(people);
    const other = chance.pick(people.filter((one) => one !== by));
    log.push(`${by.name} ${step} ${other.name}`);
    await steps[step](world, by, other);
  }
  // After the random steps, people receive messages that they do not confirm as saved. In half of the tests, all gateways are then killed.
  for (const person of people) await login(world, person);
  await steps.write(world, people[0]!, people[1]!);
  await steps.writeToAll(world, people[2]!);
  const isOff = chance.below(2) === 0;
  for (const i of host.gateways.keys()) {
    if (isOff) await host.kill(i, HOUR_MS);
    host.setClock(i, 0);
  }
  await host.advanceClocks(0);
  service.state.isAway = false;
  log.push(isOff ? 'the power fails, then all is calm' : 'all is calm');
  await checkWoken(world);
  await checkBooks(world);
  await checkTexts(world);
  await checkBooks(world);
  await checkRoom(world);
  await checkClocks(world);
  await checkGroup(world);
  await checkDevices(world, people[2]!, people[3]!);
  await checkThings(world, 'at once');
  // A month later, everybody still has to find their account copy, backup and key bundle. The gateway may delete only what nobody needs.
  await host.advanceClocks(32 * DAY_MS);
  await checkThings(world, 'a month later');
  return world.problems;
}

// Each series of random steps is a separate test, so that its gateways are stopped before the next series begins.
test.each(seedsToPlay(2))(
  'stored data is correct after random crashes, wrong clocks, full disks and lost data: SEED=%i',
  { timeout: 600_000 },
  async (seed) => {
    const log: string[] = [];
    // Logs all random steps if the test fails. This also works if the test hangs and is ended by its time limit.
    onTestFailed(() => console.log([`SEED=${seed}`, ...log].join('\n')));
    const problems = await run(createChance(seed), log).catch((error) => [error.stack]);
    if (problems.length) throw new Error(problems.join('\n'));
  },
);
