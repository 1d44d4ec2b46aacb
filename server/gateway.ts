/**
 * The gateway: one process that carries mail between people who need not be there at the same time, keeps what they
 * publish, and serves the page. `main.ts` runs it for a host; tests, the development server and the benchmarks start it
 * with `startGateway`.
 */
import { accessSync, constants, cpSync, existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Did } from '../src/foundation/records';
import { createChores } from './chores';
import { createClock } from './clock';
import type { ReceivedFrame } from './connection';
import { createEnds } from './ends';
import { startListening } from './listening';
import { createQuota } from './rates';
import { startServices } from './services';
import { defaultSettings, type Settings } from './settings';
import type { Store } from './store/store';
import { createSwitches, type Switches } from './switches';

export type GatewayOptions = Partial<Settings> & {
  /**
   * A server that already listens, for example that of Vite: the gateway then takes its sockets at "/ws" and leaves it
   * to the caller to hand it requests through `middleware`.
   */
  server?: Server;
  /** Lets push endpoints lie on this machine, and without TLS. */
  pushToLoopback?: boolean;
  /** Without a data directory: begins with what lies in this one, if it is there, and leaves it as it is. */
  copyOf?: string;
  /** Keeps every received frame in `frames`. */
  recordFrames?: boolean;
  /** Packs the page as small as can be, which keeps the processor busy for some seconds. */
  packBest?: boolean;
  log?(line: string): void;
  /** The clock of this machine, which a test may set wrong. */
  clock?(): number;
  /** How long this machine has been running: right after its start the clock may be wrong. */
  machineUpMs?: number;
  /** From 0 to 1, for what nobody may foresee but a test. */
  random?(): number;
};

export type Gateway = {
  port: number;
  /** Where a browser on this machine reaches it, for example "http://127.0.0.1:8787". */
  origin: string;
  did: Did;
  /** Whether there is a page to serve. */
  hasApp: boolean;
  /** Answers the gateway's own paths and calls `next` for all others. */
  middleware(request: IncomingMessage, response: ServerResponse, next: () => void): void;
  /** What clients sent, in order, when `recordFrames` is set. */
  frames: ReceivedFrame[];
  /** Change these at any time to make the gateway misbehave. */
  switches: Switches;
  /** What it keeps, for a test that looks through its books. */
  store: Store;
  /** Mailbox and other limits, as they are now; may be changed. */
  settings: Settings;
  /** Ends connections without a closing frame, as a lost network does: those of one DID, or all. */
  cut(did?: Did): void;
  /** Moves the gateway's clock forward and does at once what has become due. Resolves when that is done. */
  advance(ms: number): Promise<void>;
  /** Everything accepted is on disk when this has resolved. */
  stop(): Promise<void>;
};

/** The same trouble is reported once in this time. */
const REPORT_EVERY_MS = 60_000;

/** Without a data directory everything lies in a temporary one, which goes with the gateway. */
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
  const ends = createEnds();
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
  // A full disk must not fill with lines about itself.
  const reports = createQuota(1, REPORT_EVERY_MS, clock.now);
  /** A host can look up a DID by its beginning; nobody else needs to find whole ones in a log. */
  const say = (line: string) => log(`[gateway] ${line.replace(/([0-9a-f]{8})[0-9a-f]{24,}/g, '$1…')}`);
  let isOver = false;
  const report = (event: string, error: unknown) => {
    // What still runs finds no database any more.
    if (isOver) return;
    const { code, message = String(error) } = error as { code?: string; message?: string };
    if (reports.take(`${event} ${code ?? message}`)) say(`${event}: ${message || code}`);
  };
  const chores = createChores(clock.now, (error) => report('chore failed', error));
  const switches = createSwitches(settings.peers.filter((one) => one !== settings.publicOrigin));
  const frames: ReceivedFrame[] = [];

  async function stop() {
    // First of all, nothing new begins.
    chores.stop();
    switches.refuseConnections = true;
    isOver = true;
    await ends.run();
  }

  try {
    mkdirSync(settings.dataDir, { recursive: true, mode: 0o700 });
    // A database would only say that it cannot be opened.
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
