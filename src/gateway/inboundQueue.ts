/** Hands deliveries on in order, and not all at once: mail that waited comes in one burst, and each takes a while to decrypt. */
import type { GatewayPorts } from './gatewayPorts';
import type { InboundDelivery } from './wire';

/** Enough that the crypto worker stores many in one step, and few enough that none waits for it until the page gives up. */
const AT_ONCE = 100;
/** A delivery that takes longer no longer holds up the others. */
const TURN_LIMIT_MS = 60_000;

export function createInboundQueue(
  handle: (delivery: InboundDelivery) => void | Promise<void>,
  { setTimer }: Pick<GatewayPorts, 'setTimer'>,
) {
  const waiting: InboundDelivery[] = [];
  let busy = 0;

  async function take(delivery: InboundDelivery) {
    busy++;
    let stop = () => {};
    try {
      await Promise.race([
        handle(delivery),
        new Promise<void>((resolve) => {
          stop = setTimer(resolve, TURN_LIMIT_MS);
        }),
      ]);
    } catch (error) {
      console.warn('[GatewayClient] incoming message failed', error);
    }
    stop();
    busy--;
    next();
  }

  function next() {
    while (busy < AT_ONCE && waiting.length) void take(waiting.shift()!);
  }

  return {
    add(delivery: InboundDelivery) {
      waiting.push(delivery);
      next();
    },
  };
}
