/**
 * The gateway: one process that delivers messages between people who need not be online at the same time, stores what they publish, and
 * serves the page. `main.ts` runs it for a host. Tests, the development server and the benchmarks start it with `startGateway`.
 */
import { accessSync, constants, cpSync, existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Did } from '../src/foundation/records';
import { createChores } from './chores';
import { createClock } from './clock';
import type { ReceivedFrame } from './connection';
import { startListening } from './listening';
import { createQuota } from './rates';
import { startServices } from './services';
import { defaultSettings, type Settings } from './settings';
import { createShutdownSteps } from './shutdownSteps';
import type { Store } from './store/store';
import { createSwitches, type Switches } from './switches';

export type GatewayOptions = Partial<Settings> & {
  /**
   * A server that is already listening, such as that of Vite. The gateway then takes its WebSockets at "/ws", and the caller has to pass
   * other requests to `middleware`.
   */
  server?: Server;
  /** Allows push services on this machine and without TLS, for tests. */
  pushToLoopback?: boolean;
  /** If there is no `dataDir`: the gateway starts with a copy of the data in this folder, if the folder exists. */
  copyOf?: string;
  /** Records all received frames in `frames`. */
  recordFrames?: boolean;
  /** Compresses the page as much as possible, which takes some seconds of processor time. */
  packBest?: boolean;
  log?(line: string): void;
  /** The clock of this machine. Tests can set it wrong. */
  clock?(): number;
  /** For how long this machine has been running. Right after its start, its clock may be wrong. */
  machineUpMs?: number;
  /** Returns a random number from 0 to 1. Tests replace it to get the same results each time. */
  random?(): number;
};

export type Gateway = {
  port: number;
  /** The address for browsers on this machine, for example "http://127.0.0.1:8787". */
  origin: string;
  did: Did;
  /** Whether there is a built page of the app to serve. */
  hasApp: boolean;
  /** Answers requests for the gateway's own paths, and calls `next` for all others. */
  middleware(request: IncomingMessage, response: ServerResponse, next: () => void): void;
  /** The frames that clients sent, in order, if `recordFrames` is set. */
  frames: ReceivedFrame[];
  /** Tests change these switches to make the gateway misbehave. */
  switches: Switches;
  /** The database, in which tests check what is stored. */
  store: Store;
  /** The present settings. Tests may change limits at any time. */
  settings: Settings;
  /** Breaks the connections of one DID, or all of them, without a closing frame, like a lost network. */
  cut(did?: Did): void;
  /** Moves the gateway's clock forward and runs all jobs that are due. Resolves when they are done. */
  advance(ms: number): Promise<void>;
  /** Stops the gateway. Resolves when everything that it accepted is on the disk. */
  stop(): Promise<void>;
};

/** The same error is logged at most once a minute. */
const SAME_ERROR_LOG_INTERVAL_MS = 60_000;

/** Without `dataDir`, everything is stored in a temporary folder, which is deleted when the gateway stops. */
export async function startGateway(options: GatewayOptions = {}): Promise<Gateway> {
  const {
    server: givenServer,
    pushToLoopback = false,
    recordFrames = false,
    copyOf,
    packBest = false,
    log = () => {},
    clock: machineNow = Date.now,
    machineUpMs,
    random = Math.random,
    ...given
  } = options;
  const ends = createShutdownSteps();
  const temporary = given.dataDir ? undefined : mkdtempSync(join(tmpdir(), 'halvex-'));
  if (temporary) ends.add(() => rmSync(temporary, { recursive: true, force: true }));
  const settings: Settings = {
    ...defaultSettings(),
    port: 0,
    stunPort: 0,
    ...given,
    dataDir: given.dataDir ?? temporary!,
  };

  const clock = createClock(machineNow, machineUpMs);
  // The same error is logged rarely, because log lines about a full disk would fill it even more.
  const reports = createQuota(1, SAME_ERROR_LOG_INTERVAL_MS, clock.now);
  /** Shortens DIDs in the log. Their beginnings are enough for the host to look them up, and nobody else should find them there. */
  const say = (line: string) => log(`[gateway] ${line.replace(/([0-9a-f]{8})[0-9a-f]{24,}/g, '$1…')}`);
  let isOver = false;
  const report = (event: string, error: unknown) => {
    // After the gateway has ended, errors are not reported: work that is still running fails, because the database is closed.
    if (isOver) return;
    const { code, message = String(error) } = error as { code?: string; message?: string };
    if (reports.take(`${event} ${code ?? message}`)) say(`${event}: ${message || code}`);
  };
  const chores = createChores(clock.now, (error) => report('chore failed', error));
  const switches = createSwitches(settings.peers.filter((one) => one !== settings.publicOrigin));
  const frames: ReceivedFrame[] = [];

  async function stop() {
    // Stops the periodic jobs and refuses connections first, so that no new work begins.
    chores.stop();
    switches.refuseConnections = true;
    isOver = true;
    await ends.run();
  }

  try {
    mkdirSync(settings.dataDir, { recursive: true, mode: 0o700 });
    // Checks the folder first, because the database would only say that it cannot be opened.
    accessSync(settings.dataDir, constants.R_OK | constants.X_OK | (settings.databaseUrl ? 0 : constants.W_OK));
    if (temporary && copyOf && existsSync(copyOf)) cpSync(copyOf, temporary, { recursive: true });
    const services = await startServices({
      settings,
      clock,
      chores,
      switches,
      ends,
      report,
      say,
      durable: !temporary,
      pushToLoopback,
      random,
      onFrame: recordFrames ? (frame) => void frames.push(frame) : undefined,
    });
    const listening = await startListening({ ...services, givenServer, packBest });
    return {
      ...listening,
      did: services.gatewayDid,
      frames,
      switches,
      settings,
      store: services.store,
      cut: (one) => services.sockets.cut(one),
      advance(ms) {
        clock.pass(ms);
        return chores.run();
      },
      stop,
    };
  } catch (error) {
    await stop();
    throw error;
  }
}
