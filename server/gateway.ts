/**
 * The gateway: one process that delivers messages between people who need not be online at the same time, stores what they publish, and
 * serves the page. `main.ts` runs it for real users. Tests, the development server and the benchmarks start it with `startGateway`.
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
   * A web server that is already listening, such as that of Vite. The gateway then accepts WebSockets at its path "/ws", and the caller has
   * to pass all other requests to `middleware`.
   */
  server?: Server;
  /** Tests set this to use push services on this machine, without TLS. */
  pushToLoopback?: boolean;
  /** If there is no `dataDir`, the gateway starts with a copy of the data in this folder. A missing folder is ignored. */
  copyOf?: string;
  /** Records all frames that clients send, in `Gateway.frames`. */
  recordFrames?: boolean;
  /** Also compresses the files of the page with Brotli, which makes them smaller but takes some seconds of processor time. */
  packBest?: boolean;
  log?(line: string): void;
  /** Returns the time of this machine. Tests replace it by a wrong clock. */
  clock?(): number;
  /** For how many milliseconds this machine has been running. Right after the machine's start, its clock may be wrong. */
  machineUpMs?: number;
  /** Returns a random number from 0 to 1. Tests replace it to get the same results each time. */
  random?(): number;
};

export type Gateway = {
  port: number;
  /** The address of the gateway for browsers on this machine, for example "http://127.0.0.1:8787". */
  origin: string;
  did: Did;
  /** Whether this gateway also serves the page of the app. False if the page has not been built. */
  hasApp: boolean;
  /** Answers requests for the gateway's own paths, and calls `next` for all others. */
  middleware(request: IncomingMessage, response: ServerResponse, next: () => void): void;
  /** The frames that clients have sent, in order. Empty unless the option `recordFrames` is set. */
  frames: ReceivedFrame[];
  /** Tests change these switches to make the gateway misbehave. */
  switches: Switches;
  /** The gateway's database. Tests read it to check what is stored. */
  store: Store;
  /** The settings that the gateway uses at the moment. Tests may change its limits at any time. */
  settings: Settings;
  /** Breaks the connections of one person, or of everybody, without closing them properly, as when a network fails. */
  cut(did?: Did): void;
  /** Moves the gateway's clock forward and runs all jobs that are due. Resolves when they are done. */
  advance(ms: number): Promise<void>;
  /** Stops the gateway. Resolves when everything that it accepted is on the disk. */
  stop(): Promise<void>;
};

/** An error that happens again within this time is not logged again. */
const SAME_ERROR_LOG_INTERVAL_MS = 60_000;

/** Starts a gateway. Without the option `dataDir`, it stores everything in a temporary folder, which is deleted when it stops. */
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
  // Limits how often the same error is logged. Otherwise log lines about a full disk would fill the disk even more.
  const reports = createQuota(1, SAME_ERROR_LOG_INTERVAL_MS, clock.now);
  /**
   * Writes a line to the log, with shortened DIDs. The first digits are enough for the gateway's operator to find a person in the database,
   * but people who read the log do not learn whole DIDs.
   */
  const say = (line: string) => log(`[gateway] ${line.replace(/([0-9a-f]{8})[0-9a-f]{24,}/g, '$1…')}`);
  let isOver = false;
  const report = (event: string, error: unknown) => {
    // Errors are no longer logged once the gateway has begun to stop. The database is closed then, so all work that is still running fails.
    if (isOver) return;
    const { code, message = String(error) } = error as { code?: string; message?: string };
    if (reports.take(`${event} ${code ?? message}`)) say(`${event}: ${message || code}`);
  };
  const chores = createChores(clock.now, (error) => report('chore failed', error));
  const switches = createSwitches(settings.peers.filter((one) => one !== settings.publicOrigin));
  const frames: ReceivedFrame[] = [];

  async function stop() {
    // Ends the periodic jobs and refuses new connections before anything else is stopped, so that no new work begins.
    chores.stop();
    switches.refuseConnections = true;
    isOver = true;
    await ends.run();
  }

  try {
    mkdirSync(settings.dataDir, { recursive: true, mode: 0o700 });
    // Fails with a clear error if the data folder cannot be used. The database would only report that it cannot open its file.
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
