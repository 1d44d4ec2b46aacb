/** All connections of this gateway: who is online, who is alive, and who gives way when there are too many. */
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import type { Did } from '../src/foundation/records';
import { type Network, networksOf, surroundingsOf } from './addresses';
import type { Chores } from './chores';
import {
  type Connection,
  type ConnectionDeps,
  type FrameHandlers,
  MOST_MISSED_PONGS,
  openConnection,
  type SocketState,
  USUAL_CROWD,
} from './connection';
import { cutHeaviest } from './cutHeaviest';
import { memoryLimits } from './memoryLimits';
import { createCrowdPaces, createTally } from './rates';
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
  /** The answer to the first heartbeat waits for it. */
  onLogin(connection: Connection, address: string): Promise<void>;
  onClosed(connection: Connection): void;
};

/** The largest real frame is an upload of 1.03 MB. */
const MAX_FRAME_BYTES = 2 * 1024 * 1024;
/**
 * Bytes to many people in one round of the event loop. One letter or change of a group may go to thousands of connections, and they may
 * all fetch their mail at the same moment: the others come later, and everybody else between.
 */
export const MOST_SENT_NOW = 4 * 1024 * 1024;
/** Connections of one person. */
const MOST_PLACES = 20;
/** Neither at once, since clients reconnect without a pause after a socket that opened, nor never, since they would wait. */
const LOGIN_MS = 18_000;
const PING_MS = 20_000;
/** Less than clients put up with silence. */
const RECEIVING_MS = 5_000;
const FAREWELL_MS = 1_000;

export function createSockets(deps: Deps, handlers: FrameHandlers) {
  const { settings, switches, sources, now } = deps;
  const server = new WebSocketServer({
    noServer: true,
    maxPayload: MAX_FRAME_BYTES,
    perMessageDeflate: false,
    autoPong: false,
  });
  const online = new Map<Did, Set<Connection>>();
  const named = new Map<string, Connection>();
  let logins = 0;
  const sockets = new Map<WebSocket, SocketState>();
  const strangers = createTally();
  /** The one that came first is first. */
  const unknown = new Set<SocketState>();
  const forgetStranger = (state: SocketState) => void (unknown.delete(state) && strangers.add(state.address, -1));

  /**
   * Frames written while one round of input is handled leave together: a system call for each would cost more than all
   * the rest of relaying it.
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
    crowds: createCrowdPaces(USUAL_CROWD * settings.framesPerSecond, deps.clock.elapsed),
    undone: createTally(),
    newName: () => `${deps.siblings.own}:${++logins}`,
    onLogin(state, connection) {
      forgetStranger(state);
      const others = [...(online.get(connection.did) ?? [])];
      if (others.length >= MOST_PLACES) others.shift()!.cut();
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
    unknown.add(state);
    strangers.add(address, 1);
    socket.on('close', () => sockets.delete(socket));
  }

  deps.chores.every(1_000, () => {
    for (const [socket, { connection, openedAt }] of sockets)
      if (!connection && now() - openedAt >= LOGIN_MS) socket.close(4401, 'login');
  });
  const sourceOf = (socket: WebSocket) => surroundingsOf(sockets.get(socket)!.address);
  const giveWay = (most: number, amountOf: (socket: WebSocket) => number, note = (_source: string) => {}) =>
    cutHeaviest([...sockets.keys()], most, {
      amountOf,
      sourceOf,
      cut(socket) {
        note(sourceOf(socket));
        sockets.get(socket)!.cut();
      },
    });
  deps.chores.every(1_000, () => giveWay(memoryLimits.unsentFrames.bytesOfAll, (socket) => socket.bufferedAmount));

  // A file takes minutes on a slow line. Pongs and heartbeats wait behind it there, so the bytes themselves have to speak.
  deps.chores.every(RECEIVING_MS, () => {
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
  deps.chores.every(PING_MS, () => {
    for (const [socket, state] of sockets) {
      if (++state.missedPongs > MOST_MISSED_PONGS) state.cut();
      else if (socket.readyState === socket.OPEN) socket.ping();
    }
  });

  return {
    welcome: turns.welcome,
    /** Takes over a request for a WebSocket. */
    accept(request: IncomingMessage, stream: Duplex, head: Buffer, address: string) {
      if (switches.refuseConnections) {
        stream.on('error', () => {});
        // Whoever never closes their side would keep it for ever.
        stream.end('HTTP/1.1 503 Service Unavailable\r\nConnection: close\r\n\r\n', () => stream.destroy());
        return;
      }
      const mostOf = (network: Network) => settings.strangersPerAddress * sources.breadthOf(network);
      const full = strangers.over(address, 1, mostOf);
      // Not the newcomer: it takes one neighbour who never logs in to fill all places.
      const first = full && [...unknown].find((one) => networksOf(one.address).some(({ name }) => name === full.name));
      if (first) {
        forgetStranger(first);
        first.cut();
      }
      // Accounts cost nothing. Some at once, since all are looked through for that; they come back as the last who would have to go.
      if (sockets.size >= settings.connections)
        giveWay(
          0.95 * settings.connections,
          () => 1,
          (source) =>
            deps.noteRefusal(source, 'has the most connections, and some of them give way', 'HALVEX_CONNECTIONS'),
        );
      server.handleUpgrade(request, stream, head, (socket) => open(socket, stream, address));
    },
    of: (did: Did): ReadonlySet<Connection> => online.get(did) ?? nobody,
    named: (name: string): Connection | undefined => named.get(name),
    isOnline: (did: Did) => online.has(did),
    dids: () => online.keys(),
    /** Ends connections without a closing frame, as a lost network does: those of one DID, or all. */
    cut(did?: Did) {
      for (const state of sockets.values()) if (did === undefined || state.connection?.did === did) state.cut();
    },
    /** Whoever does not answer the farewell within a moment is cut off. */
    async close() {
      const closed = [...sockets.keys()].map((socket) => new Promise((resolve) => socket.once('close', resolve)));
      for (const socket of sockets.keys()) socket.close(1001, 'restart');
      const patience = setTimeout(() => this.cut(), FAREWELL_MS);
      await Promise.all(closed);
      clearTimeout(patience);
      turns.stop();
    },
  };
}
export type Sockets = ReturnType<typeof createSockets>;

const nobody: ReadonlySet<Connection> = new Set();
