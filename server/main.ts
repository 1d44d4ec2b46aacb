/**
 * Starts the gateway for a host: reads the settings from the environment, prints the address at which the app can be opened, and stops the
 * gateway in order.
 */
import cluster from 'node:cluster';
import { uptime } from 'node:os';
import { fileURLToPath } from 'node:url';
import { setFlagsFromString } from 'node:v8';
import { explainFullDisk } from './disk';
import { startGateway } from './gateway';
import { type Started, startProcesses, tellFirstProcess, whenFirstProcessEnds } from './processes';
import { type Settings, settingsFromEnvironment } from './settings';
import { sqliteProblem } from './store/sqlite/sqlite';

/** Turns an error at the start into a message that tells the host what to do. */
function explain(error: unknown, dataDir: string): string {
  const { code, message } = error as { code?: string; message?: string };
  const fullDisk = explainFullDisk(error, dataDir);
  if (fullDisk) return fullDisk;
  if (code === 'EADDRINUSE') return 'The port is taken, perhaps by another Halvex. Set PORT to choose another one.';
  if (code === 'EACCES') return `This user may not do that: ${message}`;
  if (code === 'ENOTFOUND' || code === 'EADDRNOTAVAIL') return `HOST must be an address of this machine: ${message}`;
  const problem = sqliteProblem(error);
  if (problem === 'BUSY') return 'Another Halvex uses this data directory.';
  if (problem === 'CORRUPT' || problem === 'NOTADB')
    return `The database in ${dataDir} is damaged, and people would lose mail: ${message}
Put back your last copy of that folder. docs/hosting.md says how, and what to do without one.`;
  if (problem) return `The database in ${dataDir} cannot be used: ${message}`;
  return String(message ?? error);
}

/**
 * A second signal to stop ends the process immediately if it comes later than this after the first one. Otherwise it is ignored: after
 * Ctrl+C, the process gets the same signal from the terminal and from npm.
 */
const SECOND_STOP_SIGNAL_IGNORED_FOR_MS = 1_000;

const log = (line: string) =>
  cluster.isWorker ? tellFirstProcess({ line }) : console.error(new Date().toISOString(), line);

/** The command `npm start -- take-over`: copies everything from the data folder of a single gateway into a new PostgreSQL database. */
async function takeOverFolder({ dataDir, databaseUrl }: Settings) {
  if (!databaseUrl) throw new Error('HALVEX_DATABASE is missing: it says which PostgreSQL takes the folder over.');
  const { takeOver } = await import('./store/postgres/takeOver');
  console.log(`Taking over ${dataDir}. This may take some minutes.`);
  const report = (event: string, error: unknown) => log(`${event}: ${(error as Error).message}`);
  const taken = await takeOver({ folder: dataDir, url: databaseUrl, report }).catch((error) => {
    throw new Error(explain(error, dataDir));
  });
  const [accounts, letters, files, megabytes] = [
    taken.accounts,
    taken.letters,
    taken.files,
    Math.ceil(taken.bytes / 1024 / 1024),
  ].map((count) => count.toLocaleString('en'));
  console.log(`Done: ${accounts} accounts, ${letters} messages that wait, and ${files} files of ${megabytes} MB in all.
The folder stays as a copy of this moment. Start the gateways with HALVEX_DATABASE from now on.`);
}

async function startOne(settings: Settings): Promise<Started & { stop(): Promise<void> }> {
  const gateway = await startGateway({ ...settings, machineUpMs: uptime() * 1_000, packBest: true, log }).catch(
    (error) => {
      throw new Error(explain(error, settings.dataDir));
    },
  );
  const address = settings.publicOrigin ?? `http://localhost:${gateway.port}`;
  return { address, hasApp: gateway.hasApp, stop: gateway.stop };
}

async function run() {
  // Makes Node collect garbage more often. On a machine with much memory, it would otherwise use up to four times as much memory as the
  // gateway needs.
  setFlagsFromString('--heap-growing-percent=100');
  // Only this user of the machine can read new files, even if the folder is open to others.
  process.umask(0o077);
  const settings = settingsFromEnvironment(process.env, cluster.isWorker ? undefined : log);
  if (process.argv[2] === 'take-over') return takeOverFolder(settings);
  const { processes: count, appDir, dataDir, databaseUrl } = settings;
  const { address, hasApp, stop } = await (count > 1 && cluster.isPrimary
    ? startProcesses({ count, program: fileURLToPath(import.meta.url), log })
    : startOne(settings));
  if (cluster.isWorker) {
    tellFirstProcess({ started: { address, hasApp } });
  } else {
    console.log(`Halvex is ready: open ${address}`);
    console.log(`Everything it keeps lies in ${databaseUrl ? 'PostgreSQL' : dataDir}`);
    if (!hasApp) console.log(`There is no page in ${appDir}, so only the gateway runs.`);
  }

  let endingSince = 0;
  function end() {
    if (endingSince) return;
    endingSince = Date.now();
    stop().then(() => process.exit(0));
  }
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const)
    process.on(signal, () => {
      // Ends the process immediately. This loses no data, because everything that the gateway has confirmed is on the disk.
      if (endingSince && Date.now() - endingSince > SECOND_STOP_SIGNAL_IGNORED_FOR_MS) process.exit(1);
      end();
    });
  whenFirstProcessEnds(end);
}

run().catch((error) => {
  console.error(error.message);
  process.exit(1);
});
