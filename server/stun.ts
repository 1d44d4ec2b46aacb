/**
 * A STUN server: it tells devices their public address, which two of them need in order to connect directly. Without it, apps would have to
 * ask a server of somebody else, which would learn who calls whom.
 */
import { createSocket, type RemoteInfo, type Socket } from 'node:dgram';
import { once } from 'node:events';
import { bytesOf } from './addresses';

const STUN_HEADER_BYTES = 20;
const STUN_BINDING_REQUEST = 0x0001;
const STUN_BINDING_ANSWER = 0x0101;
const STUN_COOKIE = 0x2112a442;
const STUN_XOR_MAPPED_ADDRESS = 0x0020;

/** Undefined if this is not a request for an address, or if it comes from port 0, to which nothing can be sent. */
export function answerBinding(request: Buffer, { address, port }: Pick<RemoteInfo, 'address' | 'port'>) {
  if (!port) return undefined;
  if (request.length < STUN_HEADER_BYTES || request.length !== STUN_HEADER_BYTES + request.readUInt16BE(2))
    return undefined;
  if (request.readUInt16BE(0) !== STUN_BINDING_REQUEST || request.readUInt32BE(4) !== STUN_COOKIE) return undefined;
  // Some routers rewrite addresses that they recognise in packets. So the address is XORed with the cookie and the request's id.
  const cover = request.subarray(4, STUN_HEADER_BYTES);
  const plain = bytesOf(address);
  const answer = Buffer.alloc(STUN_HEADER_BYTES + 8);
  answer.writeUInt16BE(STUN_BINDING_ANSWER, 0);
  answer.writeUInt16BE(8 + plain.length, 2);
  cover.copy(answer, 4);
  answer.writeUInt16BE(STUN_XOR_MAPPED_ADDRESS, 20);
  answer.writeUInt16BE(4 + plain.length, 22);
  answer.writeUInt8(plain.length === 4 ? 1 : 2, 25);
  answer.writeUInt16BE(port ^ (STUN_COOKIE >>> 16), 26);
  return Buffer.concat([answer, plain.map((byte, i) => byte ^ cover[i]!)]);
}

/**
 * Listens on all addresses, even if the gateway listens on one behind a proxy, because proxies do not forward this. If the port is taken,
 * the gateway starts without it.
 */
export async function startStun(port: number, say: (line: string) => void) {
  async function open(type: 'udp4' | 'udp6'): Promise<Socket | undefined> {
    const socket = createSocket({ type, ipv6Only: type === 'udp6' });
    socket.on('message', (request, from) => {
      const answer = answerBinding(request, from);
      if (answer) socket.send(answer, from.port, from.address);
    });
    socket.bind(port);
    try {
      await once(socket, 'listening');
    } catch (error) {
      socket.close();
      const { code } = error as { code?: string };
      // If the machine has no IPv6, the server needs no socket for it.
      if (code !== 'EAFNOSUPPORT') say(`calls find their way less often: UDP port ${port} cannot be used (${code})`);
      return undefined;
    }
    // Ignores errors, because an answer that could not be sent does not matter.
    socket.on('error', () => {});
    return socket;
  }

  const sockets = port
    ? (await Promise.all([open('udp4'), open('udp6')])).filter((socket) => socket !== undefined)
    : [];
  return {
    /** The port on which the server answers; undefined if it does not run. */
    port: sockets.length ? port : undefined,
    stop: () => {
      for (const socket of sockets) socket.close();
    },
  };
}
