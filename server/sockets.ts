/** Connections: challenge, login, liveness and pace. What a frame means is decided by the handlers. */
import { randomBytes } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import { type Fields, readFields, readText } from '../src/foundation/readers';
import type { Did } from '../src/foundation/records';
import type { GatewayAction, GatewayEvent } from '../src/gateway/wire';
import { type Network, networksOf, surroundingsOf } from './addresses';
import type { Chores } from './chores';
import type { Clock } from './clock';
import { checkProof, type Tokens } from './credentials';
import { cutHeaviest } from './cutHeaviest';
import { readFrame } from './frames';
import type { Intake } from './intake';
import { createCrowdPaces, createPace, createTally } from './rates';
import type { Refusals } from './refusals';
import type { Settings } from './settings';
import type { Siblings } from './siblings';
import type { Sources } from './sources';
import type { Switches } from './switches';
import { createTurns, LITTLE } from './turns';

export type Connection = {
  /** No other one has it, on none of the gateways. */
  readonly name: string;
  /** The only identity that counts from the login on, whatever a later frame says. */
  readonly did: Did;
  /** 64 hex digits. */
  readonly identityKey: string;
  /** The browser, if the client names it. */
  readonly device: string | undefined;
  send(event: GatewayEvent): void;
  /** An event that is already text, as bytes when it goes to many. */
  sendText(text: string | Buffer): void;
  /** `then` runs when a WebSocket ping sent now has been answered. */
  ping(then: () => void): void;
  /** The frame at hand is as much work as so many more. Answers how many of them counted: nobody waits for all that they ask at once. */
  spend(frames: number): number;
  /** Work on the frame at hand that would hold up others for too long: the next piece of it. */
  next(piece: () => void): void;
  /** So many bytes of it lie in memory until the answer is called. */
  keep(bytes: number): () => void;
  /** So many of them were none after all. */
  giveBack(frames: number): void;
  /** Runs once all frames that came before the one at hand are done with: at once, unless the database still works on them. */
  whenDone(then: () => void): void;
  /** So many bytes lie in memory until the client asks for them, which is when they are let go. Whoever holds the most is cut off. */
  hold(bytes: number): void;
  letGo(): void;
  /** All that lies in memory until the client says that it has it. Counts in the same way. */
  weigh(bytes: number): void;
  /** Bytes that the other side has not taken yet. */
  backlog(): number;
  /** How long it had been silent, if it was cut off for that. */
  silentMs(): number | undefined;
  cut(): void;
};

/** Where the connection of this name is. */
export const gatewayOf = (name: string) => name.slice(0, name.indexOf(':'));

/**
 * The data is as the client sent it: each handler checks what it reads. `envelopeText`: see `Frame`. The next frame does not wait for
 * a promise, but the answer to a heartbeat does (`whenDone`). When it fails the connection is cut, so that the app sends again.
 */
export type FrameHandlers = {
  [A in Exclude<GatewayAction['action'], 'Auth'>]: (
    connection: Connection,
    data: Fields,
    envelopeText?: string,
  ) => void | Promise<void>;
};
export type ReceivedFrame = { did: Did | undefined; action: string; data: Fields };

type Deps = {
  settings: Settings;
  switches: Switches;
  chores: Chores;
  intake: Intake;
  tokens: Tokens;
  gatewayDid: Did;
  siblings: Pick<Siblings, 'own'>;
  sources: Pick<Sources, 'breadthOf'>;
  noteRefusal: Refusals;
  now(): number;
  clock: Pick<Clock, 'elapsed' | 'tell'>;
  report(event: string, error: unknown): void;
  /** Every frame before it is handled. */
  onFrame?(frame: ReceivedFrame): void;
  /** The answer to the first heartbeat waits for it. */
  onLogin(connection: Connection, address: string): Promise<void>;
  onClosed(connection: Connection): void;
};

/** The largest real frame is an upload of 1.03 MB. */
const MAX_FRAME_BYTES = 2 * 1024 * 1024;
/** So many bytes, received or sent on, count as one frame more. */
export const BYTES_AS_A_FRAME = 65_536;
/** Before a frame was read, so many bytes let expect the work of one more: a long list may touch thousands of rows. */
const BYTES_AS_LONG = 8_192;
/** So many who ask for all that one of them may are still little for one address. */
const USUAL_CROWD = 10;
/**
 * Bytes to many people in one round of the event loop. One letter or change of a group may go to thousands of connections, and they may
 * all fetch their mail at the same moment: the others come later, and everybody else between.
 */
export const MOST_SENT_NOW = 4 * 1024 * 1024;
/** Whoever takes nothing of what was sent is cut off: all of it is kept elsewhere and comes again on the next connection. */
const MOST_UNSENT = 16 * 1024 * 1024;
const MOST_UNSENT_TO_ALL = 256 * 1024 * 1024;
/** Received from somebody who has not logged in: only a short proof is expected of them. */
const MOST_OF_STRANGER = 128 * 1024;
/**
 * Frames of one address that the database still works on, each by its cost and size. They stay in memory when whoever sent them has gone:
 * until there are fewer, those who wait in line go on waiting.
 */
const MOST_UNDONE = 2_500;
const mostUndone = ({ times }: Network) => MOST_UNDONE * times;
/** Connections of one person. */
const MOST_PLACES = 20;
/** Pings and pongs that come at once. Clients send one in many seconds. */
const MOST_CONTROLS = 100;
const CHALLENGE_MS = 60_000;
/** Neither at once, since clients reconnect without a pause after a socket that opened, nor never, since they would wait. */
const LOGIN_MS = 18_000;
const PING_MS = 20_000;
const MOST_MISSED_PONGS = 2;
/** Less than clients put up with silence. */
const RECEIVING_MS = 5_000;
const FAREWELL_MS = 1_000;

type SocketState = {
  address: string;
  connection?: Connection;
  openedAt: number;
  missedPongs: number;
  stream: Pick<Socket, 'bytesRead'>;
  /** As of the last look, and whether anything whole has come since. */
  bytesRead: number;
  isHeard: boolean;
  /** When a look last found that something had. */
  heardAt: number;
  cut(): void;
};

export function createSockets(deps: Deps, handlers: FrameHandlers) {
  const { settings, switches, sources, now } = deps;
  const { elapsed } = deps.clock;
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
  const undoneWork = createTally();
  const crowds = createCrowdPaces(USUAL_CROWD * settings.framesPerSecond, elapsed);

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

  function open(socket: WebSocket, stream: Duplex, address: string) {
    const pace = createPace(settings.framesPerSecond, elapsed);
    const crowd = crowds.join(address);
    const hear = guard(receive);
    const isCrowded = () => undoneWork.over(address, 0, mostUndone) !== undefined;
    const line = turns.join({
      handle(frame) {
        const before = lastFrame;
        hear(frame);
        if (!line.waits()) finishFrame();
        return lastFrame !== before;
      },
      weight: ({ length }) =>
        pace.taken() +
        crowd.taken() / USUAL_CROWD +
        length / BYTES_AS_LONG +
        // Accounts cost nothing: the first long frame of each would be enough to fill the memory.
        (length > BYTES_AS_LONG && isCrowded() ? LITTLE : 0),
      // One short frame of each may always be under way, or everybody would wait for what takes one of them long.
      isBusy: ({ length }) => (undone > 0 || length > BYTES_AS_LONG) && isCrowded(),
      onChange() {
        if (!line.waits()) finishFrame();
        read();
      },
    });
    const cut = () => {
      line.cut();
      socket.terminate();
    };
    const unfinished = deps.intake.open(address, cut);
    /** Since the last bytes came. What comes in whole need not be counted. */
    let isFinished = false;
    /** Frames that the database works on. One part for all: thousands of them would be looked through for each one that has to go. */
    const inWork = deps.intake.open(address, cut);
    const held = deps.intake.open(address, cut);
    const unsaved = deps.intake.open(address, cut);
    const state: SocketState = {
      address,
      openedAt: now(),
      missedPongs: 0,
      stream: stream as Socket,
      bytesRead: 0,
      isHeard: false,
      heardAt: now(),
      cut,
    };
    const challenge = {
      challenge: randomBytes(32).toString('hex'),
      gateway_did: deps.gatewayDid,
      ...deps.clock.tell(),
    };
    const pings: { id: number; then: () => void }[] = [];
    let lastPing = 0;
    let answered = false;
    let lastAsked: Buffer | undefined;
    let controls = 0;
    let pause: ReturnType<typeof setTimeout> | undefined;
    /** Frames that the database still works on, and how many there have been. */
    let undone = 0;
    /** What the frame at hand costs. */
    let cost = 0;
    let lastFrame = 0;
    /** Each waits for so many of the frames up to its own place. */
    let waiting: { upTo: number; frames: number; run: () => void }[] = [];

    function read() {
      if (pause || line.waits()) socket.pause();
      else socket.resume();
    }

    function finishFrame() {
      isFinished = true;
      unfinished.end();
    }

    /** So much of what came in would count twice while others wait behind it. */
    function workOn(bytes: number) {
      unfinished.less(bytes);
      inWork.add(bytes);
    }

    function finishLater(answer: Promise<void>, bytes: number, frames = 1) {
      const amount = Math.ceil(frames + bytes / BYTES_AS_LONG);
      workOn(bytes);
      undoneWork.add(address, amount);
      const frame = ++lastFrame;
      undone++;
      const end = () => {
        inWork.less(bytes);
        undoneWork.add(address, -amount);
        undone--;
        turns.goOn();
        if (!waiting.length) return;
        for (const one of waiting) if (frame <= one.upTo) one.frames--;
        const ready = waiting.filter(({ frames }) => !frames);
        waiting = waiting.filter(({ frames }) => frames);
        for (const { run } of ready) run();
      };
      answer.then(end, (error) => {
        deps.report('frame failed', error);
        cut();
        end();
      });
    }

    const sendText = (text: string | Buffer) => {
      if (socket.readyState !== socket.OPEN) return;
      if (socket.bufferedAmount > MOST_UNSENT) return cut();
      cork(stream);
      socket.send(text, { binary: false });
    };
    const send = (event: GatewayEvent) => sendText(JSON.stringify(event));

    function login(data: unknown) {
      if (answered) return;
      answered = true;
      const proof = now() - challenge.ts > CHALLENGE_MS ? { reason: 'too late' } : checkProof(challenge, data);
      if ('reason' in proof) return send({ event: 'AUTH_FAIL', reason: proof.reason });
      const connection: Connection = {
        ...proof,
        name: `${deps.siblings.own}:${++logins}`,
        device: readText(readFields(data)?.device, 100),
        send,
        sendText,
        spend,
        next: (piece) => line.next(guard(piece)),
        keep(bytes) {
          workOn(bytes);
          return () => inWork.less(bytes);
        },
        giveBack(frames) {
          pace.giveBack(frames);
          if (pause && !pace.take(0)) readOn();
        },
        whenDone(then) {
          if (undone) waiting.push({ upTo: lastFrame, frames: undone, run: guard(then) });
          else then();
        },
        hold(bytes) {
          if (socket.readyState === socket.OPEN) held.add(bytes);
        },
        letGo: held.end,
        weigh(bytes) {
          unsaved.end();
          if (socket.readyState === socket.OPEN) unsaved.add(bytes);
        },
        backlog: () => socket.bufferedAmount,
        silentMs: () => (state.missedPongs > MOST_MISSED_PONGS ? now() - state.heardAt : undefined),
        cut,
        ping(then) {
          if (socket.readyState !== socket.OPEN) return;
          pings.push({ id: ++lastPing, then });
          cork(stream);
          socket.ping(String(lastPing));
        },
      };
      state.connection = connection;
      forgetStranger(state);
      send({ event: 'AUTH_OK', did: proof.did, daemon_token: deps.tokens.issue(proof.did) });
      const others = [...(online.get(proof.did) ?? [])];
      if (others.length >= MOST_PLACES) others.shift()!.cut();
      online.set(proof.did, new Set([...others, connection]));
      named.set(connection.name, connection);
      finishLater(deps.onLogin(connection, address), 0);
    }

    /** Reads no further while too much was asked for. */
    function take(frames: number) {
      cost += frames;
      crowd.take(frames);
      const wait = pace.take(frames);
      if (!wait || pause) return;
      pause = setTimeout(readOn, wait);
      read();
    }
    function spend(frames: number): number {
      const before = pace.taken();
      take(frames);
      return pace.taken() - before;
    }
    function readOn() {
      clearTimeout(pause);
      pause = undefined;
      read();
    }

    /** Whether it counts: a flood of pings or pongs ends the connection. */
    function hearControl(): boolean {
      if (socket.readyState !== socket.OPEN) return false;
      if (!controls)
        setImmediate(() => {
          controls = 0;
        });
      if (++controls <= MOST_CONTROLS) return true;
      cut();
      return false;
    }

    /** One answer for all pings of a moment, to the last of them. */
    function answerPing(asked: Buffer) {
      if (!hearControl()) return;
      if (!lastAsked)
        setImmediate(() => {
          if (socket.readyState === socket.OPEN) socket.pong(lastAsked);
          lastAsked = undefined;
        });
      lastAsked = asked;
    }

    function receive(raw: Buffer) {
      cost = 0;
      take(1 + raw.length / BYTES_AS_A_FRAME);
      if (raw.length > BYTES_AS_LONG) crowd.take(raw.length / BYTES_AS_LONG);
      const frame = readFrame(raw.toString());
      if (!frame) return;
      const { action, data, envelopeText } = frame;
      const { connection } = state;
      deps.onFrame?.({ did: connection?.did, action, data });
      if (action === 'Auth') return login(data);
      if (!connection || !Object.hasOwn(handlers, action)) return;
      const answer = handlers[action as keyof FrameHandlers](connection, data, envelopeText);
      if (answer) finishLater(answer, raw.length, cost);
    }

    sockets.set(socket, state);
    unknown.add(state);
    strangers.add(address, 1);
    /** A proxy may have sent photos on the same connection before. */
    const readBefore = state.stream.bytesRead;
    // Behind the listener that takes the frames out of it.
    stream.on('data', (chunk: Buffer) => {
      if (!isFinished) unfinished.add(chunk.length);
      isFinished = false;
      if (!state.connection && state.stream.bytesRead - readBefore > MOST_OF_STRANGER) cut();
    });
    socket.on('message', (frame) => {
      state.isHeard = true;
      if (!line.take(frame as Buffer)) cut();
    });
    socket.on('ping', answerPing);
    socket.on(
      'pong',
      guard((payload) => {
        if (!hearControl()) return;
        state.missedPongs = 0;
        state.isHeard = true;
        const id = Number(payload.toString());
        while (pings[0] && pings[0].id <= id) pings.shift()!.then();
      }),
    );
    socket.on('error', cut);
    const leave = guard(() => {
      unfinished.end();
      held.end();
      unsaved.end();
      const { connection } = state;
      if (!connection) return forgetStranger(state);
      const rest = online.get(connection.did);
      rest?.delete(connection);
      if (!rest?.size) online.delete(connection.did);
      named.delete(connection.name);
      deps.onClosed(connection);
    });
    socket.on('close', () => {
      clearTimeout(pause);
      crowd.leave();
      sockets.delete(socket);
      line.end(leave);
    });
    send({ event: 'AUTH_CHALLENGE', ...challenge });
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
  deps.chores.every(1_000, () => giveWay(MOST_UNSENT_TO_ALL, (socket) => socket.bufferedAmount));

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
