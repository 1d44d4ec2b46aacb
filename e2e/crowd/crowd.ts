/**
 * Hundreds of people write all the time while gateways and the database are killed. Every message that a gateway has accepted must reach
 * each reader once, in the order of its writer.
 */
import { fork } from 'node:child_process';
import { join } from 'node:path';
import { startPostgres } from '../../server/testing/postgres';
import { askProcess } from '../askProcess';
import { startGateways } from './gateways';
import type { Command, Findings, Plan, Thread, Trouble } from './people';

/**
 * Failures that the test can cause. "gateways" kills a gateway, "stop" shuts one down, and "freeze" pauses one for so long that the other
 * gateways treat it as stopped. "database" restarts PostgreSQL immediately, and "away" keeps it down until apps give up their connections.
 */
const failures = ['gateways', 'stop', 'freeze', 'database', 'away'] as const;
type Failure = (typeof failures)[number];

export type CrowdOptions = {
  seed: number;
  people: number;
  groupSize: number;
  gateways: number;
  /** Whether to run a single gateway with SQLite, which is restarted immediately after each failure. */
  sqlite: boolean;
  /** Which failures happen during the test. */
  kill: Failure | 'all' | 'nothing';
  everyMs: number;
  forMs: number;
  pauseMs: number;
  /** Number of processes that simulate the people. */
  players: number;
  /** The folder with the built gateway and test programs. */
  folder: string;
  log(line: string): void;
};

/** People whose gateway has stopped must be connected to another one within this time. */
const TEST_FAILS_IF_RECONNECTING_TAKES_LONGER_THAN_MS = 15_000;
const MAX_PROBLEMS_OF_EACH_KIND_IN_TEST_REPORT = 12;
const SIMULATED_GATEWAY_FREEZE_MS = 25_000;
const SIMULATED_DATABASE_DOWNTIME_MS = 40_000;

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
const share = (sorted: readonly number[], part: number) => sorted[Math.floor((sorted.length - 1) * part)] ?? 0;
const among = <T>(list: readonly T[]): T => list[Math.floor(Math.random() * list.length)]!;

/** Runs the test, and returns what went wrong, as sentences. An empty list means success. */
export async function crowd(options: CrowdOptions): Promise<string[]> {
  const { seed, people, groupSize, sqlite, everyMs, forMs, pauseMs, players, folder } = options;
  const startedAt = Date.now();
  const secondsAt = (time: number) => `${((time - startedAt) / 1_000).toFixed(2)} s`;
  const log = (line: string) => options.log(`${secondsAt(Date.now()).padStart(9)} ${line}`);
  const problems: string[] = [];
  const postgres = sqlite ? undefined : await startPostgres({ durable: true });
  if (!sqlite && !postgres) throw new Error('PostgreSQL is not installed (Debian: apt-get install postgresql)');
  const gateways = await startGateways({
    count: sqlite ? 1 : options.gateways,
    program: join(folder, 'gateway.js'),
    logs: join(folder, `logs-${seed}`),
    databaseUrl: postgres?.url,
  });
  const { origins } = gateways;
  const nameOf = (port: string) => `gateway ${origins.findIndex((origin) => origin.endsWith(`:${port}`)) + 1}`;
  const children = Array.from({ length: players }, () => fork(join(folder, 'people.js')));
  const askAll = <Answer>(command: Command) => Promise.all(children.map((child) => askProcess<Answer>(child, command)));

  /** The times at which the database was down. It is no fault if people were offline then. */
  const outages: [from: number, to: number][] = [];
  async function restartDatabase(awayMs: number) {
    // PostgreSQL treats SIGINT as an ordinary shutdown, and SIGQUIT like a power failure.
    const signal = among(['SIGINT', 'SIGQUIT'] as const);
    log(`the database ends (${signal})`);
    await postgres!.end(signal);
    const goneAt = Date.now();
    await pause(awayMs);
    await postgres!.start();
    outages.push([goneAt, Date.now()]);
    log('the database is back');
  }

  /** Index of the gateway that was stopped last and has not been started again yet. */
  let down: number | undefined;
  async function nextGateway(signal: 'SIGKILL' | 'SIGTERM') {
    const next = among([...origins.keys()].filter((i) => i !== down));
    const last = sqlite ? next : down;
    down = sqlite ? undefined : next;
    log(`gateway ${next + 1} ends (${signal})`);
    const how = await gateways.end(next, signal);
    if (signal === 'SIGTERM' && how !== '0')
      problems.push(`gateway ${next + 1} was asked to end, and ended with ${how}`);
    if (last === undefined) return;
    await gateways.start(last);
    log(`gateway ${last + 1} is started anew`);
  }

  async function freezeGateway() {
    const next = among([...origins.keys()].filter((i) => i !== down));
    log(`gateway ${next + 1} freezes`);
    await gateways.freeze(next, SIMULATED_GATEWAY_FREEZE_MS);
    log(`gateway ${next + 1} goes on`);
  }

  const run: Record<Failure, () => Promise<void>> = {
    gateways: () => nextGateway('SIGKILL'),
    stop: () => nextGateway('SIGTERM'),
    freeze: freezeGateway,
    database: () => restartDatabase(0),
    away: () => restartDatabase(SIMULATED_DATABASE_DOWNTIME_MS),
  };
  async function fail() {
    const end = Date.now() + forMs;
    for (;;) {
      await pause(Math.min(everyMs, end - Date.now()));
      if (Date.now() >= end) return;
      if (options.kill !== 'nothing') await run[options.kill === 'all' ? among(failures) : options.kill]();
    }
  }

  /** Describes a message that was lost, repeated or out of order, with what its writer and its reader know about it. */
  async function describe({ what, reader, thread, n, on, at }: Trouble): Promise<string> {
    const answers = await askAll<{ at: number; takenAt?: number; on?: string } | null>({ do: 'explain', thread, n });
    const text = answers.find((answer) => answer !== null);
    const taken = text?.takenAt ? `taken at ${secondsAt(text.takenAt)} by ${nameOf(text.on ?? '')}` : 'never taken';
    const written = text ? `written at ${secondsAt(text.at)}, ${taken}` : 'nobody wrote it';
    return `text ${n} of ${thread} ${what} for ${reader} (${nameOf(on)}, ${secondsAt(at)}); ${written}`;
  }

  try {
    const plan = { seed, origins, people, groupSize, step: players, pauseMs } satisfies Partial<Plan>;
    await Promise.all(children.map((child, first) => askProcess(child, { do: 'log in', plan: { ...plan, first } })));
    log(`${people} people are there`);
    const before = Date.now();
    await askAll({ do: 'write' });
    await fail();
    const written = (await askAll<[Thread, number][]>({ do: 'end' })).flat();
    const seconds = (Date.now() - before) / 1_000;
    log('all is written and taken');
    const all = await askAll<Findings>({ do: 'read', written });
    const inOrder = (lists: number[][]) => lists.flat().sort((a, b) => a - b);
    const took = inOrder(all.map((one) => one.took));
    const away = all.flatMap((one) => one.away).sort((a, b) => b.ms - a.ms);
    const gone = inOrder([away.map(({ ms }) => ms)]);
    const texts = written.reduce((sum, [, count]) => sum + count, 0);
    const repeats = all.reduce((sum, one) => sum + one.repeats, 0);
    log(`${texts} texts, ${took.length} deliveries (${Math.round(took.length / seconds)}/s), ${repeats} repeats`);
    log(`half took ${share(took, 0.5)} ms, 99 in 100 ${share(took, 0.99)} ms, the slowest ${share(took, 1)} ms`);
    log(
      `connections lost ${gone.length} times; back after ${share(gone, 0.5)} ms, the last after ${share(gone, 1)} ms`,
    );

    const troubles = all.flatMap((one) => one.troubles);
    const refusals = all.flatMap((one) => one.refusals);
    for (const trouble of troubles.slice(0, MAX_PROBLEMS_OF_EACH_KIND_IN_TEST_REPORT))
      problems.push(await describe(trouble));
    problems.push(
      ...refusals.slice(0, MAX_PROBLEMS_OF_EACH_KIND_IN_TEST_REPORT).map((refusal) => `refused: ${refusal}`),
    );
    for (const [what, list] of Object.entries({ troubles, refusals }))
      if (list.length > MAX_PROBLEMS_OF_EACH_KIND_IN_TEST_REPORT)
        problems.push(`and more: ${list.length} ${what} in all`);
    const helpless = (from: number, to: number) =>
      outages.reduce((sum, outage) => sum + Math.max(0, Math.min(to, outage[1]) - Math.max(from, outage[0])), 0);
    const late = away.filter(
      ({ ms, at }) => ms - helpless(at - ms, at) > TEST_FAILS_IF_RECONNECTING_TAKES_LONGER_THAN_MS,
    );
    for (const { ms, who, from, to, at } of late.slice(0, MAX_PROBLEMS_OF_EACH_KIND_IN_TEST_REPORT))
      problems.push(`${who} was away for ${ms} ms, from ${nameOf(from)} to ${nameOf(to)} at ${secondsAt(at)}`);
    if (late.length > MAX_PROBLEMS_OF_EACH_KIND_IN_TEST_REPORT)
      problems.push(`and more: ${late.length} were away for too long`);
    for (const i of gateways.fallen()) problems.push(`gateway ${i + 1} ended by itself`);
    return problems;
  } finally {
    for (const child of children) child.kill('SIGKILL');
    await gateways.stop();
    await postgres?.stop();
  }
}
