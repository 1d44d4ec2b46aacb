/** A load balancer for tests: each request goes to the next gateway that answers. */
import { once } from 'node:events';
import { createServer, type IncomingMessage, request } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import type { Duplex } from 'node:stream';

export async function startBalancer(ports: readonly number[]) {
  let turns = 0;
  const sockets = new Set<Duplex>();
  const order = () => {
    const first = turns++ % ports.length;
    return [...ports.slice(first), ...ports.slice(0, first)];
  };
  const keep = (socket: Duplex) => {
    sockets.add(socket);
    socket.on('error', () => socket.destroy()).on('close', () => sockets.delete(socket));
  };

  const server = createServer(async (ask, answer) => {
    const body = Buffer.concat(await ask.toArray().catch(() => []));
    for (const port of order()) {
      const { method, url: path, headers } = ask;
      const sent = request({ host: '::1', port, method, path, headers, agent: false }).end(body);
      const [from] = (await once(sent, 'response').catch(() => [])) as [IncomingMessage?];
      if (!from) continue;
      answer.writeHead(from.statusCode!, from.headers);
      from.on('error', () => answer.destroy()).pipe(answer);
      return;
    }
    answer.writeHead(502).end();
  });
  server.on('connection', keep);
  server.on('upgrade', async (ask: IncomingMessage, socket: Duplex, head: Buffer) => {
    for (const port of order()) {
      const gateway = connect(port, '::1');
      if (!(await once(gateway, 'connect').catch(() => undefined))) continue;
      keep(gateway);
      const headers = Object.entries(ask.headers).map(([name, value]) => `${name}: ${value}\r\n`);
      gateway.write(`GET ${ask.url} HTTP/1.1\r\n${headers.join('')}\r\n`);
      gateway.write(head);
      gateway.pipe(socket).pipe(gateway);
      gateway.on('close', () => socket.destroy());
      socket.on('close', () => gateway.destroy());
      return;
    }
    socket.destroy();
  });
  await once(server.listen(0, '::1'), 'listening');

  return {
    origin: `http://[::1]:${(server.address() as AddressInfo).port}`,
    async stop() {
      server.close();
      for (const socket of sockets) socket.destroy();
    },
  };
}
