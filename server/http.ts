/** Requests and answers: a table of routes, bodies within limits, the same headers for everybody. */
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Socket } from 'node:net';
import { pipeline } from 'node:stream/promises';
import { MOST_BACKUP_BYTES_HEADER } from '../src/foundation/gatewayRequests';
import { type Fields, parseFields } from '../src/foundation/readers';
import type { Did } from '../src/foundation/records';
import { createAddressReader, type Network, plainAddress, surroundingsOf } from './addresses';
import { isTangled } from './frames';
import type { Intake } from './intake';
import { memoryLimits } from './memoryLimits';
import { createQuota, createTally } from './rates';
import { createRounds, type Rounds } from './rounds';
import type { Settings } from './settings';
import type { Sources } from './sources';
import type { StoredFile } from './store/files';

export type Ask<Body = Fields> = {
  /** What stands in the place of "*" in the route's path. */
  name: string;
  query: URLSearchParams;
  /** The JSON body; empty for a GET. */
  body: Body;
  /** Whom the bearer token proves. */
  bearer: Did | undefined;
  address: string;
  request: IncomingMessage;
};
export type Answer<Said = unknown> = {
  status?: number;
  headers?: Record<string, string>;
  /** Sent as JSON, unless there is a body or a file. */
  json?: Said;
  body?: string | Buffer;
  file?: StoredFile;
};
export type Route = {
  method: 'GET' | 'POST';
  path: string;
  /** The largest JSON body; "stream" leaves reading it to the route. */
  takes?: number | 'stream';
  /** Nothing is looked up for whoever has too many of them open. */
  isFile?: true;
  /** Asked before anything of the body is read. */
  quota?: { take(address: string): boolean };
  answer(ask: Ask): Answer | Promise<Answer>;
};

export const refuse = (status: number, error: string): Answer<{ error: string }> => ({ status, json: { error } });

type Outcome<T, Why> = { ok: true; value: T } | { ok: false; why: Why };
const noBody = { ok: true, value: {} } as const;

const USUAL_BODY_BYTES = 64 * 1024;
/** Files on their way to one address, and to each person there: each takes some of the memory, also where nobody reads it. */
const MOST_DOWNLOADS = 200;
const MOST_DOWNLOADS_OF_ONE = 20;
/** Between two slices of time in which files are sent others may need so many. */
const MOST_FREE_OF_FILES = 10;
/** An upload without a limit may have so much in memory while it is written. */
const BYTES_OF_A_STREAM = 1024 * 1024;
/**
 * One address may have so many connections, apart from sockets. Only one is accepted in each round of the event loop,
 * so a flood of them must cost next to nothing.
 */
const MOST_CONNECTIONS = 1_000;
/** Requests of one address, or of the network around it, that are worked on at once. */
const MOST_AT_WORK = 20;
/** Requests of one connection. Whoever sends more is not listened to for a while. */
const MOST_AT_ONCE = 10;
const FLOOD_MS = 10_000;
/** Whoever is at the other end, be it a person or a proxy. */
const readAddress = createAddressReader([]);
const endOf = ({ remoteAddress }: Socket) => readAddress(remoteAddress, undefined);

const openToAll = {
  'Access-Control-Allow-Origin': '*',
  'Access-Control-Allow-Methods': 'GET, POST, HEAD, OPTIONS',
  'Access-Control-Allow-Headers': 'Content-Type, Authorization, X-Quor-Did, Accept',
  'Access-Control-Expose-Headers': `ETag, ${MOST_BACKUP_BYTES_HEADER}`,
  'Access-Control-Max-Age': '86400',
};

/** Pieces of a body. Stopping early leaves the connection open, so that the refusal still arrives. */
export const bodyOf = (request: IncomingMessage): AsyncIterable<Buffer> => request.iterator({ destroyOnReturn: false });

async function readJson(
  request: IncomingMessage,
  { takes = USUAL_BODY_BYTES }: Route,
  unfinished: ReturnType<Intake['open']>,
  turn: () => Promise<void>,
): Promise<Outcome<Ask['body'], Answer>> {
  const most = Number(takes);
  const tooLarge = { ok: false, why: refuse(413, 'too large') } as const;
  if (Number(request.headers['content-length']) > most) return tooLarge;
  const chunks: Buffer[] = [];
  let size = 0;
  try {
    for await (const chunk of bodyOf(request)) {
      size += chunk.length;
      unfinished.add(chunk.length);
      if (size > most) return tooLarge;
      chunks.push(chunk);
    }
    await turn();
    const text = Buffer.concat(chunks).toString();
    const value = isTangled(text) ? null : parseFields(text);
    return value ? { ok: true, value } : { ok: false, why: refuse(400, 'expected a JSON object') };
  } finally {
    unfinished.end();
  }
}

type Deps = {
  settings: Pick<Settings, 'publicOrigin'>;
  routes: Route[];
  /** Answers where a path has no route. */
  otherwise(request: IncomingMessage, path: string): Promise<Answer | undefined>;
  intake: Intake;
  nextRound: Rounds;
  sources: Pick<Sources, 'breadthOf' | 'met'>;
  bearerOf(header: string | undefined): Did | undefined;
  addressOf(request: IncomingMessage): string;
  isProxy(address: string): boolean;
  now(): number;
  report(event: string, error: unknown): void;
};

export function createHttp(deps: Deps) {
  const { settings, routes, otherwise, intake, nextRound, sources, bearerOf, addressOf, isProxy, now, report } = deps;
  const forEverybody = {
    ...openToAll,
    // Nobody in between can lead people back to plain http.
    ...(settings.publicOrigin?.startsWith('https:') ? { 'Strict-Transport-Security': 'max-age=31536000' } : {}),
  };
  const unsent = { sums: createTally(), mostOf: ({ times }: Network) => memoryLimits.unsentAnswers.bytes * times };
  const downloads = {
    sums: createTally(),
    mostOf: (network: Network) =>
      Math.max(MOST_DOWNLOADS * network.times, MOST_DOWNLOADS_OF_ONE * sources.breadthOf(network)),
  };
  /** Pieces of files, which leave others more time than requests do. */
  const nextPiece = createRounds(MOST_FREE_OF_FILES);
  /** Requests of one connection that are not answered yet. */
  const unanswered = new WeakMap<Socket, number>();
  /** The connections of each address. Those without a request are in the order in which they became so. */
  const connections = new Map<string, { used: Set<Socket>; unused: Set<Socket> }>();
  /** Those of the networks around each, too. */
  const connected = createTally();
  const mostConnected = ({ times }: Network) => MOST_CONNECTIONS * times;
  const floods = createQuota(1, FLOOD_MS, now);
  const table = new Map(routes.map((route) => [`${route.method} ${route.path}`, route]));

  const lines = new Map<string, { taken: number; waiting: (() => void)[] }>();
  /** What one address asks of one kind has so many places. Each is free again a round later, so that others come between. */
  async function whenPlaceIsFree<T>(address: string, kind: string, work: () => T | Promise<T>): Promise<T> {
    const name = `${surroundingsOf(address)} ${kind}`;
    const line = lines.get(name) ?? { taken: 0, waiting: [] };
    lines.set(name, line);
    if (line.taken < MOST_AT_WORK) line.taken++;
    else await new Promise<void>((resolve) => line.waiting.push(resolve));
    try {
      return await work();
    } finally {
      setImmediate(() => {
        const next = line.waiting.shift();
        if (next) next();
        else if (!--line.taken) lines.delete(name);
      });
    }
  }

  async function answerTo(request: IncomingMessage): Promise<Answer | undefined> {
    const address = addressOf(request);
    await whenPlaceIsFree(address, '', () => {});
    if (request.method === 'OPTIONS') return { status: 204 };
    const [pathname = '/', query] = (request.url ?? '/').split('?', 2);
    const method = request.method === 'HEAD' ? 'GET' : request.method;
    const slash = pathname.lastIndexOf('/') + 1;
    const route = table.get(`${method} ${pathname}`) ?? table.get(`${method} ${pathname.slice(0, slash)}*`);
    const turn = () => nextRound(surroundingsOf(address));
    if (!route) {
      if (method !== 'GET') return refuse(404, 'not found');
      await turn();
      return otherwise(request, decodeURIComponent(pathname));
    }
    if (route.quota && !route.quota.take(address)) return refuse(429, 'too many requests');
    if (route.isFile && downloads.sums.over(address, 1, downloads.mostOf)) {
      request.destroy();
      return refuse(429, 'too many downloads');
    }
    const reads = route.method === 'POST' && route.takes !== 'stream';
    const body = reads
      ? await readJson(
          request,
          route,
          intake.open(address, () => request.destroy()),
          turn,
        )
      : noBody;
    if (!body.ok) return body.why;
    if (!reads) await turn();
    const bearer = bearerOf(request.headers.authorization);
    // What it leaves here counts for the address from which it comes.
    if (bearer) sources.met(bearer, address);
    const ask: Ask = {
      name: decodeURIComponent(pathname.slice(slash)),
      query: new URLSearchParams(query),
      body: body.value,
      bearer,
      address,
      request,
    };
    if (route.takes !== 'stream') return whenPlaceIsFree(address, route.path, () => route.answer(ask));
    // An upload may take an hour.
    const unfinished = intake.open(address, () => request.destroy());
    unfinished.add(BYTES_OF_A_STREAM);
    try {
      return await route.answer(ask);
    } finally {
      unfinished.end();
    }
  }

  /** Counts for whoever asked until the answer has gone. False when they have as much as they may. */
  function hold({ sums, mostOf }: typeof unsent, amount: number, request: IncomingMessage, response: ServerResponse) {
    const address = addressOf(request);
    if (sums.over(address, amount, mostOf)) return false;
    sums.add(address, amount);
    response.on('close', () => sums.add(address, -amount));
    return true;
  }

  async function send(request: IncomingMessage, response: ServerResponse, answer: Answer) {
    const { status = 200, json, file } = answer;
    const body = answer.body ?? (file || json === undefined ? undefined : JSON.stringify(json));
    const length = file?.size ?? (body === undefined ? 0 : Buffer.byteLength(body));
    const reader = surroundingsOf(addressOf(request));
    if (file) await nextPiece(reader);
    if (response.destroyed) return;
    if (typeof body === 'string' && !hold(unsent, length, request, response)) return void response.destroy();
    if (file && !hold(downloads, 1, request, response)) return void response.destroy();
    response.writeHead(status, {
      ...forEverybody,
      ...(json === undefined ? {} : { 'Content-Type': 'application/json; charset=utf-8', 'Cache-Control': 'no-store' }),
      ...(status === 204 || status === 304 ? {} : { 'Content-Length': length }),
      ...answer.headers,
    });
    if (file && request.method !== 'HEAD') await pipeline(file.read(reader), inPieces(reader), response);
    else response.end(request.method === 'HEAD' ? undefined : body);
  }

  /** Hundreds may be on their way at once: if all that is ready of them left in one round, newcomers would wait. */
  const inPieces = (reader: string) =>
    async function* (pieces: AsyncIterable<Uint8Array>) {
      for await (const piece of pieces) {
        yield piece;
        await nextPiece(reader);
      }
    };

  /** Browsers and proxies wait for an answer before they ask again. Thousands of questions at once would hold up everybody. */
  function asksTooMuch({ socket }: IncomingMessage, response: ServerResponse): boolean {
    if (socket.destroyed) return true;
    const address = endOf(socket);
    const theirs = connections.get(address);
    const count = (unanswered.get(socket) ?? 0) + 1;
    unanswered.set(socket, count);
    if (theirs?.unused.delete(socket)) theirs.used.add(socket);
    response.on('close', () => {
      const rest = unanswered.get(socket)! - 1;
      unanswered.set(socket, rest);
      if (!rest && theirs?.used.delete(socket)) theirs.unused.add(socket);
    });
    if (count <= MOST_AT_ONCE) return false;
    floods.add(address);
    socket.destroy();
    for (const other of theirs ? [...theirs.used, ...theirs.unused] : []) other.destroy();
    return true;
  }

  function forget(address: string, socket: Socket) {
    const rest = connections.get(address);
    if (rest?.used.delete(socket) || rest?.unused.delete(socket)) connected.add(address, -1);
    if (!rest?.used.size && !rest?.unused.size) connections.delete(address);
  }

  /** False when nothing here answers this path; the response is then untouched. */
  async function handle(request: IncomingMessage, response: ServerResponse): Promise<boolean> {
    if (asksTooMuch(request, response)) return true;
    let answer: Answer | undefined;
    try {
      answer = await answerTo(request);
    } catch (error) {
      const isBadPath = error instanceof URIError;
      const hungUp = (error as { code?: string }).code === 'ECONNRESET';
      if (!isBadPath && !hungUp) report('request failed', error);
      answer = isBadPath ? refuse(400, 'malformed path') : refuse(500, 'failed');
    }
    if (!answer) return false;
    // An error while sending means that the other side went away.
    await send(request, response, answer).catch(() => response.destroy());
    // Browsers hear of a refusal once all is sent.
    if (!request.readableEnded) request.resume();
    return true;
  }

  return {
    handle,
    /** A new connection, before anything is read from it. */
    greet(socket: Socket) {
      const address = endOf(socket);
      if (floods.isSpent(address)) return void socket.destroy();
      const theirs = connections.get(address) ?? { used: new Set(), unused: new Set() };
      if (connected.over(address, 1, mostConnected) && !isProxy(plainAddress(socket.remoteAddress))) {
        // Each browser keeps some for minutes, and a school has one address.
        const [oldest] = theirs.unused;
        if (!oldest) return void socket.destroy();
        forget(address, oldest);
        oldest.destroy();
      }
      theirs.unused.add(socket);
      connected.add(address, 1);
      connections.set(address, theirs);
      socket.once('close', () => forget(address, socket));
    },
    /** It has become a WebSocket. */
    letGo: (socket: Socket) => forget(endOf(socket), socket),
  };
}
