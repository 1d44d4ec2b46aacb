/**
 * Tells devices under which address the network sees them, which two of them need in order to meet directly. Without this, a
 * server of somebody else would learn who calls whom.
 */
import { createSocket, type RemoteInfo, type Socket } from 'node:dgram';
import { once } from 'node:events';
import { bytesOf } from './addresses';

const HEADER_BYTES = 20;
const BINDING_REQUEST = 0x0001;
const BINDING_ANSWER = 0x0101;
const COOKIE = 0x2112a442;
const XOR_MAPPED_ADDRESS = 0x0020;

/** Undefined for whatever is no question for an address, or comes from port 0, where nothing can be sent. */
export function answerBinding(request: Buffer, { address, port }: Pick<RemoteInfo, 'address' | 'port'>) {
  if (!port) return undefined;
  if (request.length < HEADER_BYTES || request.length !== HEADER_BYTES + request.readUInt16BE(2)) return undefined;
  if (request.readUInt16BE(0) !== BINDING_REQUEST || request.readUInt32BE(4) !== COOKIE) return undefined;
  // Some routers rewrite addresses that they recognise, so these travel covered by the cookie and the request's id.
  const cover = request.subarray(4, HEADER_BYTES);
  const plain = bytesOf(address);
  const answer = Buffer.alloc(HEADER_BYTES + 8);
  answer.writeUInt16BE(BINDING_ANSWER, 0);
  answer.writeUInt16BE(8 + plain.length, 2);
  cover.copy(answer, 4);
  answer.writeUInt16BE(XOR_MAPPED_ADDRESS, 20);
  answer.writeUInt16BE(4 + plain.length, 22);
  answer.writeUInt8(plain.length === 4 ? 1 : 2, 25);
  answer.writeUInt16BE(port ^ (COOKIE >>> 16), 26);
  return Buffer.concat([answer, plain.map((byte, i) => byte ^ cover[i]!)]);
}

/** On all addresses: no proxy carries this to a gateway that listens on one. A port that is taken is no reason not to start. */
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
      // A machine without IPv6 misses nothing.
      if (code !== 'EAFNOSUPPORT') say(`calls find their way less often: UDP port ${port} cannot be used (${code})`);
      return undefined;
    }
    // One answer that could not be sent.
    socket.on('error', () => {});
    return socket;
  }

  const sockets = port
    ? (await Promise.all([open('udp4'), open('udp6')])).filter((socket) => socket !== undefined)
    : [];
  return {
    /** Where it answers, if it does. */
    port: sockets.length ? port : undefined,
    stop: () => {
      for (const socket of sockets) socket.close();
    },
  };
}
