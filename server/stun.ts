/**
 * A STUN server, which tells devices their public address. Two devices need their addresses to connect to each other directly. Without this
 * server, apps would have to ask one of another company, which would learn who calls whom.
 */
import { createSocket, type RemoteInfo, type Socket } from 'node:dgram';
import { once } from 'node:events';
import { bytesOf } from './addresses';

const STUN_HEADER_BYTES = 20;
const STUN_BINDING_REQUEST_TYPE = 0x0001;
const STUN_BINDING_RESPONSE_TYPE = 0x0101;
const STUN_MAGIC_COOKIE = 0x2112a442;
const STUN_XOR_MAPPED_ADDRESS_ATTRIBUTE = 0x0020;

/**
 * Returns the answer to a request for the sender's public address. Undefined if this is no such request, or if it comes from port 0, to
 * which nothing can be sent.
 */
export function answerBinding(request: Buffer, { address, port }: Pick<RemoteInfo, 'address' | 'port'>) {
  if (!port) return undefined;
  if (request.length < STUN_HEADER_BYTES || request.length !== STUN_HEADER_BYTES + request.readUInt16BE(2))
    return undefined;
  if (request.readUInt16BE(0) !== STUN_BINDING_REQUEST_TYPE || request.readUInt32BE(4) !== STUN_MAGIC_COOKIE)
    return undefined;
  // Some routers change addresses that they find in packets. So the address is not sent as it is, but XORed with the bytes from the request
  // that every STUN answer repeats.
  const cover = request.subarray(4, STUN_HEADER_BYTES);
  const plain = bytesOf(address);
  const answer = Buffer.alloc(STUN_HEADER_BYTES + 8);
  answer.writeUInt16BE(STUN_BINDING_RESPONSE_TYPE, 0);
  answer.writeUInt16BE(8 + plain.length, 2);
  cover.copy(answer, 4);
  answer.writeUInt16BE(STUN_XOR_MAPPED_ADDRESS_ATTRIBUTE, 20);
  answer.writeUInt16BE(4 + plain.length, 22);
  answer.writeUInt8(plain.length === 4 ? 1 : 2, 25);
  answer.writeUInt16BE(port ^ (STUN_MAGIC_COOKIE >>> 16), 26);
  return Buffer.concat([answer, plain.map((byte, i) => byte ^ cover[i]!)]);
}

/**
 * Starts the STUN server. It listens at all addresses of this machine, even if a proxy forwards all other requests to the gateway, because
 * proxies do not forward UDP packets. If the port is taken, the gateway starts without this server.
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
      // The error EAFNOSUPPORT means that the machine has no IPv6. This is no problem, so it is not logged.
      if (code !== 'EAFNOSUPPORT') say(`calls find their way less often: UDP port ${port} cannot be used (${code})`);
      return undefined;
    }
    // If the answer to a device cannot be sent, the device asks for its public address again. So errors are ignored.
    socket.on('error', () => {});
    return socket;
  }

  const sockets = port
    ? (await Promise.all([open('udp4'), open('udp6')])).filter((socket) => socket !== undefined)
    : [];
  return {
    /** The port on which the STUN server answers. Undefined if it does not run. */
    port: sockets.length ? port : undefined,
    stop: () => {
      for (const socket of sockets) socket.close();
    },
  };
}
