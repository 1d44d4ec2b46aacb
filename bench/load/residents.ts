/** Simulates many people who are online but rarely write. When their gateway stops, they connect to another one, as the app does. */
import { randomInt } from 'node:crypto';
import {
  connectTestClient,
  createTestIdentity,
  type TestClient,
  type TestIdentity,
} from '../../server/testing/testClient';
import type { Did } from '../../src/foundation/records';

const SIMULATED_APP_HEARTBEAT_INTERVAL_MS = 5_000;
const FRIENDS_PER_SIMULATED_PERSON = 10;
/** How many simulated people each process logs in at the same time. */
const PARALLEL_TEST_LOGINS_PER_PROCESS = 8;

type Resident = { client: TestClient; identity: TestIdentity; friends: Did[]; beat?: ReturnType<typeof setTimeout> };
/** `waits`: how many milliseconds each heartbeat took. `moves`: how many milliseconds each person was offline whose gateway had stopped. */
let waits: number[] = [];
let moves: number[] = [];
let moving = 0;

/** Logs in, and tells the gateway which friends may see that this person is online, as the app does. */
async function enter(origin: string, { identity, friends }: Omit<Resident, 'client'>) {
  const client = await connectTestClient(origin, { identity });
  client.send({ action: 'Presence', data: { mode: 'mutual', allow: friends, friends: [] } });
  return client;
}

function live(one: Resident, others: readonly string[]) {
  const { socket, send } = one.client;
  // Remove the listener with which test clients record all events, because the records would fill the memory.
  socket.removeAllListeners('message');
  let askedAt = 0;
  socket.on('message', (text: Buffer) => {
    if (!askedAt || !text.subarray(0, 30).includes('HEARTBEAT_PONG')) return;
    waits.push(performance.now() - askedAt);
    askedAt = 0;
  });
  const beat = () => {
    one.beat = setTimeout(beat, SIMULATED_APP_HEARTBEAT_INTERVAL_MS);
    if (askedAt) return;
    askedAt = performance.now();
    send({ action: 'Heartbeat', data: { client_timestamp: askedAt, saved: [] } });
  };
  one.beat = setTimeout(beat, randomInt(SIMULATED_APP_HEARTBEAT_INTERVAL_MS));
  socket.on('close', () => {
    clearTimeout(one.beat);
    void move(one, others);
  });
}

async function move(one: Resident, others: readonly string[]) {
  const lostAt = performance.now();
  moving++;
  for (let attempt = 0; ; attempt++) {
    await new Promise((resolve) => setTimeout(resolve, attempt ? 1_000 * 1.5 ** attempt : 600 + randomInt(200)));
    const client = await enter(others[attempt % others.length]!, one).catch(() => undefined);
    if (!client) continue;
    moves.push(performance.now() - lostAt);
    moving--;
    one.client = client;
    return live(one, others);
  }
}

/** Connects `count` people. When their gateway stops, they connect to one of the gateways in `others`. */
export async function moveIn(origin: string, count: number, others: readonly string[]) {
  const identities = Array.from({ length: count }, () => createTestIdentity());
  const friendsOf = (i: number) => identities.slice(i + 1, i + 1 + FRIENDS_PER_SIMULATED_PERSON).map(({ did }) => did);
  for (let i = 0; i < count; i += PARALLEL_TEST_LOGINS_PER_PROCESS)
    await Promise.all(
      identities.slice(i, i + PARALLEL_TEST_LOGINS_PER_PROCESS).map(async (identity, k) => {
        const one = { identity, friends: friendsOf(i + k) };
        const client = await enter(origin, one);
        await client.receipt();
        live({ ...one, client }, others);
      }),
    );
  return count;
}

/** Watches people for some seconds. Returns how long the heartbeats took, or how long people were offline whose gateway had stopped. */
export async function watchResidents(seconds: number, who: 'staying' | 'moving') {
  if (who === 'staying') waits = [];
  else moves = [];
  await new Promise((resolve) => setTimeout(resolve, seconds * 1_000));
  if (moving) console.error(`${moving} people have found no gateway yet`);
  return who === 'staying' ? waits : moves;
}
