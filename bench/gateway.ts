/** Measures the speed and memory use of the gateway, which runs in a process of its own and gets real WebSocket connections. */
import { type ChildProcess, execFileSync, fork } from 'node:child_process';
import { join } from 'node:path';
import { startPostgres } from '../server/testing/postgres';
import type { LoadCommand } from './load/gatewayLoad';
import {
  ask,
  askAll,
  buildLoad,
  stop,
  sumOf,
  TEST_CLIENT_PROCESSES_PER_GATEWAY,
  withGateway,
  withoutClientLimits,
} from './load/withGateway';
import { median } from './median';

const SECONDS_PER_MEASUREMENT = 4;
const SIMULATED_PEOPLE_ONLINE = 5_000;
const TEST_ENVELOPES_FOR_OFFLINE_PEOPLE = 50_000;
/** How many people are online and how much they write on an ordinary day, and for how many seconds this is simulated. */
const SIMULATED_LOAD_OF_ORDINARY_DAY = { people: 2_000, messagesPerSecond: 100, seconds: 20 };

const MEASURED_REQUESTS_FOR_LIST_OF_ONLINE_FRIENDS = 500;
const MEASUREMENTS_PER_DATABASE = 3;
const GATEWAY_WARM_UP_BEFORE_MEASUREMENT_SECONDS = 15;

type Report = (name: string, value: number, unit: string, target?: string) => void;

async function benchRates(report: Report, folder: string) {
  const bare = fork(join(folder, 'load.js'));
  const others = Array.from({ length: TEST_CLIENT_PROCESSES_PER_GATEWAY }, () => fork(join(folder, 'load.js')));
  try {
    const echoOrigin = `http://127.0.0.1:${await ask(bare, { do: 'serve echo' })}`;
    await withGateway(folder, withoutClientLimits, async (origin, _gateway, people) => {
      await askAll(people, { do: 'relay', origin });
      await askAll(others, { do: 'echo', origin: echoOrigin });
      // Measure the gateway and the plain WebSocket server at the same time, so that other programs on this machine slow both equally.
      const flow: LoadCommand = { do: 'flow', seconds: SECONDS_PER_MEASUREMENT };
      const [relay, echo] = await Promise.all([sumOf(people, flow), sumOf(others, flow)]);
      report(
        'relay between people online',
        relay,
        'envelopes/s',
        `≥ ${Math.round(echo / 2)}, half of a bare echo beside it`,
      );
      const stored = await sumOf(people, {
        do: 'store',
        origin,
        count: TEST_ENVELOPES_FOR_OFFLINE_PEOPLE / TEST_CLIENT_PROCESSES_PER_GATEWAY,
      });
      report('mail stored for people who are away', stored, 'envelopes/s', '≥ 5000');
    });
  } finally {
    stop([bare, ...others]);
  }
}

/**
 * Measures how much memory the gateway needs for people who are online. Starts a new gateway for this, because a gateway remembers each
 * message for a day, and that memory would be counted, too.
 */
const benchMemory = (report: Report, folder: string) =>
  withGateway(folder, withoutClientLimits, async (origin, gateway, people) => {
    await askAll(people, { do: 'log in', origin, count: SIMULATED_PEOPLE_ONLINE / TEST_CLIENT_PROCESSES_PER_GATEWAY });
    const kilobytes = Number(execFileSync('ps', ['-o', 'rss=', '-p', String(gateway.pid)]));
    report(`memory with ${SIMULATED_PEOPLE_ONLINE} people online`, kilobytes / 1024, 'MB', '< 300');
  });

/**
 * Measures how long messages take on an ordinary day. `people` are the processes that simulate the users. Their users have to be online
 * already.
 */
async function reportWaits(report: Report, name: string, people: ChildProcess[], half: number) {
  const perSecond = SIMULATED_LOAD_OF_ORDINARY_DAY.messagesPerSecond / TEST_CLIENT_PROCESSES_PER_GATEWAY;
  const waits = await askAll(people, { do: 'live on', perSecond, seconds: SIMULATED_LOAD_OF_ORDINARY_DAY.seconds });
  waits.sort((a, b) => a - b);
  report(`${name}: half take less than`, waits[Math.floor(waits.length / 2)]!, 'ms', `< ${half}`);
  report(`${name}: 99 in 100 take less than`, waits[Math.floor(waits.length * 0.99)]!, 'ms', '< 150');
}

/** Measures how long messages take on an ordinary day. The gateway has its default settings, also its rate limits. */
const benchDay = (report: Report, folder: string) =>
  withGateway(folder, {}, async (origin, gateway, people) => {
    const perSecond = SIMULATED_LOAD_OF_ORDINARY_DAY.messagesPerSecond / TEST_CLIENT_PROCESSES_PER_GATEWAY;
    const busyMs = async () => {
      const { user, system } = await ask<NodeJS.CpuUsage>(gateway, 'usage');
      return (user + system) / 1_000;
    };
    await askAll(people, {
      do: 'gather',
      origin,
      count: SIMULATED_LOAD_OF_ORDINARY_DAY.people / TEST_CLIENT_PROCESSES_PER_GATEWAY,
    });
    await askAll(people, { do: 'live on', perSecond, seconds: 5 });
    const [busyBefore, startedAt] = [await busyMs(), performance.now()];
    await reportWaits(
      report,
      `${SIMULATED_LOAD_OF_ORDINARY_DAY.people} people, ${SIMULATED_LOAD_OF_ORDINARY_DAY.messagesPerSecond} messages/s`,
      people,
      20,
    );
    const share = ((await busyMs()) - busyBefore) / (performance.now() - startedAt);
    report('share of a core meanwhile', share * 100, '%', '< 33');
    const before = await busyMs();
    await ask(people[0]!, { do: 'list online', count: MEASURED_REQUESTS_FOR_LIST_OF_ONLINE_FRIENDS });
    report(
      'work for a list of 200 friends online',
      ((await busyMs()) - before) / MEASURED_REQUESTS_FOR_LIST_OF_ONLINE_FRIENDS,
      'ms',
      '< 0.3',
    );
  });

/**
 * Compares four gateway processes on PostgreSQL with a single one on SQLite. Measures one and then the other, several times, so that other
 * programs slow both equally.
 */
async function benchSharing(report: Report, folder: string) {
  const postgres = await startPostgres({ durable: true });
  if (!postgres)
    return console.log('  PostgreSQL is not installed (Debian: apt-get install postgresql): no figures for it');
  const shared = { ...withoutClientLimits, HALVEX_DATABASE: postgres.url, HALVEX_PROCESSES: '4' };
  try {
    await withGateway(folder, withoutClientLimits, (oneOrigin, _one, itsPeople) =>
      withGateway(folder, shared, async (sharedOrigin, _shared, theirPeople) => {
        const sides = [
          { name: 'one on SQLite', origin: oneOrigin, people: itsPeople, rates: [] as number[], half: 20 },
          { name: 'four on PostgreSQL', origin: sharedOrigin, people: theirPeople, rates: [] as number[], half: 30 },
        ];
        for (let round = 0; round <= MEASUREMENTS_PER_DATABASE; round++)
          for (const { origin, people, rates } of sides) {
            await askAll(people, { do: 'relay', origin });
            // The first round is a warm-up, in which Node compiles the code that runs often.
            const rate = await sumOf(people, {
              do: 'flow',
              seconds: round ? SECONDS_PER_MEASUREMENT : GATEWAY_WARM_UP_BEFORE_MEASUREMENT_SECONDS,
            });
            if (round) rates.push(rate);
          }
        const least = `≥ ${Math.round(median(sides[0]!.rates))}, as one on SQLite`;
        for (const [i, { name, rates }] of sides.entries())
          report(`relay, ${name}`, median(rates), 'envelopes/s', i ? least : undefined);
        for (const { name, origin, people, half } of sides) {
          await askAll(people, {
            do: 'gather',
            origin,
            count: SIMULATED_LOAD_OF_ORDINARY_DAY.people / TEST_CLIENT_PROCESSES_PER_GATEWAY,
          });
          await reportWaits(report, name, people, half);
        }
      }),
    );
  } finally {
    await postgres.stop();
  }
}

export default async function bench(report: Report) {
  const folder = await buildLoad();
  await benchRates(report, folder);
  await benchMemory(report, folder);
  await benchDay(report, folder);
  await benchSharing(report, folder);
}
