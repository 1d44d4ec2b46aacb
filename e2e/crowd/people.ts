/**
 * Simulates some of the people in a process of its own. Each uses the app's own gateway client, and sends a message again until the gateway
 * has accepted it. Commands arrive from the parent process.
 */
import { createHash } from 'node:crypto';
import type { WebSocket } from 'ws';
import { GatewayClient } from '../../src/gateway/GatewayClient';
import { toGatewayWsUrl } from '../../src/gateway/GatewayPool';
import { createPerson } from '../../src/gateway/testing/person';
import { nodePorts } from '../../src/gateway/testing/tabs';
import type { InboundDelivery } from '../../src/gateway/wire';

/** One person's messages to their partner or to their group, such as "12 pair": 12 is the index of the person who writes. */
export type Thread = `${number} ${'pair' | 'group'}`;
export type Plan = {
  seed: number;
  origins: string[];
  people: number;
  groupSize: number;
  /** This process simulates the person with the index `first`, and every `step`th person after that. */
  first: number;
  step: number;
  /** Average pause before a person writes again. */
  pauseMs: number;
};
export type Command =
  | { do: 'log in'; plan: Plan }
  | { do: 'write' }
  /** Waits until the gateway has accepted all messages. Returns how many were written, for each writer and conversation. */
  | { do: 'end' }
  /** Waits until all messages have arrived, or until none has come for 30 seconds. */
  | { do: 'read'; written: [Thread, number][] }
  /** Returns the times at which one message was written and accepted, and the gateway that accepted it. */
  | { do: 'explain'; thread: Thread; n: number };

/** Messages that one reader did not get, got twice, or got out of order. */
export type Trouble = { what: string; reader: number; thread: Thread; n: number; on: string; at: number };
export type Findings = {
  troubles: Trouble[];
  refusals: string[];
  /** Each time that a simulated person lost the connection, and for how long. */
  away: { ms: number; who: number; from: string; to: string; at: number }[];
  /** Milliseconds from writing a message until each reader had it. */
  took: number[];
  repeats: number;
};

const MAX_MESSAGES_SIMULATED_PERSON_SENDS_AT_ONCE = 5;
/** On average, a person writes to the group one time in 50, and otherwise sends up to five messages to their partner. */
const SIMULATED_PERSON_WRITES_TO_GROUP_EVERY_NTH_TIME = 50;
const MAX_MESSAGE_PROBLEMS_RECORDED_BY_TEST = 200;
const STOP_WAITING_IF_NO_MESSAGE_ARRIVES_FOR_MS = 30_000;
/** The content of each envelope, about as long as that of a short encrypted message. */
const ct = 'x'.repeat(800);

const found: Findings = { troubles: [], refusals: [], away: [], took: [], repeats: 0 };
let plan: Plan;
let everybody: ReturnType<typeof createPerson>[] = [];
let here: ReturnType<typeof live>[] = [];
let isWriting = false;
let lastArrival = Date.now();

const portOf = (url: string) => new URL(url).port;
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
const partnerOf = (i: number) => i ^ 1;
const groupOf = (i: number) => {
  const first = i - (i % plan.groupSize);
  return everybody.slice(first, first + plan.groupSize).flatMap((_, k) => (first + k === i ? [] : first + k));
};
const readersOf = (thread: Thread): number[] => {
  const i = Number.parseInt(thread, 10);
  return thread.endsWith('pair') ? [partnerOf(i)] : groupOf(i);
};

/** Records refusals by the gateway. They arrive inside a pong, or as frames of their own. */
function listen(socket: WebSocket, i: number, onHeard: () => void) {
  socket.on('message', (data: Buffer) => {
    onHeard();
    const start = data.subarray(0, 30).toString('latin1');
    const isRefusal =
      /AUTH_FAIL|MAILBOX_FULL|REJECTED|LIMITED/.test(start) ||
      (start.includes('PONG') && /"refused":\["/.test(data.toString('latin1')));
    if (isRefusal) found.refusals.push(`${i} on ${portOf(socket.url)}: ${data.toString().slice(0, 200)}`);
  });
}

function live(i: number) {
  const me = everybody[i]!;
  let lostAt: number | undefined;
  let isIn = false;
  /** When the gateway last sent something. It answers every heartbeat, so a long silence means that the connection is lost. */
  let heardAt = 0;
  let lastOn = '';
  const lose = () => {
    if (isIn) lostAt ??= heardAt;
    isIn = false;
  };
  const ports = nodePorts({
    // Simulate an app that has stored the addresses of all gateways before.
    loadSiblings: () => plan.origins,
  });
  const { openSocket } = ports;
  ports.openSocket = (url) => {
    // The client only opens a new connection after it has lost or given up the former one. So count the former one as lost.
    lose();
    const socket = openSocket(url) as unknown as WebSocket;
    socket.on('close', () => client.isReady() || lose());
    listen(socket, i, () => {
      heardAt = Date.now();
    });
    return socket as unknown as ReturnType<typeof openSocket>;
  };
  const client = new GatewayClient(toGatewayWsUrl(plan.origins[i % plan.origins.length]!), 'direct', ports);
  client.setAuthSigner(me.sign);

  const seen = new Set<string>();
  /** For each writer and conversation, the last message that has arrived, and the earlier ones that are missing. */
  const heard = new Map<Thread, { last: number; missing: Set<number> }>();
  function hear(thread: Thread, n: number, sentAt: number) {
    const trouble = (what: string) => {
      if (found.troubles.length < MAX_MESSAGE_PROBLEMS_RECORDED_BY_TEST)
        found.troubles.push({ what, reader: i, thread, n, on: portOf(client.url), at: Date.now() });
    };
    const known = heard.get(thread) ?? { last: 0, missing: new Set() };
    heard.set(thread, known);
    if (n > known.last) {
      for (let gone = known.last + 1; gone < n; gone++) known.missing.add(gone);
      known.last = n;
      found.took.push(Date.now() - sentAt);
    } else if (known.missing.delete(n)) trouble(`came after ${known.last}`);
    else trouble('came twice, under two names');
  }
  client.onIncomingMessage(({ envelope, delivery_id: id = '' }: InboundDelivery) => {
    lastArrival = Date.now();
    client.confirmSaved([id]);
    if (seen.has(id)) found.repeats++;
    else {
      seen.add(id);
      const { thread, n, at } = envelope as unknown as { thread: Thread; n: number; at: number };
      hear(thread, n, at);
    }
  });

  /** For each writer and conversation, when every message was written, and when and by which gateway it was accepted. */
  const written = new Map<Thread, { at: number; takenAt?: number; on?: string }[]>();
  async function deliver(thread: Thread, n: number): Promise<void> {
    const readers = readersOf(thread).map((reader) => everybody[reader]!.did);
    const record = { at: Date.now() } as { at: number; takenAt?: number; on?: string };
    written.get(thread)!.push(record);
    const envelope = { ...me.write(readers[0]!, ''), thread, n, at: record.at, ct };
    const send = () =>
      thread.endsWith('pair')
        ? client.sendEnvelopeAndWait(envelope)
        : client.sendFanoutAndWait(readers, { ...envelope, type: 'GROUP_FANOUT' });
    let taken = await send();
    while (!taken) {
      // All messages that are not sent yet wait for the same login, and are then sent in the order in which they were written.
      await loggedIn();
      taken = await send();
    }
    Object.assign(record, { takenAt: Date.now(), on: portOf(client.url) });
  }

  const waiting: (() => void)[] = [];
  const loggedIn = () => (client.isReady() ? pause(1_000) : new Promise<void>((resolve) => void waiting.push(resolve)));
  client.onAuthOk(() => {
    isIn = true;
    const [at, to] = [Date.now(), portOf(client.url)];
    if (lostAt) found.away.push({ ms: at - lostAt, who: i, from: lastOn, to, at });
    lostAt = undefined;
    lastOn = to;
    for (const tell of waiting.splice(0)) tell();
  });

  return {
    client,
    written,
    heard,
    async write() {
      while (isWriting) {
        const thread: Thread = `${i} ${Math.random() * SIMULATED_PERSON_WRITES_TO_GROUP_EVERY_NTH_TIME < 1 ? 'group' : 'pair'}`;
        if (!written.has(thread)) written.set(thread, []);
        const count = thread.endsWith('pair')
          ? 1 + Math.floor(Math.random() * MAX_MESSAGES_SIMULATED_PERSON_SENDS_AT_ONCE)
          : 1;
        const first = written.get(thread)!.length + 1;
        await Promise.all(Array.from({ length: count }, (_, k) => deliver(thread, first + k)));
        if (plan.pauseMs) await pause(Math.random() * 2 * plan.pauseMs);
      }
    },
  };
}

let writing: Promise<unknown> = Promise.resolve();

async function logIn(given: Plan) {
  plan = given;
  everybody = Array.from({ length: plan.people }, (_, i) =>
    createPerson(createHash('sha256').update(`${plan.seed} ${i}`).digest()),
  );
  here = everybody.flatMap((_, i) => (i % plan.step === plan.first ? [live(i)] : []));
  for (const { client } of here) client.connect();
  while (!here.every(({ client }) => client.isReady())) await pause(20);
  return here.length;
}

async function end(): Promise<[Thread, number][]> {
  isWriting = false;
  await writing;
  return here.flatMap(({ written }) =>
    [...written].map(([thread, texts]) => [thread, texts.length] as [Thread, number]),
  );
}

async function read(written: [Thread, number][]): Promise<Findings> {
  const missing = () =>
    here.flatMap(({ client, heard }, k) => {
      const i = plan.first + k * plan.step;
      return written
        .filter(([thread]) => readersOf(thread).includes(i))
        .flatMap(([thread, count]) => {
          const known = heard.get(thread) ?? { last: 0, missing: new Set<number>() };
          const rest = Array.from({ length: count - known.last }, (_, n) => known.last + n + 1);
          return [...known.missing, ...rest].map((n) => ({
            ...{ what: 'never came', reader: i, thread, n },
            ...{ on: portOf(client.url), at: Date.now() },
          }));
        });
    });
  const startedAt = Date.now();
  while (missing().length && Date.now() - Math.max(lastArrival, startedAt) < STOP_WAITING_IF_NO_MESSAGE_ARRIVES_FOR_MS)
    await pause(250);
  found.troubles.push(...missing().slice(0, MAX_MESSAGE_PROBLEMS_RECORDED_BY_TEST));
  for (const { client } of here) client.dispose();
  return found;
}

function explain(thread: Thread, n: number) {
  const i = Number.parseInt(thread, 10);
  return i % plan.step === plan.first ? here[(i - plan.first) / plan.step]!.written.get(thread)?.[n - 1] : undefined;
}

process.on('message', async (command: Command) => {
  if (command.do === 'log in') process.send!(await logIn(command.plan));
  if (command.do === 'write') {
    isWriting = true;
    writing = Promise.all(here.map((person) => person.write()));
    process.send!('writing');
  }
  if (command.do === 'end') process.send!(await end());
  if (command.do === 'read') process.send!(await read(command.written));
  if (command.do === 'explain') process.send!(explain(command.thread, command.n) ?? null);
});
process.on('disconnect', () => process.exit());
// Turn off the console, because the clients log every lost connection.
console.info = console.warn = () => {};
