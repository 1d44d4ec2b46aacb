/** Answers http requests by a table of routes. Also limits the size of requests, and adds the same headers to every answer. */
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { Socket } from 'node:net';
import { pipeline } from 'node:stream/promises';
import { MAX_BACKUP_BYTES_HEADER } from '../src/foundation/gatewayRequests';
import { type Fields, parseFields } from '../src/foundation/readers';
import type { Did } from '../src/foundation/records';
import { createAddressReader, type Network, plainAddress, surroundingsOf } from './addresses';
import { isSlowToParse } from './frames';
import type { Intake } from './intake';
import { memoryLimits } from './memoryLimits';
import { createQuota, createTally } from './rates';
import { createRounds, type Rounds } from './rounds';
import type { Settings } from './settings';
import type { Sources } from './sources';
import type { StoredFile } from './store/files';

export type Ask<Body = Fields> = {
  /** For a route that ends with "*": the rest of the path, such as the name of a file. */
  name: string;
  query: URLSearchParams;
  /** The parsed JSON body of the request. Empty for a GET request, and if the route reads the body itself. */
  body: Body;
  /** The account to which the access token of the request belongs. Undefined if there is no valid token. */
  bearer: Did | undefined;
  address: string;
  request: IncomingMessage;
};
export type Answer<Said = unknown> = {
  status?: number;
  headers?: Record<string, string>;
  /** An object that is sent as JSON. Not set if the answer has a `body` or a `file`. */
  json?: Said;
  body?: string | Buffer;
  file?: StoredFile;
};
export type Route = {
  method: 'GET' | 'POST';
  path: string;
  /** How many bytes the JSON body of a request may have. With "stream", the route reads the body itself. */
  takes?: number | 'stream';
  /**
   * True if the route answers with a file. Then a client with too many unfinished downloads is refused before the gateway looks for the
   * file.
   */
  isFile?: true;
  /** Limits how often one address can request this route. It is checked before the body of the request is read. */
  quota?: { take(address: string): boolean };
  answer(ask: Ask): Answer | Promise<Answer>;
};

export const refuse = (status: number, error: string): Answer<{ error: string }> => ({ status, json: { error } });

type Outcome<T, Why> = { ok: true; value: T } | { ok: false; why: Why };
const noBody = { ok: true, value: {} } as const;

const DEFAULT_MAX_REQUEST_BODY_BYTES = 64 * 1024;
/**
 * How many files can be downloaded to one address at the same time: the first number, or the second one for each person there, whichever is
 * higher. The number is limited, because each download uses memory, even if the client reads nothing.
 */
const MAX_PARALLEL_DOWNLOADS_PER_IP_ADDRESS_WITH_FEW_PEOPLE = 200;
const IP_ADDRESS_DOWNLOAD_LIMIT_PER_PERSON_THERE = 20;
/** After each piece of a file, the gateway pauses, so that other work gets up to ten times as much time as sending the piece took. */
const MAX_PAUSE_AFTER_FILE_PIECE_RELATIVE_TO_SENDING_TIME = 10;
/** How much memory is counted for an upload that is written to the disk while it arrives. */
const ESTIMATED_MEMORY_PER_UPLOAD_BYTES = 1024 * 1024;
/**
 * How many connections one address may have, apart from WebSockets. Each round of the event loop accepts only one new connection, so
 * refusing the connections of a flood has to take next to no time.
 */
const MAX_HTTP_CONNECTIONS_PER_IP_ADDRESS = 1_000;
/** How many requests of one kind are handled at the same time for one address, or for the network around it. */
const PARALLEL_REQUESTS_PER_ADDRESS_AND_KIND_BEFORE_QUEUEING = 20;
/** How many requests a client may send on one connection before it gets an answer. If it sends more, its address is blocked for a while. */
const BLOCK_IP_ADDRESS_ABOVE_UNANSWERED_REQUESTS_ON_ONE_CONNECTION = 10;
const FLOODING_IP_ADDRESS_BLOCKED_FOR_MS = 10_000;
/** Finds the address at the other end of the connection. This may be a proxy and not the client. */
const readAddress = createAddressReader([]);
const remoteAddressOf = ({ remoteAddress }: Socket) => readAddress(remoteAddress, undefined);

const openToAll = {
  'Access-Control-Allow-Origin': '*',
  'Access-Control-Allow-Methods': 'GET, POST, HEAD, OPTIONS',
  'Access-Control-Allow-Headers': 'Content-Type, Authorization, X-Quor-Did, Accept',
  'Access-Control-Expose-Headers': `ETag, ${MAX_BACKUP_BYTES_HEADER}`,
  'Access-Control-Max-Age': '86400',
};

/**
 * Reads the body of a request in chunks. If the caller stops reading early, the connection stays open, so that the client still gets the
 * answer.
 */
export const bodyOf = (request: IncomingMessage): AsyncIterable<Buffer> => request.iterator({ destroyOnReturn: false });

async function readJson(
  request: IncomingMessage,
  { takes = DEFAULT_MAX_REQUEST_BODY_BYTES }: Route,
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
    const value = isSlowToParse(text) ? null : parseFields(text);
    return value ? { ok: true, value } : { ok: false, why: refuse(400, 'expected a JSON object') };
  } finally {
    unfinished.end();
  }
}

type Deps = {
  settings: Pick<Settings, 'publicOrigin'>;
  routes: Route[];
  /** Answers requests for paths that are not in the table of routes. */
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
    // Tells browsers to use only https, so that no attacker in between can lead them back to plain http.
    ...(settings.publicOrigin?.startsWith('https:') ? { 'Strict-Transport-Security': 'max-age=31536000' } : {}),
  };
  const unsent = { sums: createTally(), mostOf: ({ times }: Network) => memoryLimits.unsentAnswers.bytes * times };
  const downloads = {
    sums: createTally(),
    mostOf: (network: Network) =>
      Math.max(
        MAX_PARALLEL_DOWNLOADS_PER_IP_ADDRESS_WITH_FEW_PEOPLE * network.times,
        IP_ADDRESS_DOWNLOAD_LIMIT_PER_PERSON_THERE * sources.breadthOf(network),
      ),
  };
  /**
   * Waits between two pieces of a file that the gateway sends. These pauses are longer than those between requests, so they leave more time
   * to other clients.
   */
  const nextPiece = createRounds(MAX_PAUSE_AFTER_FILE_PIECE_RELATIVE_TO_SENDING_TIME);
  /** For each connection, how many of its requests have no answer yet. */
  const unanswered = new WeakMap<Socket, number>();
  /** The connections of each address. `unused` has those without a request, beginning with the one that has been unused for longest. */
  const connections = new Map<string, { used: Set<Socket>; unused: Set<Socket> }>();
  /** How many connections each address has, and each of the networks around it. */
  const connected = createTally();
  const mostConnected = ({ times }: Network) => MAX_HTTP_CONNECTIONS_PER_IP_ADDRESS * times;
  const floods = createQuota(1, FLOODING_IP_ADDRESS_BLOCKED_FOR_MS, now);
  const table = new Map(routes.map((route) => [`${route.method} ${route.path}`, route]));

  const lines = new Map<string, { taken: number; waiting: (() => void)[] }>();
  /**
   * Limits how many requests of one kind are handled for one address at the same time. When a request is finished, the next one begins only
   * in the next round of the event loop, so that work for other clients comes in between.
   */
  async function whenPlaceIsFree<T>(address: string, kind: string, work: () => T | Promise<T>): Promise<T> {
    const name = `${surroundingsOf(address)} ${kind}`;
    const line = lines.get(name) ?? { taken: 0, waiting: [] };
    lines.set(name, line);
    if (line.taken < PARALLEL_REQUESTS_PER_ADDRESS_AND_KIND_BEFORE_QUEUEING) line.taken++;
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
    // From now on, what this person stores counts for the limits of the address from which the request came.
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
    // An upload may take up to 45 minutes, so the limit for requests that are handled at the same time does not hold for it.
    const unfinished = intake.open(address, () => request.destroy());
    unfinished.add(ESTIMATED_MEMORY_PER_UPLOAD_BYTES);
    try {
      return await route.answer(ask);
    } finally {
      unfinished.end();
    }
  }

  /**
   * Counts a download or the bytes of an answer for the client's address until the answer has been sent. Returns false if the address has
   * reached its limit.
   */
  function countUntilSent(
    { sums, mostOf }: typeof unsent,
    amount: number,
    request: IncomingMessage,
    response: ServerResponse,
  ) {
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
    if (typeof body === 'string' && !countUntilSent(unsent, length, request, response)) return void response.destroy();
    if (file && !countUntilSent(downloads, 1, request, response)) return void response.destroy();
    response.writeHead(status, {
      ...forEverybody,
      ...(json === undefined ? {} : { 'Content-Type': 'application/json; charset=utf-8', 'Cache-Control': 'no-store' }),
      ...(status === 204 || status === 304 ? {} : { 'Content-Length': length }),
      ...answer.headers,
    });
    if (file && request.method !== 'HEAD') await pipeline(file.read(reader), inPieces(reader), response);
    else response.end(request.method === 'HEAD' ? undefined : body);
  }

  /**
   * Sends a file in pieces, with a pause after each. During hundreds of parallel downloads, new clients would otherwise have to wait until
   * a piece of every file was sent.
   */
  const inPieces = (reader: string) =>
    async function* (pieces: AsyncIterable<Uint8Array>) {
      for await (const piece of pieces) {
        yield piece;
        await nextPiece(reader);
      }
    };

  /**
   * Disconnects clients that send many requests without waiting for answers. No browser or proxy does so, and thousands of unanswered
   * requests would delay all other clients.
   */
  function asksTooMuch({ socket }: IncomingMessage, response: ServerResponse): boolean {
    if (socket.destroyed) return true;
    const address = remoteAddressOf(socket);
    const theirs = connections.get(address);
    const count = (unanswered.get(socket) ?? 0) + 1;
    unanswered.set(socket, count);
    if (theirs?.unused.delete(socket)) theirs.used.add(socket);
    response.on('close', () => {
      const rest = unanswered.get(socket)! - 1;
      unanswered.set(socket, rest);
      if (!rest && theirs?.used.delete(socket)) theirs.unused.add(socket);
    });
    if (count <= BLOCK_IP_ADDRESS_ABOVE_UNANSWERED_REQUESTS_ON_ONE_CONNECTION) return false;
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

  /** Answers a request. Returns false if the gateway has no answer for this path, and has sent nothing. Then the caller can answer. */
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
    // If sending the answer fails, the client has disconnected.
    await send(request, response, answer).catch(() => response.destroy());
    // Reads the rest of the request's body, even if the request was refused, because browsers see the answer only after they have sent
    // everything.
    if (!request.readableEnded) request.resume();
    return true;
  }

  return {
    handle,
    /**
     * Call this for each new connection, before anything is read from it. If its address has too many connections, this closes one of them.
     */
    greet(socket: Socket) {
      const address = remoteAddressOf(socket);
      if (floods.isSpent(address)) return void socket.destroy();
      const theirs = connections.get(address) ?? { used: new Set(), unused: new Set() };
      if (connected.over(address, 1, mostConnected) && !isProxy(plainAddress(socket.remoteAddress))) {
        // Makes place for the new connection by closing the one that has been unused for longest. Browsers keep unused connections open for
        // minutes, and a whole school may share one address.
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
    /** Call this when a connection has become a WebSocket. It no longer counts here, because WebSockets have other limits. */
    letGo: (socket: Socket) => forget(remoteAddressOf(socket), socket),
  };
}
