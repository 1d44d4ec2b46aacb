/**
 * Sends packets to another device: over a direct connection if there is one, otherwise through the gateway, encrypted like messages. The
 * number of chunks on their way to the gateway is limited, so that they do not delay messages.
 */
import type { Did } from '../../foundation/records';
import type { DirectLinks } from '../../gateway/direct/directLink';
import type { SendControl } from '../sending/sendControl';

const MAX_FILE_CHUNKS_ON_WAY_TO_GATEWAY = 16;
/**
 * Two limits for the time that the gateway takes to confirm a chunk. If it takes less than the first one, the app has more chunks on their
 * way at the same time. If it takes more than the second one, the app has fewer. A confirmation takes about 100 ms even when the connection
 * is idle.
 */
const [FAST_CHUNK_CONFIRMATION_MS, SLOW_CHUNK_CONFIRMATION_MS] = [350, 900];

export type Way = 'link' | 'gateway';

type Deps = {
  services: {
    sendControl: SendControl;
    p2pDirectMesh: Pick<DirectLinks, 'isDirectConnected' | 'sendDirect' | 'sendWhenRoom'>;
  };
  now(): number;
};

export function createPacketSender({ services, now }: Deps) {
  /** How many chunks may be on their way to the gateway at the same time. This depends on how quickly the gateway confirms them. */
  let most = 2;
  let underWay = 0;
  const waiting: (() => void)[] = [];

  async function relay(did: Did, text: string): Promise<boolean> {
    const beganAt = now();
    const { outcome } = await services.sendControl(did, text);
    const tookMs = now() - beganAt;
    if (tookMs < FAST_CHUNK_CONFIRMATION_MS) most = Math.min(MAX_FILE_CHUNKS_ON_WAY_TO_GATEWAY, most + 1);
    else if (tookMs > SLOW_CHUNK_CONFIRMATION_MS) most = Math.max(1, Math.floor(most / 2));
    return outcome === 'sent';
  }

  return {
    async send(did: Did, text: string): Promise<boolean> {
      return services.p2pDirectMesh.sendDirect(did, text) || (await services.sendControl(did, text)).outcome === 'sent';
    },

    /**
     * Sends a chunk of a file. Resolves when the next chunk may be sent, and says whether this one took the direct connection or the
     * gateway. `hasArrived` resolves later: true if the chunk has reached the other device or the gateway.
     */
    async sendChunk(did: Did, text: string): Promise<{ way: Way; hasArrived: Promise<boolean> }> {
      const { p2pDirectMesh } = services;
      if (p2pDirectMesh.isDirectConnected(did) && (await p2pDirectMesh.sendWhenRoom(did, text)))
        return { way: 'link', hasArrived: Promise.resolve(true) };
      while (underWay >= most) await new Promise<void>((next) => waiting.push(next));
      underWay++;
      const hasArrived = relay(did, text).finally(() => {
        underWay--;
        for (const next of waiting.splice(0)) next();
      });
      return { way: 'gateway', hasArrived };
    },
  };
}

export type PacketSender = ReturnType<typeof createPacketSender>;
