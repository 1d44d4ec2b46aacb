/** One connection of a client: checks its login, and limits how fast its frames are read. The handlers decide what a frame does. */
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
import { createPendingFrames, RECEIVED_FRAME_COUNTS_AS_SEVERAL_ABOVE_BYTES } from './pendingFrames';
import { createPings } from './pings';
import { createPace, type createSharedPaces, type createTally } from './rates';
import type { Settings } from './settings';
import { RECENT_FRAMES_OF_CLIENT_UNTIL_NEXT_ONES_ARE_QUEUED, type Turns } from './turns';

export type Connection = {
  /** The name of this connection, unique among all gateways. */
  readonly name: string;
  /** The account that has logged in. It counts as the sender of all frames. An envelope that names another sender is refused. */
  readonly did: Did;
  /** The public key of the account that has logged in, as 64 hexadecimal digits. */
  readonly identityKey: string;
  /**
   * An id of the browser. All tabs of one browser have the same, so that they count as one device. Undefined if the client does not send
   * it.
   */
  readonly device: string | undefined;
  send(event: GatewayEvent): void;
  /** Sends an event that is already encoded as JSON. An event for many clients is passed as a Buffer, so that it is converted only once. */
  sendText(text: string | Buffer): void;
  /** Sends a WebSocket ping. `then` runs when the client has answered it. */
  ping(then: () => void): void;
  /**
   * Makes the current frame count as so many further frames for the client's rate limit, because handling it takes as much work. Returns
   * how many were counted. These are fewer if the client already has to wait for the longest time that the limit allows.
   */
  spend(frames: number): number;
  /** Runs the next part of a long piece of work for this client. Frames of other clients may be handled before it. */
  next(piece: () => void): void;
  /** Counts bytes that the current frame needs in memory, until the returned function is called. */
  keep(bytes: number): () => void;
  /** Takes back frames that `spend` has counted for the client's rate limit, because they caused no work after all. */
  giveBack(frames: number): void;
  /**
   * Runs `then` when all frames that this client sent before the current one are handled. Runs it immediately, unless the database still
   * works on some of them.
   */
  whenDone(then: () => void): void;
  /**
   * Counts bytes that the gateway keeps in memory until this client requests them. Call `letGo` when the client has requested them. If the
   * memory runs out, clients are disconnected, see `createIntake`.
   */
  hold(bytes: number): void;
  letGo(): void;
  /**
   * Sets how many bytes the gateway keeps in memory until this client confirms that it has stored its deliveries. If the memory runs out,
   * clients are disconnected, see `createIntake`.
   */
  weigh(bytes: number): void;
  /** How many bytes the gateway has sent that are still in its own buffer, because the client does not receive them fast enough. */
  backlog(): number;
  /** If the connection was closed because the client was silent, for how long it had been silent. */
  silentMs(): number | undefined;
  cut(): void;
};

/** Returns the name of the gateway to which a connection belongs. It is a part of the connection's name. */
export const gatewayOf = (name: string) => name.slice(0, name.indexOf(':'));

/**
 * Handlers for the frames that clients send. `data` is unchecked: each handler checks the fields that it reads. If a handler returns a
 * promise, the gateway handles the client's next frame without waiting for the promise. Only the answer to a heartbeat waits for it
 * (`whenDone`). If the promise fails, the connection is closed, so that the app sends its frames again.
 */
export type FrameHandlers = {
  [A in Exclude<GatewayAction['action'], 'Auth'>]: (
    connection: Connection,
    data: Fields,
    envelopeText?: string,
  ) => void | Promise<void>;
};
export type ReceivedFrame = { did: Did | undefined; action: string; data: Fields };

/**
 * A frame with this many bytes counts as two frames for the client's rate limit, and a frame with twice as many bytes counts as three.
 * Bytes that are forwarded to others count in the same way.
 */
export const BYTES_COUNTED_AS_EXTRA_FRAME_IN_RATE_LIMIT = 65_536;
/** All clients at one address together may send ten times as many frames as a single connection. */
export const RATE_LIMIT_FACTOR_FOR_SHARED_IP_ADDRESS = 10;
/** A client that sends more bytes than this before it has logged in is disconnected. */
const MAX_BYTES_FROM_CLIENT_BEFORE_LOGIN = 128 * 1024;
const LOGIN_CHALLENGE_TIMEOUT_MS = 60_000;
export const CLOSE_CONNECTION_AFTER_MISSED_PONGS = 2;

export type SocketState = {
  address: string;
  connection?: Connection;
  openedAt: number;
  missedPongs: number;
  stream: Pick<Socket, 'bytesRead'>;
  /** The value of `stream.bytesRead` when the connection was last checked for silence. */
  bytesRead: number;
  /** Whether a complete frame or a pong has arrived since the last check for silence. */
  isHeard: boolean;
  /** The time of the last check for silence that found a complete frame or a pong of the client. */
  heardAt: number;
  cut(): void;
};

/** The settings and services that all connections of a gateway use. */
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
  /** For each address, how many frames are still unfinished because the database works on them. */
  undone: ReturnType<typeof createTally>;
  /** Collects the frames that are written to this stream, and sends them together at the end of this round of the event loop. */
  cork(stream: Duplex): void;
  newName(): string;
  /** Called when a client has logged in. The answer to the client's first heartbeat waits for the returned promise. */
  onLogin(state: SocketState, connection: Connection): Promise<void>;
  /** Called after the client has disconnected, when all frames that it had sent are handled. */
  onGone(state: SocketState): void;
};

/**
 * Limits how fast frames are read from a client. Nothing is read while the client has used up its rate limit, or while too many of its
 * frames wait in the queue.
 */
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
    /** Counts a new frame for the rate limits. A large frame counts as several. */
    begin(bytes: number) {
      cost = 0;
      take(1 + bytes / BYTES_COUNTED_AS_EXTRA_FRAME_IN_RATE_LIMIT);
      if (bytes > RECEIVED_FRAME_COUNTS_AS_SEVERAL_ABOVE_BYTES)
        crowd.take(bytes / RECEIVED_FRAME_COUNTS_AS_SEVERAL_ABOVE_BYTES);
    },
    /** For the rate limits, the current frame counts as this many frames so far, because of its size and the work that it has caused. */
    cost: () => cost,
    /**
     * How many frames this client sent lately, plus a tenth of those from its whole address. The busier a client is, the later its frames
     * are handled.
     */
    taken: () => own.taken() + crowd.taken() / RATE_LIMIT_FACTOR_FOR_SHARED_IP_ADDRESS,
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
  /** Catches errors that the frame of one client causes, because an uncaught error would end the gateway for everybody. */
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
  /**
   * True if the bytes that have just arrived completed a frame. Then they need not be counted as a part of a frame that is still arriving.
   */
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
      length / RECEIVED_FRAME_COUNTS_AS_SEVERAL_ABOVE_BYTES +
      // If the database still works on too many frames from an address, long frames from there wait in the queue, even the first one of a
      // client. Otherwise the first long frames of thousands of accounts could fill the memory.
      (length > RECEIVED_FRAME_COUNTS_AS_SEVERAL_ABOVE_BYTES && undone.isCrowded()
        ? RECENT_FRAMES_OF_CLIENT_UNTIL_NEXT_ONES_ARE_QUEUED
        : 0),
    // Even if the database still works on too many frames of other clients at the same address, each client may have one short frame
    // handled. Otherwise all of them would have to wait for the slow requests of one.
    isBusy: ({ length }) =>
      (undone.isAny() || length > RECEIVED_FRAME_COUNTS_AS_SEVERAL_ABOVE_BYTES) && undone.isCrowded(),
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
  /**
   * The frame has arrived completely, and the database works on it. From now on, its bytes count as memory for work and no longer as an
   * unfinished frame. Otherwise they would count twice.
   */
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
    silentMs: () => (state.missedPongs > CLOSE_CONNECTION_AFTER_MISSED_PONGS ? now() - state.heardAt : undefined),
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
   * How many bytes had arrived before the connection became a WebSocket. They do not count for `MAX_BYTES_FROM_CLIENT_BEFORE_LOGIN`, because a proxy
   * may have used the same connection to upload a photo before.
   */
  const readBefore = state.stream.bytesRead;
  // The listener that reads frames from the stream was added earlier, so it has already handled these bytes. If they completed a frame,
  // `isFinished` is true now.
  stream.on('data', (chunk: Buffer) => {
    if (!isFinished) unfinished.add(chunk.length);
    isFinished = false;
    if (!state.connection && state.stream.bytesRead - readBefore > MAX_BYTES_FROM_CLIENT_BEFORE_LOGIN) cut();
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
