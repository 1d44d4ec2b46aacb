/** Requests and answers: a table of routes, bodies within limits, the same headers for everybody. */
import { createReadStream } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { type Fields, parseFields } from '../src/foundation/readers';
import type { Did } from '../src/foundation/records';

export type Ask = {
  /** What stands in the place of "*" in the route's path. */
  name: string;
  query: URLSearchParams;
  /** The JSON body; empty for a GET. */
  body: Fields;
  /** Whom the bearer token proves. */
  bearer: Did | undefined;
  address: string;
  request: IncomingMessage;
};
export type Answer = {
  status?: number;
  headers?: Record<string, string>;
  /** Sent as JSON, unless there is a body or a file. */
  json?: unknown;
  body?: string | Buffer;
  file?: { path: string; size: number };
};
export type Route = {
  method: 'GET' | 'POST';
  path: string;
  /** The largest JSON body; "stream" leaves reading it to the route. */
  takes?: number | 'stream';
  answer(ask: Ask): Answer | Promise<Answer>;
};

export const refuse = (status: number, error: string): Answer => ({ status, json: { error } });

type Outcome<T, Why> = { ok: true; value: T } | { ok: false; why: Why };
const noBody = { ok: true, value: {} } as const;

const USUAL_BODY_BYTES = 64 * 1024;
/** Answers that one address has asked for and not taken yet. Files and the page are not copied into memory for each. */
const MOST_UNSENT = 64 * 1024 * 1024;
const openToAll = {
  'Access-Control-Allow-Origin': '*',
  'Access-Control-Allow-Methods': 'GET, POST, HEAD, OPTIONS',
  'Access-Control-Allow-Headers': 'Content-Type, Authorization, X-Quor-Did, Accept',
  'Access-Control-Max-Age': '86400',
};

/** Pieces of a body. Stopping early leaves the connection open, so that the refusal still arrives. */
export const bodyOf = (request: IncomingMessage): AsyncIterable<Buffer> => request.iterator({ destroyOnReturn: false });

async function readJson(request: IncomingMessage, most: number): Promise<Outcome<Ask['body'], Answer>> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of bodyOf(request)) {
    size += chunk.length;
    if (size > most) return { ok: false, why: refuse(413, 'too large') };
    chunks.push(chunk);
  }
  const value = parseFields(Buffer.concat(chunks).toString());
  return value ? { ok: true, value } : { ok: false, why: refuse(400, 'expected a JSON object') };
}

type Deps = {
  routes: Route[];
  /** For paths without a route. */
  otherwise(request: IncomingMessage, path: string): Promise<Answer | undefined>;
  bearerOf(header: string | undefined): Did | undefined;
  addressOf(request: IncomingMessage): string;
  report(event: string, error: unknown): void;
};

export function createHttp({ routes, otherwise, bearerOf, addressOf, report }: Deps) {
  const unsent = new Map<string, number>();
  const table = new Map(routes.map((route) => [`${route.method} ${route.path}`, route]));

  async function answerTo(request: IncomingMessage): Promise<Answer | undefined> {
    if (request.method === 'OPTIONS') return { status: 204 };
    const [pathname = '/', query] = (request.url ?? '/').split('?', 2);
    const method = request.method === 'HEAD' ? 'GET' : request.method;
    const slash = pathname.lastIndexOf('/') + 1;
    const route = table.get(`${method} ${pathname}`) ?? table.get(`${method} ${pathname.slice(0, slash)}*`);
    if (!route) return method === 'GET' ? otherwise(request, decodeURIComponent(pathname)) : refuse(404, 'not found');
    const reads = route.method === 'POST' && route.takes !== 'stream';
    const body = reads ? await readJson(request, (route.takes as number) ?? USUAL_BODY_BYTES) : noBody;
    if (!body.ok) return body.why;
    return route.answer({
      name: decodeURIComponent(pathname.slice(slash)),
      query: new URLSearchParams(query),
      body: body.value,
      bearer: bearerOf(request.headers.authorization),
      address: addressOf(request),
      request,
    });
  }

  /** Whether an answer of this length may wait for this address. */
  function hold(address: string, length: number, response: ServerResponse): boolean {
    const waiting = unsent.get(address) ?? 0;
    if (waiting + length > MOST_UNSENT) return false;
    unsent.set(address, waiting + length);
    response.on('close', () => {
      const rest = (unsent.get(address) ?? 0) - length;
      if (rest > 0) unsent.set(address, rest);
      else unsent.delete(address);
    });
    return true;
  }

  async function send(request: IncomingMessage, response: ServerResponse, answer: Answer) {
    const { status = 200, json, file } = answer;
    const body = answer.body ?? (file || json === undefined ? undefined : JSON.stringify(json));
    const length = file?.size ?? (body === undefined ? 0 : Buffer.byteLength(body));
    if (response.destroyed) return;
    if (typeof body === 'string' && !hold(addressOf(request), length, response)) return void response.destroy();
    response.writeHead(status, {
      ...openToAll,
      ...(json === undefined ? {} : { 'Content-Type': 'application/json; charset=utf-8', 'Cache-Control': 'no-store' }),
      ...(status === 204 || status === 304 ? {} : { 'Content-Length': length }),
      ...answer.headers,
    });
    if (file && request.method !== 'HEAD') await pipeline(createReadStream(file.path), response);
    else response.end(request.method === 'HEAD' ? undefined : body);
  }

  /** False when nothing here answers this path; the response is then untouched. */
  return async function handle(request: IncomingMessage, response: ServerResponse): Promise<boolean> {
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
    return true;
  };
}
