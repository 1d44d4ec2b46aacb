/** Connections: challenge, login, liveness and pace. What a frame means is decided by the handlers. */
import { randomBytes } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import { type RawData, type WebSocket, WebSocketServer } from 'ws';
import { type Fields, parseFields, readFields, readText } from '../src/foundation/readers';
import type { Did } from '../src/foundation/records';
import type { GatewayAction, GatewayEvent } from '../src/gateway/wire';
import type { Chores } from './chores';
import { type Challenge, checkProof, type Tokens } from './credentials';
import { createPace } from './limits';
import type { Settings } from './settings';
import type { Switches } from './switches';

export type Connection = {
  /** The only identity that counts from the login on, whatever a later frame says. */
  readonly did: Did;
  /** 64 hex digits. */
  readonly identityKey: string;
  /** The browser, if the client names it. */
  readonly device: string | undefined;
  send(event: GatewayEvent): void;
  /** An event that is already text. */
  sendText(text: string): void;
  /** `then` runs when a WebSocket ping sent now has been answered. */
  ping(then: () => void): void;
  /** The frame at hand is as much work as so many more. */
  spend(frames: number): void;
  /** The frame at hand was a mere repeat. */
  giveBack(): void;
  /** Bytes that the other side has not taken yet. */
  backlog(): number;
  cut(): void;
};

/** The data is as the client sent it: each handler checks what it reads. */
export type FrameHandlers = {
  [A in Exclude<GatewayAction['action'], 'Auth'>]: (connection: Connection, data: Fields) => void;
};
export type ReceivedFrame = { did: Did | undefined; action: string; data: Fields };

type Deps = {
  settings: Settings;
  switches: Switches;
  chores: Chores;
  tokens: Tokens;
  gatewayDid: Did;
  now(): number;
  report(event: string, error: unknown): void;
  /** Every frame before it is handled. */
  onFrame?(frame: ReceivedFrame): void;
  onLogin(connection: Connection): void;
  onClosed(connection: Connection): void;
};

/** The largest real frame is an upload of 1.03 MB. */
const MAX_FRAME_BYTES = 2 * 1024 * 1024;
/** So many bytes, received or sent on, count as one frame more. */
export const BYTES_AS_A_FRAME = 65_536;
/** Whoever takes nothing of what was sent is cut off: all of it is kept elsewhere and comes again on the next connection. */
const MOST_UNSENT = 16 * 1024 * 1024;
const MOST_UNSENT_TO_ALL = 256 * 1024 * 1024;
/** Connections of one person. */
const MOST_PLACES = 20;
const CHALLENGE_MS = 60_000;
/** Neither at once, since clients reconnect without a pause after a socket that opened, nor never, since they would wait. */
const LOGIN_MS = 18_000;
const PING_MS = 20_000;
const CONFLICT_PING_MS = 3_000;
/** Less than clients put up with silence. */
const RECEIVING_MS = 5_000;
const FAREWELL_MS = 1_000;

type SocketState = {
  connection?: Connection;
  openedAt: number;
  missedPongs: number;
  stream: Pick<Socket, 'bytesRead'>;
  /** As of the last look, and whether anything whole has come since. */
  bytesRead: number;
  isHeard: boolean;
};

export function createSockets(deps: Deps, handlers: FrameHandlers) {
  const { settings, switches, now } = deps;
  const server = new WebSocketServer({ noServer: true, maxPayload: MAX_FRAME_BYTES, perMessageDeflate: false });
  const online = new Map<Did, Set<Connection>>();
  const sockets = new Map<WebSocket, SocketState>();
  const strangers = new Map<string, number>();

  /**
   * Frames written while one round of input is handled leave together: a system call for each would cost more than all
   * the rest of relaying it.
   */
  const corked = new Set<Duplex>();
  const uncork = () => {
    for (const stream of corked) stream.uncork();
    corked.clear();
  };
  const cork = (stream: Duplex) => {
    if (corked.has(stream)) return;
    if (!corked.size) setImmediate(uncork);
    corked.add(stream);
    stream.cork();
  };

  /** What one client sends must not end the process for all. */
  const guard =
    <A extends unknown[]>(run: (...values: A) => void) =>
    (...values: A) => {
      try {
        run(...values);
      } catch (error) {
        deps.report('frame failed', error);
      }
    };

  const countStranger = (address: string, change: 1 | -1) => {
    const count = (strangers.get(address) ?? 0) + change;
    if (count) strangers.set(address, count);
    else strangers.delete(address);
  };

  function open(socket: WebSocket, stream: Duplex, address: string) {
    const state: SocketState = {
      openedAt: now(),
      missedPongs: 0,
      stream: stream as Socket,
      bytesRead: 0,
      isHeard: false,
    };
    const challenge: Challenge = {
      challenge: randomBytes(32).toString('hex'),
      gateway_did: deps.gatewayDid,
      ts: now(),
    };
    const pace = createPace(settings.framesPerSecond, now);
    const pings: { id: number; then: () => void }[] = [];
    let lastPing = 0;
    let answered = false;
    let pause: ReturnType<typeof setTimeout> | undefined;

    const sendText = (text: string) => {
      if (socket.readyState !== socket.OPEN) return;
      if (socket.bufferedAmount > MOST_UNSENT) return socket.terminate();
      cork(stream);
      socket.send(text);
    };
    const send = (event: GatewayEvent) => sendText(JSON.stringify(event));

    function login(data: unknown) {
      if (answered) return;
      answered = true;
      const proof = now() - challenge.ts > CHALLENGE_MS ? { reason: 'too late' } : checkProof(challenge, data);
      if ('reason' in proof) return send({ event: 'AUTH_FAIL', reason: proof.reason });
      const connection: Connection = {
        ...proof,
        device: readText(readFields(data)?.device, 100),
        send,
        sendText,
        spend,
        giveBack: pace.giveBack,
        backlog: () => socket.bufferedAmount,
        cut: () => socket.terminate(),
        ping(then) {
          if (socket.readyState !== socket.OPEN) return;
          pings.push({ id: ++lastPing, then });
          cork(stream);
          socket.ping(String(lastPing));
        },
      };
      state.connection = connection;
      countStranger(address, -1);
      send({ event: 'AUTH_OK', did: proof.did, daemon_token: deps.tokens.issue(proof.did) });
      const others = [...(online.get(proof.did) ?? [])];
      if (others.length >= MOST_PLACES) others.shift()!.cut();
      online.set(proof.did, new Set([...others, connection]));
      // Another tab of this browser is about to close its socket, or cannot since it is frozen.
      const elsewhere = others.filter(({ device }) => !device || device !== connection.device);
      warnOfOthers(connection, elsewhere);
      deps.onLogin(connection);
    }

    /** Reads no further while too much was asked for. */
    function spend(frames: number) {
      const wait = pace.take(frames);
      if (!wait || pause) return;
      socket.pause();
      pause = setTimeout(() => {
        pause = undefined;
        socket.resume();
      }, wait);
    }

    function receive(raw: RawData) {
      state.isHeard = true;
      spend(1 + (raw as Buffer).length / BYTES_AS_A_FRAME);
      const frame = parseFields(raw.toString());
      if (typeof frame?.action !== 'string') return;
      const data = readFields(frame.data) ?? {};
      const { connection } = state;
      deps.onFrame?.({ did: connection?.did, action: frame.action, data });
      if (frame.action === 'Auth') return login(data);
      if (!connection || !Object.hasOwn(handlers, frame.action)) return;
      handlers[frame.action as keyof FrameHandlers](connection, data);
    }

    sockets.set(socket, state);
    countStranger(address, 1);
    socket.on(
      'message',
      guard((raw) => receive(raw)),
    );
    socket.on(
      'pong',
      guard((payload) => {
        state.missedPongs = 0;
        state.isHeard = true;
        const id = Number(payload.toString());
        while (pings[0] && pings[0].id <= id) pings.shift()!.then();
      }),
    );
    socket.on('error', () => socket.terminate());
    socket.on(
      'close',
      guard(() => {
        clearTimeout(pause);
        sockets.delete(socket);
        const { connection } = state;
        if (!connection) return countStranger(address, -1);
        const rest = online.get(connection.did);
        rest?.delete(connection);
        if (!rest?.size) online.delete(connection.did);
        deps.onClosed(connection);
      }),
    );
    send({ event: 'AUTH_CHALLENGE', ...challenge });
  }

  /** A phone that changed networks leaves a dead socket behind, so only those count that answer. */
  function warnOfOthers(connection: Connection, others: Connection[]) {
    const askedAt = now();
    let active = 1;
    for (const other of others)
      other.ping(() => {
        if (now() - askedAt > CONFLICT_PING_MS) return;
        active++;
        for (const one of [connection, other]) one.send({ event: 'MULTI_SESSION_CONFLICT', active_count: active });
      });
  }

  deps.chores.every(1_000, () => {
    for (const [socket, { connection, openedAt }] of sockets)
      if (!connection && now() - openedAt >= LOGIN_MS) socket.close(4401, 'login');
  });
  deps.chores.every(1_000, () => {
    const slow = [...sockets.keys()].filter((socket) => socket.bufferedAmount > 0);
    let unsent = slow.reduce((sum, socket) => sum + socket.bufferedAmount, 0);
    if (unsent <= MOST_UNSENT_TO_ALL) return;
    slow.sort((a, b) => b.bufferedAmount - a.bufferedAmount);
    for (const socket of slow) {
      if (unsent <= MOST_UNSENT_TO_ALL / 2) return;
      unsent -= socket.bufferedAmount;
      socket.terminate();
    }
  });
  // A file takes minutes on a slow line. Pongs and heartbeats wait behind it there, so the bytes themselves have to speak.
  deps.chores.every(RECEIVING_MS, () => {
    for (const state of sockets.values()) {
      const isReceiving = !state.isHeard && state.stream.bytesRead > state.bytesRead;
      state.bytesRead = state.stream.bytesRead;
      state.isHeard = false;
      if (!isReceiving) continue;
      state.missedPongs = 0;
      state.connection?.send({ event: 'RECEIVING' });
    }
  });
  deps.chores.every(PING_MS, () => {
    for (const [socket, state] of sockets) {
      if (state.missedPongs++ >= 2) socket.terminate();
      else if (socket.readyState === socket.OPEN) socket.ping();
    }
  });

  return {
    /** Takes over a request for a WebSocket. */
    accept(request: IncomingMessage, stream: Duplex, head: Buffer, address: string) {
      const full = (strangers.get(address) ?? 0) >= settings.strangersPerAddress;
      if (full || switches.refuseConnections) {
        stream.on('error', () => {});
        stream.end(
          `HTTP/1.1 ${full ? '429 Too Many Requests' : '503 Service Unavailable'}\r\nConnection: close\r\n\r\n`,
        );
        return;
      }
      server.handleUpgrade(request, stream, head, (socket) => open(socket, stream, address));
    },
    of: (did: Did): ReadonlySet<Connection> => online.get(did) ?? nobody,
    isOnline: (did: Did) => online.has(did),
    dids: () => online.keys(),
    /** Ends connections without a closing frame, as a lost network does: those of one DID, or all. */
    cut(did?: Did) {
      for (const [socket, { connection }] of sockets)
        if (did === undefined || connection?.did === did) socket.terminate();
    },
    /** Whoever does not answer the farewell within a moment is cut off. */
    async close() {
      const closed = [...sockets.keys()].map((socket) => new Promise((resolve) => socket.once('close', resolve)));
      for (const socket of sockets.keys()) socket.close(1001, 'restart');
      const patience = setTimeout(() => this.cut(), FAREWELL_MS);
      await Promise.all(closed);
      clearTimeout(patience);
    },
  };
}
export type Sockets = ReturnType<typeof createSockets>;

const nobody: ReadonlySet<Connection> = new Set();
