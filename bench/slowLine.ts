/**
 * A proxy that makes a local server as slow as over a weak mobile connection. All connections share the bandwidth for downloads, in the
 * order in which the server answers.
 */
import { once } from 'node:events';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';

const SIMULATED_BANDWIDTH_BYTES_PER_SECOND = 125_000;
const SIMULATED_NETWORK_LATENCY_MS = 50;

export async function startSlowLine(port: number) {
  const sockets = new Set<Socket>();
  /** When the connection will have transferred all data that was sent so far. Later data has to wait until then. */
  let freeAt = 0;
  const later = (at: number, act: () => void) => setTimeout(act, at - performance.now());
  const server = createServer((near) => {
    const far = connect(port, '::1');
    for (const [one, other] of [
      [near, far],
      [far, near],
    ] as const) {
      sockets.add(one);
      one.on('error', () => one.destroy());
      one.on('close', () => {
        sockets.delete(one);
        later(freeAt + SIMULATED_NETWORK_LATENCY_MS, () => other.end());
      });
    }
    near.on('data', (data) => later(performance.now() + SIMULATED_NETWORK_LATENCY_MS, () => far.write(data)));
    far.on('data', (data) => {
      freeAt = Math.max(freeAt, performance.now()) + (1_000 * data.length) / SIMULATED_BANDWIDTH_BYTES_PER_SECOND;
      later(freeAt + SIMULATED_NETWORK_LATENCY_MS, () => near.write(data));
    });
  });
  await once(server.listen(0, '::1'), 'listening');
  return {
    origin: `http://[::1]:${(server.address() as AddressInfo).port}`,
    stop() {
      server.close();
      for (const socket of sockets) socket.destroy();
    },
  };
}
