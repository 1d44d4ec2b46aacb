/**
 * All WebSocket connections of this gateway. Knows who is online, closes connections that no longer work, and closes some if there are too
 * many.
 */
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import type { Did } from '../src/foundation/records';
import { type Network, networksOf, surroundingsOf } from './addresses';
import type { Chores } from './chores';
import {
  CLOSE_CONNECTION_AFTER_MISSED_PONGS,
  type Connection,
  type ConnectionDeps,
  type FrameHandlers,
  openConnection,
  RATE_LIMIT_FACTOR_FOR_SHARED_IP_ADDRESS,
  type SocketState,
} from './connection';
import { cutHeaviest } from './cutHeaviest';
import { memoryLimits } from './memoryLimits';
import { createSharedPaces, createTally } from './rates';
import type { Refusals } from './refusals';
import type { Settings } from './settings';
import type { Siblings } from './siblings';
import type { Sources } from './sources';
import type { Switches } from './switches';
import { createTurns } from './turns';

type Deps = Pick<ConnectionDeps, 'intake' | 'tokens' | 'gatewayDid' | 'now' | 'clock' | 'report' | 'onFrame'> & {
  settings: Settings;
  switches: Switches;
  chores: Chores;
  siblings: Pick<Siblings, 'own'>;
  sources: Pick<Sources, 'breadthOf'>;
  noteRefusal: Refusals;
  /** Called when a client has logged in. The answer to the client's first heartbeat waits for the returned promise. */
  onLogin(connection: Connection, address: string): Promise<void>;
  onClosed(connection: Connection): void;
};

/** How large a frame may be. The largest one that apps send is an upload of 1.03 MB. */
const MAX_WEBSOCKET_FRAME_BYTES = 2 * 1024 * 1024;
/**
 * How many bytes may be sent to many people in one round of the event loop. Messages and the commits of each group are counted separately.
 * One message to a group may go to thousands of connections, and thousands of people may fetch their messages at the same moment. The rest
 * is sent in later rounds, so that other clients are served in between.
 */
export const MAX_BYTES_SENT_PER_EVENT_LOOP_ROUND = 4 * 1024 * 1024;
const MAX_CONNECTIONS_PER_PERSON_BEFORE_CLOSING_OLDEST = 20;
/**
 * How long a connection may stay open without a login. When a client's login was refused, the connection stays open for this long, too.
 * Otherwise the client would reconnect without a pause.
 */
const CLOSE_CONNECTION_WITHOUT_LOGIN_AFTER_MS = 18_000;
const WEBSOCKET_PING_INTERVAL_MS = 20_000;
/**
 * While a large frame is arriving, the gateway tells its sender at this interval that the frame is being received. Otherwise the app would
 * close the connection, because it hears nothing from the gateway.
 */
const GATEWAY_KEEPALIVE_INTERVAL_WHILE_RECEIVING_LARGE_FRAME_MS = 5_000;
const CLOSE_CONNECTIONS_AT_SHUTDOWN_TIMEOUT_MS = 1_000;

export function createSockets(deps: Deps, handlers: FrameHandlers) {
  const { settings, switches, sources, now } = deps;
  const server = new WebSocketServer({
    noServer: true,
    maxPayload: MAX_WEBSOCKET_FRAME_BYTES,
    perMessageDeflate: false,
    autoPong: false,
  });
  const online = new Map<Did, Set<Connection>>();
  const named = new Map<string, Connection>();
  let logins = 0;
  const sockets = new Map<WebSocket, SocketState>();
  const strangers = createTally();
  /** Connections on which nobody has logged in yet, beginning with the oldest. */
  const withoutLogin = new Set<SocketState>();
  const forgetStranger = (state: SocketState) => void (withoutLogin.delete(state) && strangers.add(state.address, -1));

  /**
   * The streams on which frames wait to be sent. All frames that are written in one round of the event loop are sent together, because a
   * system call for each would take longer than all other work on them.
   */
  const corked = new Set<Duplex>();
  const uncork = () => {
    for (const stream of corked) stream.uncork();
    corked.clear();
  };
  const turns = createTurns(uncork);
  const cork = (stream: Duplex) => {
    if (corked.has(stream)) return;
    if (!corked.size) setImmediate(uncork);
    corked.add(stream);
    stream.cork();
  };

  const connections: ConnectionDeps = {
    ...deps,
    handlers,
    turns,
    cork,
    crowds: createSharedPaces(RATE_LIMIT_FACTOR_FOR_SHARED_IP_ADDRESS * settings.framesPerSecond, deps.clock.elapsed),
    undone: createTally(),
    newName: () => `${deps.siblings.own}:${++logins}`,
    onLogin(state, connection) {
      forgetStranger(state);
      const others = [...(online.get(connection.did) ?? [])];
      if (others.length >= MAX_CONNECTIONS_PER_PERSON_BEFORE_CLOSING_OLDEST) others.shift()!.cut();
      online.set(connection.did, new Set([...others, connection]));
      named.set(connection.name, connection);
      return deps.onLogin(connection, state.address);
    },
    onGone(state) {
      const { connection } = state;
      if (!connection) return forgetStranger(state);
      const rest = online.get(connection.did);
      rest?.delete(connection);
      if (!rest?.size) online.delete(connection.did);
      named.delete(connection.name);
      deps.onClosed(connection);
    },
  };

  function open(socket: WebSocket, stream: Duplex, address: string) {
    const state = openConnection(connections, socket, stream, address);
    sockets.set(socket, state);
    withoutLogin.add(state);
    strangers.add(address, 1);
    socket.on('close', () => sockets.delete(socket));
  }

  deps.chores.every(1_000, () => {
    for (const [socket, { connection, openedAt }] of sockets)
      if (!connection && now() - openedAt >= CLOSE_CONNECTION_WITHOUT_LOGIN_AFTER_MS) socket.close(4401, 'login');
  });
  const sourceOf = (socket: WebSocket) => surroundingsOf(sockets.get(socket)!.address);
  const cutLargestNetwork = (most: number, amountOf: (socket: WebSocket) => number, note = (_source: string) => {}) =>
    cutHeaviest([...sockets.keys()], most, {
      amountOf,
      sourceOf,
      cut(socket) {
        note(sourceOf(socket));
        sockets.get(socket)!.cut();
      },
    });
  deps.chores.every(1_000, () =>
    cutLargestNetwork(memoryLimits.unsentFrames.bytesOfAll, (socket) => socket.bufferedAmount),
  );

  // Looks for connections on which a large frame is arriving. Over a slow connection, an upload takes minutes, and pongs and heartbeats
  // have to wait behind it. So received bytes also prove that the connection works.
  deps.chores.every(GATEWAY_KEEPALIVE_INTERVAL_WHILE_RECEIVING_LARGE_FRAME_MS, () => {
    for (const state of sockets.values()) {
      const isReceiving = !state.isHeard && state.stream.bytesRead > state.bytesRead;
      state.bytesRead = state.stream.bytesRead;
      if (state.isHeard) state.heardAt = now();
      state.isHeard = false;
      if (!isReceiving) continue;
      state.missedPongs = 0;
      state.connection?.send({ event: 'RECEIVING' });
    }
  });
  deps.chores.every(WEBSOCKET_PING_INTERVAL_MS, () => {
    for (const [socket, state] of sockets) {
      if (++state.missedPongs > CLOSE_CONNECTION_AFTER_MISSED_PONGS) state.cut();
      else if (socket.readyState === socket.OPEN) socket.ping();
    }
  });

  return {
    welcome: turns.welcome,
    /** Opens a WebSocket when a client requests one. */
    accept(request: IncomingMessage, stream: Duplex, head: Buffer, address: string) {
      if (switches.refuseConnections) {
        stream.on('error', () => {});
        // Closes the connection in both directions. Otherwise a client that never closes its own side would keep it open forever.
        stream.end('HTTP/1.1 503 Service Unavailable\r\nConnection: close\r\n\r\n', () => stream.destroy());
        return;
      }
      const mostOf = (network: Network) => settings.strangersPerAddress * sources.breadthOf(network);
      const full = strangers.over(address, 1, mostOf);
      // If too many connections from one address have no login, closes the oldest of them, so that the new one can be accepted. If the new
      // one were refused, somebody who opens many connections and never logs in could keep out everybody else at this address.
      const first =
        full && [...withoutLogin].find((one) => networksOf(one.address).some(({ name }) => name === full.name));
      if (first) {
        forgetStranger(first);
        first.cut();
      }
      // If there are too many connections in all, closes some connections of the network that has the most. A limit for each account would
      // not help, because accounts cost nothing. A twentieth of all connections is closed together, because the gateway has to look through
      // all of them to choose.
      if (sockets.size >= settings.connections)
        cutLargestNetwork(
          0.95 * settings.connections,
          () => 1,
          (source) =>
            deps.noteRefusal(source, 'has the most connections, and some of them give way', 'HALVEX_CONNECTIONS'),
        );
      server.handleUpgrade(request, stream, head, (socket) => open(socket, stream, address));
    },
    of: (did: Did): ReadonlySet<Connection> => online.get(did) ?? NO_CONNECTIONS,
    named: (name: string): Connection | undefined => named.get(name),
    isOnline: (did: Did) => online.has(did),
    dids: () => online.keys(),
    /** Breaks off the connections of one person, or of everybody, without waiting until the clients close them. */
    cut(did?: Did) {
      for (const state of sockets.values()) if (did === undefined || state.connection?.did === did) state.cut();
    },
    /** Closes all connections. If a client does not answer within a second, its connection is broken off. */
    async close() {
      const closed = [...sockets.keys()].map((socket) => new Promise((resolve) => socket.once('close', resolve)));
      for (const socket of sockets.keys()) socket.close(1001, 'restart');
      const timeout = setTimeout(() => this.cut(), CLOSE_CONNECTIONS_AT_SHUTDOWN_TIMEOUT_MS);
      await Promise.all(closed);
      clearTimeout(timeout);
      turns.stop();
    },
  };
}
export type Sockets = ReturnType<typeof createSockets>;

const NO_CONNECTIONS: ReadonlySet<Connection> = new Set();
