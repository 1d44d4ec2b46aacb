/**
 * The way of packets to another device: over a direct link while there is one, else through the gateway, encrypted like a message.
 * There they share line, keys and pace with what people write, so only so many are under way that a text passes without delay.
 */
import type { Did } from '../../foundation/records';
import type { DirectLinks } from '../../gateway/direct/directLink';
import type { SendControl } from '../sending/sendControl';

const MOST_AT_ONCE = 16;
/** A receipt takes about 100 ms by itself. */
const [QUICK_MS, SLOW_MS] = [350, 900];

export type Way = 'link' | 'gateway';

type Deps = {
  services: {
    sendControl: SendControl;
    p2pDirectMesh: Pick<DirectLinks, 'isDirectConnected' | 'sendDirect' | 'sendWhenRoom'>;
  };
  now(): number;
};

export function createPacketSender({ services, now }: Deps) {
  /** As many as the line bears: learned from how long the gateway takes to confirm them. */
  let most = 2;
  let underWay = 0;
  const waiting: (() => void)[] = [];

  async function relay(did: Did, text: string): Promise<boolean> {
    const beganAt = now();
    const { outcome } = await services.sendControl(did, text);
    const tookMs = now() - beganAt;
    if (tookMs < QUICK_MS) most = Math.min(MOST_AT_ONCE, most + 1);
    else if (tookMs > SLOW_MS) most = Math.max(1, Math.floor(most / 2));
    return outcome === 'sent';
  }

  return {
    /** A short one, at once. */
    async send(did: Did, text: string): Promise<boolean> {
      return services.p2pDirectMesh.sendDirect(did, text) || (await services.sendControl(did, text)).outcome === 'sent';
    },

    /**
     * A chunk. Resolves with its way once the next one may follow; `hasArrived` tells later whether the gateway has it, where it went
     * that way.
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
