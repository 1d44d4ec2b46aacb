/** One connection of a client: its challenge and login, and how fast its frames are read. The handlers decide what a frame does. */
import { randomBytes } from 'node:crypto';
import type { Socket } from 'node:net';
import type { Duplex } from 'node:stream';
import type { WebSocket } from 'ws';
import { type Fields, readFields, readText } from '../src/foundation/readers';
import type { Did } from '../src/foundation/records';
import type { GatewayAction, GatewayEvent } from '../src/gateway/wire';
import { PROTOCOL_VERSION } from '../src/protocol/protocolVersion';
import type { Clock } from './clock';
import { checkProof, type Tokens } from './credentials';
import { readFrame } from './frames';
import type { Intake } from './intake';
import { memoryLimits } from './memoryLimits';
import { createPendingFrames, LONG_FRAME_BYTES } from './pendingFrames';
import { createPings } from './pings';
import { createPace, type createSharedPaces, type createTally } from './rates';
import type { Settings } from './settings';
import { MAX_FRAMES_OF_LIGHT_CLIENT, type Turns } from './turns';

export type Connection = {
  /** The connection's name is unique among all gateways. */
  readonly name: string;
  /** The account that has logged in. Other identities that later frames name are ignored. */
  readonly did: Did;
  /** The client's public key as 64 hexadecimal digits. */
  readonly identityKey: string;
  /** An id of the browser, so that its tabs count as one device. Undefined if the client does not send it. */
  readonly device: string | undefined;
  send(event: GatewayEvent): void;
  /** Sends an event that is already JSON text; as a Buffer if it goes to many clients. */
  sendText(text: string | Buffer): void;
  /** Sends a WebSocket ping. `then` runs when it has been answered. */
  ping(then: () => void): void;
  /**
   * Counts the current frame as so many further frames, because it causes as much work. Returns how many were counted: fewer if the client
   * already has to wait for the longest time.
   */
  spend(frames: number): number;
  /** Queues the next part of the work on the current frame, so that long work does not hold up others. */
  next(piece: () => void): void;
  /** Counts bytes of the current frame as used memory, until the returned function is called. */
  keep(bytes: number): () => void;
  /** Takes back frames that `spend` has counted but that caused no work. */
  giveBack(frames: number): void;
  /** Runs `then` when all frames before the current one are handled: at once, unless the database still works on some of them. */
  whenDone(then: () => void): void;
  /**
   * Counts bytes that stay in memory until the client requests them, and `letGo` is called. The client with the most is disconnected first.
   */
  hold(bytes: number): void;
  letGo(): void;
  /** Sets how many bytes stay in memory until the client confirms that it has stored them. These bytes count like those of `hold`. */
  weigh(bytes: number): void;
  /** Bytes that were sent, but that the client has not received yet. */
  backlog(): number;
  /** For how long the connection had been silent, if it was closed for that reason. */
  silentMs(): number | undefined;
  cut(): void;
};

/** The name of the gateway that has this connection. */
export const gatewayOf = (name: string) => name.slice(0, name.indexOf(':'));

/**
 * Handlers for the frames that clients send. `data` is unchecked: each handler checks what it reads. For `envelopeText` see `Frame`.
 * If a handler returns a promise, the next frame does not wait for it, but the answer to a heartbeat does (`whenDone`). If it fails,
 * the connection is closed, so that the app sends its frames again.
 */
export type FrameHandlers = {
  [A in Exclude<GatewayAction['action'], 'Auth'>]: (
    connection: Connection,
    data: Fields,
    envelopeText?: string,
  ) => void | Promise<void>;
};
export type ReceivedFrame = { did: Did | undefined; action: string; data: Fields };

/** For the limits of a client, this many received or forwarded bytes count as one further frame. */
export const BYTES_COUNTED_AS_FRAME = 65_536;
/** People behind one address share a limit that is ten times as high as that of one connection. */
export const ADDRESS_LIMIT_FACTOR = 10;
/** A client that sends more before its login is disconnected. */
const MAX_BYTES_BEFORE_LOGIN = 128 * 1024;
const LOGIN_CHALLENGE_TIMEOUT_MS = 60_000;
export const MAX_MISSED_PONGS = 2;

export type SocketState = {
  address: string;
  connection?: Connection;
  openedAt: number;
  missedPongs: number;
  stream: Pick<Socket, 'bytesRead'>;
  /** The value of `stream.bytesRead` at the last check, and whether a complete frame or a pong has arrived since. */
  bytesRead: number;
  isHeard: boolean;
  /** When the last check found that the client had sent a complete frame or a pong. */
  heardAt: number;
  cut(): void;
};

/** Settings and services that all connections of a gateway share. */
export type ConnectionDeps = {
  settings: Pick<Settings, 'framesPerSecond'>;
  intake: Intake;
  tokens: Tokens;
  gatewayDid: Did;
  now(): number;
  clock: Pick<Clock, 'elapsed' | 'tell'>;
  report(event: string, error: unknown): void;
  /** Called with each frame of a client before it is handled. */
  onFrame?(frame: ReceivedFrame): void;
  handlers: FrameHandlers;
  turns: Turns;
  crowds: ReturnType<typeof createSharedPaces>;
  /** The number of frames on which the database still works, for each address. */
  undone: ReturnType<typeof createTally>;
  /** Collects what is written to the stream from now on, and sends it at the end of this round of the event loop. */
  cork(stream: Duplex): void;
  newName(): string;
  /** Called after a login. The answer to the client's first heartbeat waits for the returned promise. */
  onLogin(state: SocketState, connection: Connection): Promise<void>;
  /** Called when the client has disconnected and everything that it had sent is handled. */
  onGone(state: SocketState): void;
};

/** Stops reading from a client that has asked for too much, or whose frames still wait in the queue. */
function createReadingPace(
  { settings, clock, crowds }: ConnectionDeps,
  socket: WebSocket,
  address: string,
  waits: () => boolean,
) {
  const own = createPace(settings.framesPerSecond, clock.elapsed);
  const crowd = crowds.join(address);
  let pause: ReturnType<typeof setTimeout> | undefined;
  let cost = 0;

  function read() {
    if (pause || waits()) socket.pause();
    else socket.resume();
  }
  function readOn() {
    clearTimeout(pause);
    pause = undefined;
    read();
  }
  function take(frames: number) {
    cost += frames;
    crowd.take(frames);
    const wait = own.take(frames);
    if (!wait || pause) return;
    pause = setTimeout(readOn, wait);
    read();
  }

  return {
    read,
    /** Counts a new frame with its size. */
    begin(bytes: number) {
      cost = 0;
      take(1 + bytes / BYTES_COUNTED_AS_FRAME);
      if (bytes > LONG_FRAME_BYTES) crowd.take(bytes / LONG_FRAME_BYTES);
    },
    /** How much work the current frame has caused so far, counted in frames. */
    cost: () => cost,
    /** How much this client and others at its address have asked for lately, counted in frames. */
    taken: () => own.taken() + crowd.taken() / ADDRESS_LIMIT_FACTOR,
    spend(frames: number): number {
      const before = own.taken();
      take(frames);
      return own.taken() - before;
    },
    giveBack(frames: number) {
      own.giveBack(frames);
      if (pause && !own.take(0)) readOn();
    },
    end() {
      clearTimeout(pause);
      crowd.leave();
    },
  };
}

export function openConnection(deps: ConnectionDeps, socket: WebSocket, stream: Duplex, address: string): SocketState {
  const { turns, now, cork } = deps;
  /** Catches errors, so that a frame of one client cannot end the process for everybody. */
  const catchErrors =
    <A extends unknown[]>(run: (...values: A) => void) =>
    (...values: A) => {
      try {
        run(...values);
      } catch (error) {
        deps.report('frame failed', error);
      }
    };

  const cut = () => {
    line.cut();
    socket.terminate();
  };
  const unfinished = deps.intake.open(address, cut);
  /** True if the latest bytes completed a frame. Then they need not be counted as unfinished. */
  let isFinished = false;
  const inWork = deps.intake.open(address, cut);
  const held = deps.intake.open(address, cut);
  const unsaved = deps.intake.open(address, cut);
  const undone = createPendingFrames({
    address,
    all: deps.undone,
    memory: inWork,
    onDone: turns.goOn,
    onFailed(error) {
      deps.report('frame failed', error);
      cut();
    },
  });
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
  const pace = createReadingPace(deps, socket, address, () => line.waits());
  const pings = createPings(socket, {
    cut,
    beforePing: () => cork(stream),
    onPong() {
      state.missedPongs = 0;
      state.isHeard = true;
    },
  });

  const hear = catchErrors(receive);
  const line = turns.join({
    handle(frame) {
      const before = undone.begun();
      hear(frame);
      if (!line.waits()) finishFrame();
      return undone.begun() !== before;
    },
    weight: ({ length }) =>
      pace.taken() +
      length / LONG_FRAME_BYTES +
      // Accounts cost nothing, so the first long frames of thousands of accounts could fill the memory. If their address has too many
      // unfinished frames, they wait.
      (length > LONG_FRAME_BYTES && undone.isCrowded() ? MAX_FRAMES_OF_LIGHT_CLIENT : 0),
    // Each client may always have one short frame in work. Otherwise everybody would wait for one client's slow requests.
    isBusy: ({ length }) => (undone.isAny() || length > LONG_FRAME_BYTES) && undone.isCrowded(),
    onChange() {
      if (!line.waits()) finishFrame();
      pace.read();
    },
  });

  const challenge = {
    challenge: randomBytes(32).toString('hex'),
    gateway_did: deps.gatewayDid,
    ...deps.clock.tell(),
  };
  let answered = false;
  function finishFrame() {
    isFinished = true;
    unfinished.end();
  }
  /** The frame now counts as work in progress. If its bytes also counted as unfinished, they would count twice while others wait. */
  function finishLater(answer: Promise<void>, bytes: number, frames?: number) {
    unfinished.less(bytes);
    undone.add(answer, bytes, frames);
  }

  function sendText(text: string | Buffer) {
    if (socket.readyState !== socket.OPEN) return;
    if (socket.bufferedAmount > memoryLimits.unsentFrames.bytes) return cut();
    cork(stream);
    socket.send(text, { binary: false });
  }
  const send = (event: GatewayEvent) => sendText(JSON.stringify(event));

  const connect = (proof: Pick<Connection, 'did' | 'identityKey'>, device: string | undefined): Connection => ({
    ...proof,
    name: deps.newName(),
    device,
    send,
    sendText,
    spend: pace.spend,
    next: (piece) => line.next(catchErrors(piece)),
    keep(bytes) {
      unfinished.less(bytes);
      inWork.add(bytes);
      return () => inWork.less(bytes);
    },
    giveBack: pace.giveBack,
    whenDone: (then) => undone.whenDone(catchErrors(then)),
    hold(bytes) {
      if (socket.readyState === socket.OPEN) held.add(bytes);
    },
    letGo: held.end,
    weigh(bytes) {
      unsaved.end();
      if (socket.readyState === socket.OPEN) unsaved.add(bytes);
    },
    backlog: () => socket.bufferedAmount,
    silentMs: () => (state.missedPongs > MAX_MISSED_PONGS ? now() - state.heardAt : undefined),
    cut,
    ping: pings.send,
  });

  function login(data: unknown) {
    if (answered) return;
    answered = true;
    const proof =
      now() - challenge.ts > LOGIN_CHALLENGE_TIMEOUT_MS ? { reason: 'too late' } : checkProof(challenge, data);
    if ('reason' in proof) return send({ event: 'AUTH_FAIL', reason: proof.reason });
    const connection = connect(proof, readText(readFields(data)?.device, 100));
    state.connection = connection;
    const daemon_token = deps.tokens.issue(proof.did);
    send({ event: 'AUTH_OK', did: proof.did, daemon_token, protocol_version: PROTOCOL_VERSION });
    finishLater(deps.onLogin(state, connection), 0);
  }

  function receive(raw: Buffer) {
    pace.begin(raw.length);
    const frame = readFrame(raw.toString());
    if (!frame) return;
    const { action, data, envelopeText } = frame;
    const { connection } = state;
    deps.onFrame?.({ did: connection?.did, action, data });
    if (action === 'Auth') return login(data);
    if (!connection || !Object.hasOwn(deps.handlers, action)) return;
    const answer = deps.handlers[action as keyof FrameHandlers](connection, data, envelopeText);
    if (answer) finishLater(answer, raw.length, pace.cost());
  }

  /**
   * How many bytes had arrived before the connection became a WebSocket. A proxy may have used it for something else, such as uploading
   * photos.
   */
  const readBefore = state.stream.bytesRead;
  // This listener runs after the one that reads frames from the stream, because it is added later. So `isFinished` already says whether a
  // frame is complete.
  stream.on('data', (chunk: Buffer) => {
    if (!isFinished) unfinished.add(chunk.length);
    isFinished = false;
    if (!state.connection && state.stream.bytesRead - readBefore > MAX_BYTES_BEFORE_LOGIN) cut();
  });
  socket.on('message', (frame) => {
    state.isHeard = true;
    if (!line.take(frame as Buffer)) cut();
  });
  socket.on('ping', pings.answer);
  socket.on('pong', catchErrors(pings.hearPong));
  socket.on('error', cut);
  const leave = catchErrors(() => {
    unfinished.end();
    held.end();
    unsaved.end();
    deps.onGone(state);
  });
  socket.on('close', () => {
    pace.end();
    line.end(leave);
  });
  send({ event: 'AUTH_CHALLENGE', ...challenge });
  return state;
}
