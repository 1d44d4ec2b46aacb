/** Simulates ordinary users for the gateway: they are online for hours, have friends and groups, and sometimes write a message. */
import { randomInt } from 'node:crypto';
import { connectTestClient, type TestClient, testEnvelope } from '../../server/testing/testClient';

const FRIENDS_PER_SIMULATED_PERSON = 200;
const MEMBERS_PER_SIMULATED_GROUP = 200;
/** One message in ten goes to a group. */
const EVERY_NTH_MESSAGE_IS_FOR_GROUP = 10;
/**
 * The intervals at which the app sends heartbeats and asks for the list of online friends, and how soon it sends a heartbeat after sending
 * or receiving a message.
 */
const SIMULATED_APP_HEARTBEAT_INTERVAL_MS = 5_000;
const SIMULATED_APPS_ASK_WHO_IS_ONLINE_EVERY_MS = 15_000;
const SEND_HEARTBEAT_AFTER_RECEIVED_MESSAGE_MS = 100;
/**
 * How many simulated people each process logs in at the same time. The gateway accepts only twenty at a time from one IP address, which
 * several processes share.
 */
const PARALLEL_TEST_LOGINS_PER_PROCESS = 8;
const delivery = Buffer.from('{"event":"INCOMING_MESSAGE"');
const list = Buffer.from('{"event":"ONLINE_PEERS"');
const ct = 'x'.repeat(800);

type Person = TestClient & { saved: string[]; beat(): void; beatSoon(): void };
const people: Person[] = [];
let waits: number[] = [];
let lists = 0;
let lastList: Buffer | undefined;

function live(client: TestClient): Person {
  let asked = false;
  const person: Person = {
    ...client,
    saved: [],
    beat() {
      client.send({ action: 'Heartbeat', data: { client_timestamp: performance.now(), saved: person.saved } });
      person.saved = [];
    },
    beatSoon() {
      if (asked) return;
      asked = true;
      setTimeout(() => {
        asked = false;
        person.beat();
      }, SEND_HEARTBEAT_AFTER_RECEIVED_MESSAGE_MS);
    },
  };
  client.socket.removeAllListeners('message');
  client.socket.on('message', (text: Buffer) => {
    if (text.subarray(0, list.length).equals(list)) {
      lists++;
      lastList = text;
    }
    if (!text.subarray(0, delivery.length).equals(delivery)) return;
    const { data } = JSON.parse(text.toString());
    waits.push(performance.now() - data.envelope.sent_at);
    person.saved.push(data.delivery_id);
    person.beatSoon();
  });
  return person;
}

/** Connects `count` people, each of whom is a friend of the 200 next to them in the list. */
export async function gather(origin: string, count: number) {
  while (people.length < count)
    people.push(
      ...(
        await Promise.all(Array.from({ length: PARALLEL_TEST_LOGINS_PER_PROCESS }, () => connectTestClient(origin)))
      ).map(live),
    );
  for (const [i, person] of people.entries()) {
    const near = Array.from(
      { length: FRIENDS_PER_SIMULATED_PERSON + 1 },
      (_, k) => people.at((i + k - FRIENDS_PER_SIMULATED_PERSON / 2) % people.length)!.did,
    );
    const allow = near.filter((did) => did !== person.did);
    person.send({ action: 'Presence', data: { mode: 'mutual', allow, friends: [] } });
  }
  return people.length;
}

/** Lets people write at random for some time. Returns the milliseconds that each message took. */
export async function liveOn(perSecond: number, seconds: number) {
  const timers: ReturnType<typeof setInterval>[] = [];
  const every = (ms: number, run: () => void) =>
    timers.push(setTimeout(() => void timers.push(setInterval(run, ms)), randomInt(ms)));
  for (const person of people) {
    every(SIMULATED_APP_HEARTBEAT_INTERVAL_MS, person.beat);
    every(SIMULATED_APPS_ASK_WHO_IS_ONLINE_EVERY_MS, () => person.send({ action: 'ListOnline' }));
  }
  function write() {
    const i = randomInt(people.length);
    const from = people[i]!;
    const fields = { ct, sent_at: performance.now() };
    if (randomInt(EVERY_NTH_MESSAGE_IS_FOR_GROUP)) {
      from.relay(
        testEnvelope(
          from.did,
          people[(i + 1 + randomInt(FRIENDS_PER_SIMULATED_PERSON / 2)) % people.length]!.did,
          fields,
        ),
      );
    } else {
      const first = i - (i % MEMBERS_PER_SIMULATED_GROUP);
      const recipients = people.slice(first, first + MEMBERS_PER_SIMULATED_GROUP).map(({ did }) => did);
      const envelope = { ...testEnvelope(from.did, from.did, fields), type: 'GROUP_FANOUT' } as const;
      from.send({ action: 'RelayFanout', data: { recipients, envelope, notify: true } });
    }
    from.beatSoon();
  }
  waits = [];
  every(1_000 / perSecond, write);
  await new Promise((resolve) => setTimeout(resolve, seconds * 1_000));
  for (const timer of timers) clearTimeout(timer);
  return waits;
}

/** Requests the list of online friends `count` times, and waits for each answer. */
export async function listOnline(count: number) {
  for (let i = 0; i < count; i++) {
    const before = lists;
    people[0]!.send({ action: 'ListOnline' });
    while (lists === before) await new Promise(setImmediate);
  }
  const { length } = JSON.parse(String(lastList)).peers;
  if (length !== FRIENDS_PER_SIMULATED_PERSON)
    throw new Error(`${length} of ${FRIENDS_PER_SIMULATED_PERSON} friends are online`);
  return count;
}
