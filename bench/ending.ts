/** Two gateways share all users. Measures what users notice when one of the two stops, as it does in every update. */
import { defaultSettings } from '../server/settings';
import { startPostgres } from '../server/testing/postgres';
import {
  askAll,
  buildLoad,
  TEST_CLIENT_PROCESSES_PER_GATEWAY,
  withGateway,
  withoutClientLimits,
} from './load/withGateway';

/** The number of simulated people. On a small machine, set it by an environment variable, as in `PEOPLE=3000`. */
const SIMULATED_PEOPLE_ONLINE = Number(process.env.PEOPLE) || Math.min(15_000, defaultSettings().connections);
const SECONDS_MEASURED_AFTER_GATEWAY_STOPS = 30;

type Report = (name: string, value: number, unit: string, target?: string) => void;

export default async function bench(report: Report) {
  const folder = await buildLoad();
  // Without a database the benchmark ends here, before the `try`, since there is nothing to stop
  // yet.
  const postgres = await startPostgres({ durable: true });
  if (!postgres) return console.log('  PostgreSQL is not installed (Debian: apt-get install postgresql)');
  const shared = { ...withoutClientLimits, HALVEX_DATABASE: postgres.url, HALVEX_STUN_PORT: '0' };
  // People per client process: half of them belong to each gateway, divided among its processes.
  // With 4 processes, 15,000 people would give 1,875 each. Rounding down can leave out a few.
  const count = Math.floor(SIMULATED_PEOPLE_ONLINE / 2 / TEST_CLIENT_PROCESSES_PER_GATEWAY);
  // Starts from 0, so an empty list gives 0, and avoids passing thousands of values as arguments
  // to `Math.max`.
  const longest = (values: number[]) => values.reduce((most, one) => Math.max(most, one), 0);
  try {
    // The gateway that ends is nested inside the one that stays, so the outer one keeps running
    // until both groups have been measured.
    await withGateway(folder, shared, (origin, _gateway, staying) =>
      withGateway(folder, shared, async (endingOrigin, ending, moving) => {
        // Only the moving people are told of another gateway, the one they can go to later.
        await Promise.all([
          askAll(staying, { do: 'move in', origin, count, others: [] }),
          askAll(moving, { do: 'move in', origin: endingOrigin, count, others: [origin] }),
        ]);
        // A baseline of 10 seconds while both gateways still run, to compare with the waits after
        // the stop.
        const before = await askAll(staying, {
          do: 'watch',
          seconds: SECONDS_MEASURED_AFTER_GATEWAY_STOPS / 3,
          who: 'staying',
        });
        report(`${SIMULATED_PEOPLE_ONLINE} people on two gateways: the longest wait`, longest(before), 'ms');
        // `kill` only sends the signal and returns at once, so both groups are already being
        // watched while the gateway shuts down.
        ending.kill('SIGTERM');
        const [waits, moves] = await Promise.all([
          askAll(staying, { do: 'watch', seconds: SECONDS_MEASURED_AFTER_GATEWAY_STOPS, who: 'staying' }),
          askAll(moving, { do: 'watch', seconds: SECONDS_MEASURED_AFTER_GATEWAY_STOPS, who: 'moving' }),
        ]);
        report('one of them ends: the longest wait on the other', longest(waits), 'ms', '< 1000');
        report(`${moves.length} of its people move there, the last within`, longest(moves), 'ms');
      }),
    );
  } finally {
    await postgres.stop();
  }
}
