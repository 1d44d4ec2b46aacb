/** A connection to the gateway that the test can cut, delay or silence, like that of a train in a tunnel. */
import { once } from 'node:events';
import { createServer, type IncomingMessage, request, type ServerResponse } from 'node:http';
import { type AddressInfo, connect, type Socket } from 'node:net';
import type { Duplex } from 'node:stream';

/**
 * "cut": all connections end, and new ones are refused. "slow" and "dead": connections seem to work, but nothing arrives. After "slow",
 * everything arrives as soon as the connection is good again; after "dead", it is lost.
 */
export type LineState = 'good' | 'cut' | 'slow' | 'dead';
type Pair = readonly [client: Duplex, gateway: Socket];
export type Line = Awaited<ReturnType<typeof openLine>>;

const GATEWAY_HOST = '::1';
const TEST_PROXY_RETRIES_APP_FILE_REQUEST_AFTER_MS = 100;

export async function openLine(gatewayPort: () => number) {
  const connections = new Set<Pair>();
  const dead = new Set<Pair>();
  /** Functions that continue the app's delayed requests and connections when the simulated network works again. */
  let waiting: (() => void)[] = [];
  let state: LineState = 'good';

  function whenGood(socket: Duplex, go: () => void) {
    if (state === 'good') go();
    else if (state === 'cut') socket.destroy();
    else waiting.push(() => socket.destroyed || go());
  }

  /** The page's own files always load, because this test is only about messages. */
  const isFile = ({ headers }: IncomingMessage) => headers['sec-fetch-dest'] !== 'empty';

  function pass(asked: IncomingMessage, answer: ServerResponse) {
    const { method, url: path, headers } = asked;
    const passed = request({ host: GATEWAY_HOST, port: gatewayPort(), method, path, headers }, (given) => {
      answer.writeHead(given.statusCode ?? 502, given.headers);
      given.pipe(answer);
    });
    passed.on('error', () => {
      if (!answer.headersSent && isFile(asked))
        setTimeout(() => pass(asked, answer), TEST_PROXY_RETRIES_APP_FILE_REQUEST_AFTER_MS);
      else answer.destroy();
    });
    asked.pipe(passed);
  }

  const server = createServer((asked, answer) => {
    if (isFile(asked)) pass(asked, answer);
    else whenGood(asked.socket, () => pass(asked, answer));
  });
  server.on('upgrade', (asked: IncomingMessage, client: Duplex, head: Buffer) => {
    client.on('error', () => client.destroy());
    whenGood(client, () => {
      const gateway = connect(gatewayPort(), GATEWAY_HOST);
      const pair: Pair = [client, gateway];
      connections.add(pair);
      const end = () => {
        // On a dead connection, neither side notices that the other one has closed it.
        if (dead.has(pair)) return;
        connections.delete(pair);
        for (const side of pair) side.destroy();
      };
      for (const side of pair) side.on('error', end).on('close', end);
      const headers = asked.rawHeaders.flatMap((name, i, all) => (i % 2 ? [] : `${name}: ${all[i + 1]}`));
      gateway.write(`GET ${asked.url} HTTP/1.1\r\n${headers.join('\r\n')}\r\n\r\n`);
      gateway.write(head);
      client.pipe(gateway).pipe(client);
    });
  });
  server.listen(0, GATEWAY_HOST);
  await once(server, 'listening');

  return {
    origin: `http://[${GATEWAY_HOST}]:${(server.address() as AddressInfo).port}`,

    set(next: LineState) {
      state = next;
      for (const pair of [...connections]) {
        const [client, gateway] = pair;
        for (const side of pair) side.unpipe();
        if (next === 'good') client.pipe(gateway).pipe(client);
        if (next === 'cut') client.destroy();
        if (next !== 'dead') continue;
        connections.delete(pair);
        dead.add(pair);
      }
      if (next !== 'good' && next !== 'cut') return;
      const held = waiting;
      waiting = [];
      for (const go of held) go();
    },

    close() {
      this.set('cut');
      for (const pair of dead) for (const side of pair) side.destroy();
      server.close();
      server.closeAllConnections();
    },
  };
}
