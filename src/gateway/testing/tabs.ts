import { connect, createServer, type Socket } from 'node:net';
import { WebSocket } from 'ws';
import type { CipherEnvelope } from '../../foundation/records';
import { GatewayClient, type GatewayRole } from '../GatewayClient';
import type { GatewayPorts, TabChannel } from '../gatewayPorts';
import type { Person } from './person';

/**
 * Lets the gateway client run in Node, with real sockets, channels and timers. `die` stops everything at once, like a browser tab that is
 * killed.
 */
export function nodePorts(changes: Partial<GatewayPorts> = {}): GatewayPorts & { die(): void } {
  const sockets = new Set<WebSocket>();
  const channels = new Set<TabChannel>();
  let isDead = false;
  return {
    openSocket(url) {
      const socket = new WebSocket(url);
      // Closing a socket that is still connecting causes an error in Node, which would end the process if nobody handled it.
      socket.on('error', () => {});
      sockets.add(socket);
      return socket;
    },
    openChannel(name) {
      const channel = new BroadcastChannel(name);
      channels.add(channel);
      return channel;
    },
    now: () => Date.now(),
    askTime: () => () => {},
    setTimer(run, delayMs) {
      const timer = setTimeout(() => isDead || run(), delayMs).unref();
      return () => clearTimeout(timer);
    },
    randomBelow: (max) => Math.floor(Math.random() * max),
    isOnline: () => true,
    fetch: (url) => fetch(url),
    customOrigin: () => null,
    loadSiblings: () => [],
    saveSiblings() {},
    setCurrent() {},
    deviceId: () => undefined,
    saveToken() {},
    getToken: () => null,
    syncCredentials() {},
    ...changes,
    die() {
      isDead = true;
      for (const channel of channels) channel.close();
      for (const socket of sockets) socket.terminate();
    },
  };
}

/** Opens gateway clients for a test file. Call `closeAll` after each test. */
export function openTabs() {
  const clients: GatewayClient[] = [];
  return {
    open(person: Person, url: string, { role, ...changes }: Partial<GatewayPorts> & { role?: GatewayRole } = {}) {
      const ports = nodePorts(changes);
      const client = new GatewayClient(url, role, ports);
      client.setAuthSigner(person.sign);
      clients.push(client);
      return Object.assign(client, { die: ports.die });
    },
    closeAll() {
      for (const client of clients.splice(0)) client.dispose();
    },
  };
}

/** Keeps each message until the gateway has it. Refused messages are sent again after the next login. */
export function createOutbox(client: GatewayClient, onSent: (envelope: CipherEnvelope) => void = () => {}) {
  const refused = new Set<CipherEnvelope>();
  let count = 0;
  async function attempt(envelope: CipherEnvelope) {
    refused.delete(envelope);
    if (await client.sendEnvelopeAndWait(envelope)) {
      count--;
      onSent(envelope);
    } else refused.add(envelope);
  }
  client.onAuthOk(() => void [...refused].forEach(attempt));
  return {
    size: () => count,
    send(envelope: CipherEnvelope) {
      count++;
      void attempt(envelope);
    },
  };
}

/** A network connection to a local server. Tests can break it without either side noticing. */
export async function createBreakableConnection(port: number) {
  const ends = new Set<Socket>();
  let isCut = false;
  let bytesPerSecond = Infinity;
  /** Passes data on at the limited speed: one portion every tenth of a second. Reads no new data until all portions were sent. */
  async function pass(data: Buffer, from: Socket, to: Socket) {
    if (bytesPerSecond === Infinity) return void to.write(data);
    from.pause();
    const size = Math.ceil(bytesPerSecond / 10);
    for (let at = 0; at < data.length; at += size) {
      await new Promise((resolve) => setTimeout(resolve, 100));
      to.write(data.subarray(at, at + size));
    }
    from.resume();
  }
  const server = createServer((near) => {
    if (isCut) return void near.destroy();
    const far = connect(port, '127.0.0.1');
    for (const [from, to] of [
      [near, far],
      [far, near],
    ] as const) {
      ends.add(from);
      from.on('error', () => {});
      from.on('data', (data: Buffer) => void pass(data, from, to));
      from.on('close', () => to.destroy());
    }
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return {
    port: (server.address() as { port: number }).port,
    /** Breaks the network: all data that is on its way is lost, and new connections are refused. */
    cut() {
      isCut = true;
      for (const end of ends) end.removeAllListeners('data').removeAllListeners('close').resume();
    },
    /** Limits each connection to this many bytes per second in each direction. */
    slowDown(to: number) {
      bytesPerSecond = to;
    },
    /** Repairs the network after `cut`, so that new connections are accepted again. */
    mend() {
      isCut = false;
    },
    close() {
      for (const end of ends) end.destroy();
      server.close();
    },
  };
}

/** Waits until the condition is true. Tests with real sockets need this, because these take real time. */
export async function until(holds: () => boolean, what = 'it'): Promise<void> {
  const start = Date.now();
  while (!holds()) {
    if (Date.now() - start > 50_000) throw new Error(`waited in vain for ${what}`);
    await new Promise((resolve) => setTimeout(resolve, 2));
  }
}
