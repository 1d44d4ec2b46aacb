/** A proxy between an app and its gateway, which can replace everything that the gateway says. */
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { WebSocket, WebSocketServer } from 'ws';

async function bodyOf(request: IncomingMessage): Promise<Buffer | undefined> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk as Buffer);
  return chunks.length ? Buffer.concat(chunks) : undefined;
}

/**
 * `speak` gets each answer of the gateway, and returns what the app gets instead. That can be several frames, but only one answer to a
 * request over https.
 */
export async function startLyingGateway(upstream: string, speak: (truth: string) => readonly string[]) {
  const server = createServer(async (request, response) => {
    const { host: _, connection, 'content-length': length, ...headers } = request.headers;
    const asked = { method: request.method, headers: headers as Record<string, string>, body: await bodyOf(request) };
    const answer = await fetch(upstream + request.url, asked as RequestInit).catch(() => null);
    const type = answer?.headers.get('content-type') ?? '';
    const bytes = Buffer.from((await answer?.arrayBuffer()) ?? new ArrayBuffer(0));
    response.writeHead(answer?.status ?? 502, { 'content-type': type });
    response.end(type.includes('json') ? speak(bytes.toString())[0] : bytes);
  });
  const sockets = new WebSocketServer({ server });
  sockets.on('connection', (socket, request) => {
    const real = new WebSocket(upstream.replace('http', 'ws') + request.url);
    const opened = new Promise((resolve) => real.on('open', resolve));
    socket.on('message', (data) => void opened.then(() => real.send(String(data))));
    real.on('message', (data) => {
      const text = String(data);
      // Even the lying gateway does not change the frames of the login, because an app that cannot log in gets no other frames.
      for (const said of text.includes('"AUTH_') ? [text] : speak(text)) socket.send(said);
    });
    for (const [one, other] of [
      [socket, real],
      [real, socket],
    ] as const)
      one.on('close', () => other.terminate()).on('error', () => other.terminate());
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    stop() {
      for (const socket of sockets.clients) socket.terminate();
      server.closeAllConnections();
      server.close();
    },
  };
}
