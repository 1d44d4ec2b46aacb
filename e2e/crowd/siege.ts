/**
 * 200 people with IP addresses of their own write, send photos and sign in, while an attacker tries to fill the gateway from a single
 * address. Nobody may be refused, or wait more than a second longer than before the attack.
 */
import { fork } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { startPostgres } from '../../server/testing/postgres';
import { connectTestClient, createTestIdentity, testEnvelope } from '../../server/testing/testClient';
import type { GatewayEvent } from '../../src/gateway/wire';
import { startGateways } from './gateways';

type Options = {
  /**
   * What the attacker tries to use up: "pushes", "files" (space for uploads) or "marks" (the ids that the gateway remembers to recognise
   * duplicates).
   */
  attack: string;
  seconds: number;
  sqlite: boolean;
  folder: string;
  log(line: string): void;
};
type Kind = 'text' | 'photo' | 'login';

const SIMULATED_ORDINARY_USERS_DURING_ATTACK = 200;
const TIME_BEFORE_SIMULATED_ATTACK_MS = 20_000;
/** The average pause between two actions of one person. */
const AVERAGE_PAUSE_BETWEEN_USER_ACTIONS_MS = 2_000;
const TEST_PHOTO_BYTES = 30_000;
const GATEWAY_ANSWER_TIMEOUT_IN_ATTACK_TEST_MS = 15_000;
const MAX_ACCEPTED_SLOWDOWN_DURING_ATTACK_MS = 1_000;
/** Size of the disk on which PostgreSQL stores its data. */
const DISK_SIZE_OF_TEST_DATABASE_MB = '1500';
/** Small limits, so that the attacker reaches them within two minutes. */
const STORAGE_LIMITS_OF_TEST_GATEWAY = { HALVEX_FILES_MB: '50', HALVEX_TEXTS_MB: '50' };

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

export async function besiege({ attack, seconds, sqlite, folder, log }: Options): Promise<string[]> {
  const postgres = sqlite ? undefined : await startPostgres();
  const logs = join(folder, 'logs-siege');
  rmSync(logs, { recursive: true, force: true });
  const gateways = await startGateways({
    count: 1,
    program: join(folder, 'gateway.js'),
    logs,
    databaseUrl: postgres?.url,
    limits: {
      ...STORAGE_LIMITS_OF_TEST_GATEWAY,
      HALVEX_TRUSTED_PROXY: '127.0.0.1',
      ...(postgres && { HALVEX_DATABASE_DISK_MB: DISK_SIZE_OF_TEST_DATABASE_MB }),
    },
  });
  const origin = gateways.origins[0]!;
  const problems: string[] = [];
  let took: Record<Kind, number[]> = { text: [], photo: [], login: [] };
  let isOver = false;

  async function live(i: number) {
    const identity = createTestIdentity();
    const headers = { 'X-Forwarded-For': `198.18.${i >> 8}.${i & 255}` };
    const connect = () => connectTestClient(origin, { identity, headers });
    let client = await connect();
    /** Waits for the client's next event for which `isIt` returns true. Deletes all recorded events, to save memory. */
    const hear = (isIt: (event: GatewayEvent) => boolean) =>
      new Promise<GatewayEvent>((resolve, reject) => {
        const timer = setTimeout(() => reject(new Error('no answer')), GATEWAY_ANSWER_TIMEOUT_IN_ATTACK_TEST_MS);
        const { socket, events } = client;
        const look = (data: Buffer) => {
          events.length = 0;
          const event = JSON.parse(data.toString()) as GatewayEvent;
          if (!isIt(event)) return;
          clearTimeout(timer);
          socket.off('message', look);
          resolve(event);
        };
        socket.on('message', look);
      });
    const doings: Record<Kind, () => Promise<number>> = {
      async text() {
        const reader = await connectTestClient(origin, { headers });
        const arrived = reader.next('INCOMING_MESSAGE');
        const startedAt = performance.now();
        client.relay(testEnvelope(client.did, reader.did, { ct: 'x'.repeat(800) }));
        await Promise.race([
          arrived,
          pause(GATEWAY_ANSWER_TIMEOUT_IN_ATTACK_TEST_MS).then(() => Promise.reject(new Error('no text'))),
        ]);
        reader.socket.terminate();
        return startedAt;
      },
      async photo() {
        const startedAt = performance.now();
        client.send({ action: 'PutBlob', data: { data_b64: randomBytes(TEST_PHOTO_BYTES).toString('base64') } });
        const answer = await hear(({ event }) => event.startsWith('BLOB_') || event === 'RATE_LIMITED');
        if (answer.event !== 'BLOB_STORED') throw new Error(JSON.stringify(answer));
        return startedAt;
      },
      async login() {
        client.socket.terminate();
        const startedAt = performance.now();
        client = await connect();
        return startedAt;
      },
    };
    const kinds: Kind[] = ['text', 'text', 'text', 'photo', 'login'];
    while (!isOver) {
      await pause(Math.random() * 2 * AVERAGE_PAUSE_BETWEEN_USER_ACTIONS_MS);
      const kind = kinds[Math.floor(Math.random() * kinds.length)]!;
      const times = took;
      try {
        const startedAt = await doings[kind]();
        times[kind].push(performance.now() - startedAt);
      } catch (error) {
        problems.push(`${kind}: ${(error as Error).message}`);
        if (client.socket.readyState !== 1) client = await connect();
      }
    }
    client.socket.terminate();
  }

  /** Logs how long people's actions took in this phase of the test, and returns the longest time for each kind of action. */
  function endPhase(name: string): Record<string, number> {
    const most: Record<string, number> = {};
    for (const [kind, times] of Object.entries(took)) {
      times.sort((a, b) => a - b);
      most[kind] = times.at(-1) ?? 0;
      const half = times[Math.floor(times.length / 2)] ?? 0;
      log(
        `${name}: ${times.length} × ${kind}, half within ${half.toFixed()} ms, all within ${most[kind]!.toFixed()} ms`,
      );
    }
    took = { text: [], photo: [], login: [] };
    return most;
  }

  const living = Array.from({ length: SIMULATED_ORDINARY_USERS_DURING_ATTACK }, (_, i) => live(i));
  await pause(TIME_BEFORE_SIMULATED_ATTACK_MS / 4);
  endPhase('arriving');
  await pause(TIME_BEFORE_SIMULATED_ATTACK_MS);
  const before = endPhase('in peace');
  const attacker = fork(join(folder, 'attacker.js'), [origin, attack]);
  await new Promise((resolve) => attacker.once('message', resolve));
  endPhase('while it is being prepared');
  await pause(seconds * 1_000);
  const meanwhile = endPhase(`under attack (${attack})`);
  attacker.kill('SIGKILL');
  isOver = true;
  await Promise.allSettled(living);
  for (const [kind, ms] of Object.entries(meanwhile))
    if (ms > before[kind]! + MAX_ACCEPTED_SLOWDOWN_DURING_ATTACK_MS)
      problems.push(`${kind} took ${ms.toFixed()} ms, before ${before[kind]!.toFixed()}`);
  const said = readFileSync(join(logs, 'gateway-1.log'), 'utf8');
  if (!said.includes('203.0.113.66')) problems.push('the log does not name the address');
  await gateways.stop();
  await postgres?.stop();
  return problems;
}
