/**
 * A device's connection to the gateway. Frames arrive in order in both directions. If the connection breaks, the frames on their way are
 * lost.
 */
import type { Chance } from '../../../crypto/core/testing/chance';
import { type GatewaySocket, WEBSOCKET_STATE_CONNECTING, WEBSOCKET_STATE_OPEN } from '../../../gateway/gatewayPorts';
import type { GatewayEvent } from '../../../gateway/wire';
import type { Gateway } from './gateway';
import { inPage, outsidePages, type Page } from './pages';

const SOCKET_STATE_CLOSED = 3;
type Socket = { -readonly [K in keyof GatewaySocket]: GatewaySocket[K] };

/** State of a simulated connection. "cut": the device knows that it is offline. "dead": nothing arrives, but neither end notices. */
export type ConnectionState = 'good' | 'cut' | 'dead';
export type Connection = ReturnType<typeof createConnection>;

export function createConnection(gateway: Gateway, chance: Chance) {
  let state: ConnectionState = 'good';
  let setAt = Date.now();
  /** Functions that close the open sockets. */
  const open = new Set<() => void>();

  function inOrder(isAlive: () => boolean) {
    let last = 0;
    return (mostMs: number, then: () => void) =>
      outsidePages(() => {
        last = Math.max(last, Date.now() + chance.below(mostMs));
        setTimeout(() => isAlive() && then(), last - Date.now());
      });
  }

  return {
    isOnline: () => state !== 'cut',
    isGood: () => state === 'good',
    /** The time at which the simulated connection last broke or was restored. */
    setAt: () => setAt,

    openSocket(page: Page): GatewaySocket {
      let take: ReturnType<Gateway['connect']> | undefined;
      const isAlive = () => open.has(end) && state === 'good';
      const [up, down] = [inOrder(isAlive), inOrder(isAlive)];
      const hear = (event: GatewayEvent) => {
        const data = JSON.stringify(event);
        down(chance.below(5) ? 30 : 300, () =>
          inPage(page, () => page.isClosed || socket.onmessage?.({ data } as never)),
        );
      };
      const end = () => {
        open.delete(end);
        socket.readyState = SOCKET_STATE_CLOSED;
        inPage(page, () => page.isClosed || socket.onclose?.({} as never));
      };
      const socket: Socket = {
        ...{
          readyState: WEBSOCKET_STATE_CONNECTING,
          bufferedAmount: 0,
          onopen: null,
          onmessage: null,
          onclose: null,
          onerror: null,
        },
        send: (text) => up(20, () => take?.(JSON.parse(text))),
        close() {
          open.delete(end);
          socket.readyState = SOCKET_STATE_CLOSED;
        },
      };
      open.add(end);
      outsidePages(() =>
        setTimeout(() => {
          if (!open.has(end) || state === 'dead') return;
          if (state === 'cut') return end();
          socket.readyState = WEBSOCKET_STATE_OPEN;
          inPage(page, () => page.isClosed || socket.onopen?.({} as never));
          take = gateway.connect(hear, () => inPage(page, page.clock.now));
        }, chance.below(30)),
      );
      return socket;
    },

    set(next: ConnectionState) {
      const [isOver, isBack] = [next === 'cut', next === 'good' && state !== 'good'];
      state = next;
      setAt = Date.now();
      if (isOver || isBack) for (const end of [...open]) end();
    },
  };
}
