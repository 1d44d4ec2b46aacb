/** Opens all ports and paths of the gateway: for http requests, the page, WebSockets, and devices that ask for their public address. */
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Duplex } from 'node:stream';
import { createAddressReader, plainAddress, surroundingsOf } from './addresses';
import { serveBuilds } from './builds';
import { createHttp, refuse } from './http';
import { createLoginQueue } from './loginQueue';
import { createNetworks, isPrivateAddress } from './networks';
import { createRoutes } from './routes';
import type { Services } from './services';
import { projectRoot } from './settings';
import { startStun } from './stun';

/** How often the gateway looks for a new notice of its operator to all users. */
const NOTICE_TO_ALL_USERS_CHECK_INTERVAL_MS = 5_000;
/** If many people connect from one network, their logins wait in several queues: one for each ten people who are connected from there. */
const CONNECTED_PEOPLE_PER_LOGIN_QUEUE_IN_IP_NETWORK = 10;
/**
 * For how long an unused connection stays open. A proxy has to close it before the gateway does. Otherwise the proxy could send a request
 * just when the gateway closes the connection. Caddy closes unused connections after two minutes.
 */
const HTTP_CONNECTION_TIMEOUT_AFTER_LAST_REQUEST_MS = 150_000;
/**
 * How many new connections can wait until the gateway accepts them. If there are more, the operating system ignores them, and the clients
 * try again after 1, 3 and 7 seconds.
 */
const MAX_CONNECTIONS_WAITING_TO_BE_ACCEPTED = 4_096;

type Deps = Services & {
  /** A web server that is already listening, such as that of Vite. It answers all requests except those for paths of the gateway. */
  givenServer: Server | undefined;
  packBest: boolean;
};

/** Reads the notice that all users see from the file "notice.txt". The gateway's operator can change it without restarting the gateway. */
function watchNotice({ settings, chores, report }: Pick<Deps, 'settings' | 'chores' | 'report'>): () => string {
  let notice = '';
  const read = () => {
    try {
      notice = readFileSync(join(settings.dataDir, 'notice.txt'), 'utf8').trim().slice(0, 500);
    } catch (error) {
      notice = '';
      if ((error as { code?: string }).code !== 'ENOENT') report('nobody sees the notice', error);
    }
  };
  read();
  chores.every(NOTICE_TO_ALL_USERS_CHECK_INTERVAL_MS, read);
  return () => notice;
}

/**
 * Finds the address whose limits a request uses up. If requests come through a proxy with a private address although the settings name no
 * proxy, this is logged once.
 */
function createAddressOf({ settings, say }: Pick<Deps, 'settings' | 'say'>) {
  const readAddress = createAddressReader(settings.trustedProxies);
  let proxyNamed = settings.trustedProxies.length > 0;
  return ({ socket: { remoteAddress }, headers }: IncomingMessage): string => {
    const forwardedFor = headers['x-forwarded-for'];
    if (forwardedFor && !proxyNamed && isPrivateAddress(plainAddress(remoteAddress))) {
      proxyNamed = true;
      say(`people behind the proxy share its limits: set HALVEX_TRUSTED_PROXY=${plainAddress(remoteAddress)}`);
    }
    return readAddress(remoteAddress, forwardedFor);
  };
}

export async function startListening({ givenServer, packBest, ...services }: Deps) {
  const { settings, switches, ends, sockets, say, report } = services;
  const page = await serveBuilds({ ...services, appDir: settings.appDir, packBest });
  const addressOf = createAddressOf(services);
  const stun = await startStun(settings.turnUrls.length ? 0 : settings.stunPort, say);
  ends.add(stun.stop);
  const { handle, greet, letGo } = createHttp({
    ...services,
    routes: createRoutes({
      ...services,
      version: JSON.parse(readFileSync(join(projectRoot(), 'package.json'), 'utf8')).version,
      notice: watchNotice(services),
      stunPort: () => stun.port,
    }),
    otherwise: async (request, path) => {
      if (givenServer) return undefined;
      if (path === '/ws') {
        report('/ws was asked for without an upgrade', 'a proxy has to pass on the headers "Upgrade" and "Connection"');
        return refuse(426, 'expected a WebSocket');
      }
      const { after, status } = switches.fileAnswer(path) ?? {};
      await after;
      if (status) return refuse(status, 'as the test wants it');
      const { 'accept-encoding': accepts = '', 'if-none-match': tag } = request.headers;
      return (await page.answer(path, String(accepts), tag)) ?? refuse(404, 'not found');
    },
    bearerOf: services.tokens.read,
    addressOf,
    isProxy: createNetworks(settings.trustedProxies),
  });

  const loginQueue = createLoginQueue();
  let entered = 0;
  /**
   * Returns the name of the queue in which a login from this address waits. Networks with many people have several queues. If a whole
   * school reconnected in a single queue, the last people would wait for half a minute.
   */
  function queueNameOf(address: string): string {
    const name = surroundingsOf(address);
    const lanes = Math.ceil(
      services.sources.breadthOf({ name, times: 1 }) / CONNECTED_PEOPLE_PER_LOGIN_QUEUE_IN_IP_NETWORK,
    );
    return `${name} ${entered++ % lanes}`;
  }
  const upgrade = (request: IncomingMessage, stream: Duplex, head: Buffer) => {
    if (switches.isAway) return void stream.destroy();
    if (request.url?.split('?')[0] !== '/ws') return givenServer ? undefined : void stream.destroy();
    const address = addressOf(request);
    const leave = () => stream.destroy();
    stream.on('error', leave);
    loginQueue.add(queueNameOf(address), () => {
      stream.off('error', leave);
      letGo(request.socket);
      sockets.accept(request, stream, head, address);
    });
  };

  async function listen(): Promise<Server> {
    const own = createServer((request, response) =>
      switches.isAway ? void request.socket.destroy() : void handle(request, response),
    );
    own.prependListener('connection', greet);
    own.on('connection', sockets.welcome);
    own.on('connection', loginQueue.noteConnection);
    // How long a request may take. This is enough to upload a backup of 300 MB over a slow connection.
    own.requestTimeout = 45 * 60_000;
    own.keepAliveTimeout = HTTP_CONNECTION_TIMEOUT_AFTER_LAST_REQUEST_MS;
    // Connections with an unfinished request, or with none yet, are closed when neither side has sent anything for two minutes.
    own.timeout = 2 * 60_000;
    own.listen({ port: settings.port, host: settings.host, backlog: MAX_CONNECTIONS_WAITING_TO_BE_ACCEPTED });
    await once(own, 'listening');
    ends.add(() => {
      own.close();
      own.closeAllConnections();
    });
    if (packBest) void page.prepare();
    return own;
  }
  const server = givenServer ?? (await listen());
  server.on('upgrade', upgrade);
  ends.add(() => server.off('upgrade', upgrade));

  const { port, address } = (server.address() as AddressInfo | null) ?? { port: settings.port, address: '::' };
  const host = /^(::|0\.0\.0\.0)$/.test(address) ? '127.0.0.1' : address.includes(':') ? `[${address}]` : address;
  return {
    port,
    origin: `http://${host}:${port}`,
    hasApp: !page.isMissing(),
    middleware(request: IncomingMessage, response: ServerResponse, next: () => void) {
      handle(request, response).then((answered) => answered || next(), next);
    },
  };
}
