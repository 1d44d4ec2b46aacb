/** One connection: its challenge and login, and at what pace it is listened to. What a frame means is decided by the handlers. */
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
import { createPings } from './pings';
import { type createCrowdPaces, createPace, type createTally } from './rates';
import type { Settings } from './settings';
import { LITTLE, type Turns } from './turns';
import { BYTES_AS_LONG, createUndone } from './undone';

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

/** So many bytes, received or sent on, count as one frame more. */
export const BYTES_AS_A_FRAME = 65_536;
/** So many who ask for all that one of them may are still little for one address. */
export const USUAL_CROWD = 10;
/** Received from somebody who has not logged in: only a short proof is expected of them. */
const MOST_OF_STRANGER = 128 * 1024;
const CHALLENGE_MS = 60_000;
export const MOST_MISSED_PONGS = 2;

export type SocketState = {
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

/** What the connections of a gateway share. */
export type ConnectionDeps = {
  settings: Pick<Settings, 'framesPerSecond'>;
  intake: Intake;
  tokens: Tokens;
  gatewayDid: Did;
  now(): number;
  clock: Pick<Clock, 'elapsed' | 'tell'>;
  report(event: string, error: unknown): void;
  /** Every frame before it is handled. */
  onFrame?(frame: ReceivedFrame): void;
  handlers: FrameHandlers;
  turns: Turns;
  crowds: ReturnType<typeof createCrowdPaces>;
  /** Frames on which the database still works, by address. */
  undone: ReturnType<typeof createTally>;
  /** What is written to it from here on leaves at the end of this round. */
  cork(stream: Duplex): void;
  newName(): string;
  /** The answer to the first heartbeat waits for it. */
  onLogin(state: SocketState, connection: Connection): Promise<void>;
  /** Behind all that they had sent. */
  onGone(state: SocketState): void;
};

/** Nothing more is read from a client while it has asked for too much, or while what it asked for waits in line. */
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
    /** A frame of so many bytes. */
    begin(bytes: number) {
      cost = 0;
      take(1 + bytes / BYTES_AS_A_FRAME);
      if (bytes > BYTES_AS_LONG) crowd.take(bytes / BYTES_AS_LONG);
    },
    /** In frames, of the one at hand. */
    cost: () => cost,
    /** How much was asked for lately. */
    taken: () => own.taken() + crowd.taken() / USUAL_CROWD,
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

  const cut = () => {
    line.cut();
    socket.terminate();
  };
  const unfinished = deps.intake.open(address, cut);
  /** Since the last bytes came. What comes in whole need not be counted. */
  let isFinished = false;
  const inWork = deps.intake.open(address, cut);
  const held = deps.intake.open(address, cut);
  const unsaved = deps.intake.open(address, cut);
  const undone = createUndone({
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

  const hear = guard(receive);
  const line = turns.join({
    handle(frame) {
      const before = undone.begun();
      hear(frame);
      if (!line.waits()) finishFrame();
      return undone.begun() !== before;
    },
    weight: ({ length }) =>
      pace.taken() +
      length / BYTES_AS_LONG +
      // Accounts cost nothing: the first long frame of each would be enough to fill the memory.
      (length > BYTES_AS_LONG && undone.isCrowded() ? LITTLE : 0),
    // One short frame of each may always be under way, or everybody would wait for what takes one of them long.
    isBusy: ({ length }) => (undone.isAny() || length > BYTES_AS_LONG) && undone.isCrowded(),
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
  /** What came in counts as work by now, and would count twice while others wait behind it. */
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
    next: (piece) => line.next(guard(piece)),
    keep(bytes) {
      unfinished.less(bytes);
      inWork.add(bytes);
      return () => inWork.less(bytes);
    },
    giveBack: pace.giveBack,
    whenDone: (then) => undone.whenDone(guard(then)),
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
    ping: pings.send,
  });

  function login(data: unknown) {
    if (answered) return;
    answered = true;
    const proof = now() - challenge.ts > CHALLENGE_MS ? { reason: 'too late' } : checkProof(challenge, data);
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
  socket.on('ping', pings.answer);
  socket.on('pong', guard(pings.hearPong));
  socket.on('error', cut);
  const leave = guard(() => {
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
