/**
 * The gateway: one process that carries mail between people who need not be there at the same time, keeps what they
 * publish, and serves the page. `main.ts` runs it for a host; tests, the development server and the benchmarks start it
 * with `startGateway`.
 */
import { once } from 'node:events';
import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Duplex } from 'node:stream';
import type { Did } from '../src/foundation/records';
import { createAccountPeople } from './accountPeople';
import { createAlerts } from './alerts';
import { createAllowances } from './allowances';
import { createBackups } from './backups';
import { createBlobs } from './blobs';
import { createBundles } from './bundles';
import { createChores } from './chores';
import { createClock } from './clock';
import { createTokens, gatewayDid } from './credentials';
import { createDirectory } from './directory';
import { createGroups } from './groups';
import { createHttp, refuse } from './http';
import { keepTime } from './keepTime';
import { createAddressReader, createIntake, createQuota, isPrivateAddress, plainAddress } from './limits';
import { createDelivery } from './mail/delivery';
import { createRelay } from './mail/relay';
import { createMeetings } from './meetings';
import { createOtherDevices } from './otherDevices';
import { createPresence } from './presence';
import { createPush } from './push';
import { createRoutes } from './routes';
import { defaultSettings, projectRoot, type Settings } from './settings';
import { createSockets, type ReceivedFrame, type Sockets } from './sockets';
import { createSources } from './sources';
import { createStaticFiles } from './staticFiles';
import { openOwnDatabase } from './store/sqlite/ownDatabase';
import type { Store } from './store/store';
import { startStun } from './stun';
import { createSwitches, type Switches } from './switches';
import { createVaultCopies } from './vaultCopies';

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

const NOTICE_EVERY_MS = 5_000;
/** The same trouble is reported once in this time. */
const REPORT_EVERY_MS = 60_000;
/** Longer than proxies keep an unused connection, or a request could meet its end. Caddy keeps them for two minutes. */
const IDLE_MS = 150_000;
const FAREWELL_MS = 2_000;

/** Whoever ends does not wait for a database that is away. */
const soon = (work: Promise<unknown>) =>
  Promise.race([work.catch(() => {}), new Promise((resolve) => setTimeout(resolve, FAREWELL_MS).unref())]);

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
    ...given
  } = options;
  const temporary = given.dataDir ? undefined : mkdtempSync(join(tmpdir(), 'halvex-'));
  const settings: Settings = {
    ...defaultSettings(),
    port: 0,
    stunPort: 0,
    ...given,
    dataDir: given.dataDir ?? temporary!,
  };
  mkdirSync(settings.dataDir, { recursive: true, mode: 0o700 });
  if (temporary && copyOf && existsSync(copyOf)) cpSync(copyOf, temporary, { recursive: true });

  const clock = createClock(machineNow);
  const { now } = clock;
  // A full disk must not fill with lines about itself.
  const reports = createQuota(1, REPORT_EVERY_MS, now);
  /** A host can look up a DID by its beginning; nobody else needs to find whole ones in a log. */
  const say = (line: string) => log(`[gateway] ${line.replace(/([0-9a-f]{8})[0-9a-f]{24,}/g, '$1…')}`);
  let isOver = false;
  const report = (event: string, error: unknown) => {
    if (isOver) return;
    const { code, message = String(error) } = error as { code?: string; message?: string };
    if (reports.take(`${event} ${code ?? message}`)) say(`${event}: ${message || code}`);
  };

  let sockets!: Sockets;
  const common = {
    settings,
    clock,
    now,
    report,
    say,
    sockets: () => sockets,
    switches: createSwitches(settings.peers.filter((one) => one !== settings.publicOrigin)),
  };
  const { switches } = common;
  const chores = createChores(now, (error) => report('chore failed', error));
  const { databaseUrl: url } = settings;
  const deps = { ...common, chores };
  const database = url
    ? // Fetched when it is wanted: a gateway alone is smaller without it.
      await (await import('./store/postgres/sharedDatabase')).joinSharedDatabase({ ...deps, url })
    : openOwnDatabase({
        ...deps,
        durable: !temporary,
        // Clients come back at once and repeat whatever they had no receipt for.
        onLost() {
          allowances.reload();
          groups.forget();
          sockets.cut();
        },
      });
  const { store, siblings, files } = database;
  await keepTime({ clock, database, chores });
  const sources = createSources({ ...deps, freeBytes: () => disk.freeBytes() });
  const allowances = createAllowances({ ...deps, store, sources, addUp: database.addUpRoom });
  const disk = database.openDisk(allowances);
  const base = { ...deps, store, siblings, files, sources, allowances, disk };
  const tokens = await createTokens(store, now);
  const did = await gatewayDid(store);
  const mailbox = await database.openMailbox({ ...base, absent: (...values) => alerts.absent(...values) });
  const push = await createPush({ ...base, publicOrigin: settings.publicOrigin, allowLoopback: pushToLoopback });
  const groups = createGroups(base);
  const alerts = createAlerts({ ...base, push, groups });
  const delivery = createDelivery({ ...base, mailbox, alerts });
  const presence = createPresence(base);
  const meetings = createMeetings(base);
  const otherDevices = createOtherDevices(base);
  const bundles = createBundles(base);
  const blobs = createBlobs(base);
  const directory = createDirectory(base);
  const intake = createIntake();
  const frames: ReceivedFrame[] = [];

  const { takeNotes, ...relay } = createRelay({ ...base, mailbox, delivery, alerts });

  sockets = createSockets(
    {
      ...base,
      intake,
      tokens,
      gatewayDid: did,
      onFrame: recordFrames ? (frame) => void frames.push(frame) : undefined,
      onLogin(connection, address) {
        sources.met(connection.did, address);
        delivery.begin(connection);
        otherDevices.joined(connection);
        return alerts.present(connection.did);
      },
      onClosed(connection) {
        delivery.end(connection);
        presence.left(connection);
        meetings.left(connection);
        otherDevices.left(connection);
      },
    },
    {
      ...relay,
      Heartbeat(connection, { client_timestamp, saved }) {
        delivery.heard(connection, saved);
        if (switches.withholdPongs) return;
        // Clients take the pong as the receipt for everything they sent before.
        const notes = takeNotes(connection);
        const answer = () =>
          connection.send({
            event: 'HEARTBEAT_PONG',
            client_timestamp: Number(client_timestamp),
            ...notes,
            ts: now(),
          });
        connection.whenDone(() => delivery.whenRead(connection, () => database.whenWritten(answer)));
      },
      PublishBundle: bundles.publish,
      PutBlob: blobs.put,
      GroupCommit: groups.commit,
      GroupSync: groups.sync,
      Presence: presence.set,
      ListOnline: presence.list,
      Meet: meetings.meet,
    },
  );

  // A host puts up a notice by writing this file, without a restart.
  let notice = '';
  const readNotice = () => {
    try {
      notice = readFileSync(join(settings.dataDir, 'notice.txt'), 'utf8').trim().slice(0, 500);
    } catch {
      notice = '';
    }
  };
  readNotice();
  chores.every(NOTICE_EVERY_MS, readNotice);

  const staticFiles = createStaticFiles(settings.appDir, packBest);
  const readAddress = createAddressReader(settings.trustedProxies);
  let proxyNamed = settings.trustedProxies.length > 0;
  const addressOf = (request: IncomingMessage) => {
    const { remoteAddress } = request.socket;
    const forwardedFor = request.headers['x-forwarded-for'];
    if (forwardedFor && !proxyNamed && isPrivateAddress(plainAddress(remoteAddress))) {
      proxyNamed = true;
      log(
        `[gateway] people behind the proxy share its limits: set HALVEX_TRUSTED_PROXY=${plainAddress(remoteAddress)}`,
      );
    }
    return readAddress(remoteAddress, forwardedFor);
  };
  // Whoever is told of the gateway's keys from now on finds them again.
  await store.committed();
  const stun = await startStun(settings.turnUrls.length ? 0 : settings.stunPort, say);
  const { handle, greet, letGo } = createHttp({
    routes: createRoutes({
      ...base,
      gatewayDid: did,
      version: JSON.parse(readFileSync(join(projectRoot(), 'package.json'), 'utf8')).version,
      alerts,
      backups: createBackups(base),
      blobs,
      bundles,
      directory,
      push,
      accountPeople: createAccountPeople(base),
      vaultCopies: createVaultCopies(base),
      notice: () => notice,
      stunPort: () => stun.port,
    }),
    otherwise: async (request, path) => {
      if (givenServer) return undefined;
      if (path === '/ws') {
        report('/ws was asked for without an upgrade', 'a proxy has to pass on the headers "Upgrade" and "Connection"');
        return refuse(426, 'expected a WebSocket');
      }
      const { delayMs, status } = switches.fileAnswer(path) ?? {};
      if (delayMs) await new Promise((resolve) => setTimeout(resolve, delayMs));
      if (status) return refuse(status, 'as the test wants it');
      const { 'accept-encoding': accepts = '', 'if-none-match': tag } = request.headers;
      return (await staticFiles.answer(path, String(accepts), tag)) ?? refuse(404, 'not found');
    },
    intake,
    bearerOf: tokens.read,
    addressOf,
    now,
    report,
  });

  const middleware: Gateway['middleware'] = (request, response, next) => {
    handle(request, response).then((answered) => answered || next(), next);
  };
  const upgrade = (request: IncomingMessage, stream: Duplex, head: Buffer) => {
    letGo(request.socket);
    if (switches.isAway) return void stream.destroy();
    if (request.url?.split('?')[0] === '/ws') sockets.accept(request, stream, head, addressOf(request));
    else if (!givenServer) stream.destroy();
  };

  const server =
    givenServer ??
    createServer((request, response) =>
      switches.isAway ? void request.socket.destroy() : void handle(request, response),
    );
  server.on('upgrade', upgrade);
  if (!givenServer) {
    server.prependListener('connection', greet);
    // A backup of 100 MB from a slow line.
    server.requestTimeout = 15 * 60_000;
    server.keepAliveTimeout = IDLE_MS;
    // Neither side moves any more.
    server.timeout = 2 * 60_000;
    try {
      server.listen(settings.port, settings.host);
      await once(server, 'listening');
    } catch (error) {
      chores.stop();
      stun.stop();
      await database.close();
      throw error;
    }
    if (packBest) void staticFiles.prepare();
  }
  const { port, address } = (server.address() as AddressInfo | null) ?? { port: settings.port, address: '::' };
  const host = /^(::|0\.0\.0\.0)$/.test(address) ? '127.0.0.1' : address.includes(':') ? `[${address}]` : address;

  return {
    port,
    origin: `http://${host}:${port}`,
    did,
    hasApp: !staticFiles.isMissing(),
    middleware,
    frames,
    switches,
    settings,
    store,
    cut: (one) => sockets.cut(one),
    advance(ms) {
      clock.pass(ms);
      return chores.run();
    },
    async stop() {
      chores.stop();
      switches.refuseConnections = true;
      stun.stop();
      await sockets.close();
      await soon(presence.settled());
      if (!givenServer) {
        const closed = new Promise((resolve) => server.close(resolve));
        server.closeAllConnections();
        await closed;
      }
      server.off('upgrade', upgrade);
      const closed = database.close();
      // What still runs finds no database any more.
      isOver = true;
      await closed;
      if (temporary) rmSync(temporary, { recursive: true, force: true });
    },
  };
}
