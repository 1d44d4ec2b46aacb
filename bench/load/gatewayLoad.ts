/**
 * Plays the gateway's clients in a process of its own, so that they don't slow the measured gateway down. Receives one command at a time
 * from the parent process, and sends the answer back.
 */
import { WebSocket, WebSocketServer } from 'ws';
import { connectTestClient, createTestIdentity, type TestClient, testEnvelope } from '../../server/testing/testClient';
import type { Did } from '../../src/foundation/records';
import { gather, listOnline, liveOn } from './crowd';
import { moveIn, watchResidents } from './residents';

export type LoadCommand =
  /**
   * Starts a plain WebSocket server, and returns its port. This server only parses frames and sends them back. The gateway's speed is
   * compared with it.
   */
  | { do: 'serve echo' }
  /** Connects people, and keeps them online. Returns how many they are. */
  | { do: 'log in'; origin: string; count: number }
  /** Connects pairs of people. As soon as the command "flow" arrives, one person of each pair writes to the other. */
  | { do: 'relay'; origin: string }
  /**
   * Connects clients to the server that the command "serve echo" has started. They send it the same frames that other clients send to the
   * gateway.
   */
  | { do: 'echo'; origin: string }
  /**
   * Lets the connected clients write, and returns the frames per second. Connecting is a command of its own, so that all client processes
   * begin to write at the same moment.
   */
  | { do: 'flow'; seconds: number }
  /** Sends envelopes to people who are offline, until the gateway has confirmed all of them. Returns the envelopes per second. */
  | { do: 'store'; origin: string; count: number }
  /** Connects people who are friends of each other, and keeps them online. Returns how many they are. */
  | { do: 'gather'; origin: string; count: number }
  /**
   * Lets the people whom the command "gather" has connected write as on an ordinary day. Returns the milliseconds that each message took.
   */
  | { do: 'live on'; perSecond: number; seconds: number }
  /** Requests the list of online friends `count` times. */
  | { do: 'list online'; count: number }
  /** Connects people who stay online. When their gateway stops, they connect to the gateways in `others`. */
  | { do: 'move in'; origin: string; count: number; others: string[] }
  /**
   * Watches people for some seconds. For those who stay at their gateway, returns how many milliseconds each heartbeat took; for those who
   * moved to another gateway, how long they were offline.
   */
  | { do: 'watch'; seconds: number; who: 'staying' | 'moving' };

const SIMULATED_SENDER_AND_RECEIVER_PAIRS = 40;
const WEBSOCKET_FRAMES_IN_FLIGHT_PER_TEST_CLIENT = 25;
const TEST_CLIENT_DELIVERY_CONFIRMATION_INTERVAL_MS = 500;
/** Stands for the encrypted content of a short message, and is about as long. */
const ct = 'x'.repeat(800);

const after = (seconds: number) => new Promise((resolve) => setTimeout(resolve, seconds * 1_000));

let lastId = 0;
/** Returns a function that makes frames which differ only in their id. It is fast, because the clients must not limit the measurement. */
function framesBetween(from: Did, to: Did) {
  const envelope = testEnvelope(from, to, { ct, id: '?' });
  const [before, behind] = JSON.stringify({ action: 'Relay', data: { envelope, notify: true } }).split('?');
  return () => before + String(++lastId).padStart(22, '0') + behind;
}

/**
 * The clients that write. `fill` sends the first frames of a client. From then on, each frame that arrives triggers the next one, so the
 * number of frames on their way stays the same.
 */
let lines: { fill(): void }[] = [];
let count = 0;
let end = () => {};

async function flow(seconds: number) {
  for (const line of lines) line.fill();
  await after(1);
  const [before, startedAt] = [count, performance.now()];
  await after(seconds);
  const rate = ((count - before) * 1_000) / (performance.now() - startedAt);
  end();
  return rate;
}

async function relay(origin: string) {
  lines = [];
  const clients: TestClient[] = [];
  const timers: ReturnType<typeof setInterval>[] = [];
  for (let i = 0; i < SIMULATED_SENDER_AND_RECEIVER_PAIRS; i++) {
    const from = await connectTestClient(origin);
    const to = await connectTestClient(origin);
    clients.push(from, to);
    let saved: string[] = [];
    const next = framesBetween(from.did, to.did);
    const send = () => from.socket.send(next());
    to.socket.removeAllListeners('message');
    to.socket.on('message', (data: Buffer) => {
      // Ignore frames that are too short for a delivery. A delivery ends with its id, a quote and two brackets, so the id can be read
      // without parsing the frame.
      if (data.length < ct.length) return;
      count++;
      saved.push(data.toString('latin1', data.lastIndexOf(':"') + 2, data.length - 3));
      send();
    });
    timers.push(
      setInterval(() => {
        to.send({ action: 'Heartbeat', data: { client_timestamp: 0, saved } });
        saved = [];
      }, TEST_CLIENT_DELIVERY_CONFIRMATION_INTERVAL_MS),
    );
    lines.push({
      fill() {
        for (let n = 0; n < WEBSOCKET_FRAMES_IN_FLIGHT_PER_TEST_CLIENT; n++) send();
      },
    });
  }
  end = () => {
    for (const timer of timers) clearInterval(timer);
    for (const client of clients) client.socket.terminate();
  };
  return SIMULATED_SENDER_AND_RECEIVER_PAIRS;
}

async function echo(origin: string) {
  const sockets: WebSocket[] = [];
  const { did } = createTestIdentity();
  const next = framesBetween(did, did);
  for (let i = 0; i < SIMULATED_SENDER_AND_RECEIVER_PAIRS; i++) {
    const socket = new WebSocket(origin.replace('http', 'ws'));
    await new Promise((resolve) => socket.on('open', resolve));
    socket.on('message', () => {
      count++;
      socket.send(next());
    });
    sockets.push(socket);
  }
  lines = sockets.map((socket) => ({
    fill() {
      for (let n = 0; n < WEBSOCKET_FRAMES_IN_FLIGHT_PER_TEST_CLIENT; n++) socket.send(next());
    },
  }));
  end = () => {
    for (const socket of sockets) socket.terminate();
  };
  return SIMULATED_SENDER_AND_RECEIVER_PAIRS;
}

async function store(origin: string, count: number) {
  const senders = await Promise.all(Array.from({ length: 20 }, () => connectTestClient(origin)));
  const away = Array.from({ length: 500 }, createTestIdentity);
  const frames = Array.from({ length: count }, (_, i) => framesBetween(senders[i % 20]!.did, away[i % 500]!.did)());
  const startedAt = performance.now();
  frames.forEach((frame, i) => void senders[i % 20]!.socket.send(frame));
  await Promise.all(senders.map((sender) => sender.receipt()));
  return (count * 1_000) / (performance.now() - startedAt);
}

async function logIn(origin: string, count: number) {
  for (let i = 0; i < count; i += 50)
    await Promise.all(Array.from({ length: Math.min(50, count - i) }, () => connectTestClient(origin)));
  return count;
}

function serveEcho() {
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1', perMessageDeflate: false });
  server.on('connection', (socket) => {
    socket.on('message', (text) => socket.send(JSON.stringify(JSON.parse(text.toString()))));
  });
  return new Promise<number>((resolve) =>
    server.on('listening', () => resolve((server.address() as { port: number }).port)),
  );
}

const run: { [C in LoadCommand as C['do']]: (command: C) => Promise<number | number[]> } = {
  'serve echo': serveEcho,
  'log in': ({ origin, count }) => logIn(origin, count),
  relay: ({ origin }) => relay(origin),
  echo: ({ origin }) => echo(origin),
  flow: ({ seconds }) => flow(seconds),
  store: ({ origin, count }) => store(origin, count),
  gather: ({ origin, count }) => gather(origin, count),
  'live on': ({ perSecond, seconds }) => liveOn(perSecond, seconds),
  'list online': ({ count }) => listOnline(count),
  'move in': ({ origin, count, others }) => moveIn(origin, count, others),
  watch: ({ seconds, who }) => watchResidents(seconds, who),
};

process.on('message', (command: LoadCommand) => {
  run[command.do](command as never).then(
    (answer) => process.send?.(answer),
    (error) => {
      console.error(error);
      process.exit(1);
    },
  );
});
process.on('disconnect', () => process.exit());
