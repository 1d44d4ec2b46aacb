/**
 * Watches the network, and replaces dead connections to the gateway. After a change of network, a socket can seem open although the
 * gateway no longer receives anything.
 */
import type { GatewayClient } from '../../gateway/GatewayClient';

export type NetworkState = {
  isOnline: boolean;
  type: 'wifi' | 'cellular' | 'ethernet' | 'unknown' | 'offline';
  effectiveType?: string;
  rtt?: number;
  lastChangedAt: number;
};

/** The browser's information about the network connection. Not all browsers offer it. */
export type ConnectionInfo = EventTarget & { type?: string; effectiveType?: string; rtt?: number };

type Gateway = Pick<GatewayClient, 'isReady' | 'resume' | 'waitForAuth' | 'getLastPongAt' | 'checkAndReconnect'>;
export type NetworkDeps = {
  now(): number;
  /** Whether the browser is online. True if it cannot tell. */
  isOnline(): boolean;
  connection?: ConnectionInfo;
  /** The target of the browser's events `online` and `offline`. */
  page: EventTarget;
};

const FORCED_GATEWAY_RECONNECTION_TIMEOUT_MS = 3_000;
const HEARTBEAT_ANSWER_TIMEOUT_MS = 1_500;
const HEARTBEAT_ANSWER_POLL_INTERVAL_MS = 100;

export function createNetworkWatchdog({ now, isOnline, connection, page }: NetworkDeps) {
  const listeners = new Set<(state: NetworkState) => void>();
  let currentState = read();
  let isHealing = false;

  function read(): NetworkState {
    const online = isOnline();
    const type = (['wifi', 'cellular', 'ethernet'] as const).find((known) => known === connection?.type);
    return {
      isOnline: online,
      type: type ?? (online ? 'unknown' : 'offline'),
      effectiveType: connection?.effectiveType,
      rtt: connection?.rtt,
      lastChangedAt: now(),
    };
  }

  function update() {
    currentState = read();
    for (const listener of [...listeners]) {
      try {
        listener(currentState);
      } catch (error) {
        console.error('[NetworkWatchdog] Listener callback error:', error);
      }
    }
  }
  page.addEventListener('online', update);
  page.addEventListener('offline', update);
  connection?.addEventListener('change', update);

  async function heal(gateway: Gateway): Promise<boolean> {
    isHealing = true;
    try {
      gateway.resume({ hard: true });
      return await gateway.waitForAuth(FORCED_GATEWAY_RECONNECTION_TIMEOUT_MS);
    } finally {
      isHealing = false;
    }
  }

  /** Sends a heartbeat to the gateway, and returns whether the gateway answers it in time. */
  async function probe(gateway: Gateway): Promise<boolean> {
    const lastPongAt = gateway.getLastPongAt();
    gateway.checkAndReconnect();
    for (let waited = 0; waited < HEARTBEAT_ANSWER_TIMEOUT_MS; waited += HEARTBEAT_ANSWER_POLL_INTERVAL_MS) {
      await new Promise((done) => setTimeout(done, HEARTBEAT_ANSWER_POLL_INTERVAL_MS));
      if (gateway.getLastPongAt() > lastPongAt) return true;
    }
    console.warn('[NetworkWatchdog] Socket probe timed out (>1500ms). Half-open connection detected, recycling...');
    return false;
  }

  /** Reconnects to the gateway if the connection is dead. Returns true if there is a working connection now. */
  async function probeAndHeal(gateway: Gateway, force = false): Promise<boolean> {
    if (!currentState.isOnline) {
      console.info('[NetworkWatchdog] System is strictly offline. Skipping probe.');
      return false;
    }
    if (isHealing) return gateway.isReady();
    if (force || !gateway.isReady()) return heal(gateway);
    const isAlive = await probe(gateway).catch(() => false);
    if (!isAlive) gateway.resume({ hard: true });
    return isAlive;
  }

  return {
    probeAndHeal,
    getState: (): NetworkState => ({ ...currentState }),
    onNetworkChange(listener: (state: NetworkState) => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    ensureNetworkReadyForSend: async (gateway: Gateway): Promise<boolean> =>
      gateway.isReady() || probeAndHeal(gateway, true),
    destroy(): void {
      listeners.clear();
      page.removeEventListener('online', update);
      page.removeEventListener('offline', update);
      connection?.removeEventListener('change', update);
    },
  };
}

export type NetworkWatchdog = ReturnType<typeof createNetworkWatchdog>;

declare module '../../foundation/app' {
  interface Services {
    networkWatchdog: NetworkWatchdog;
  }
}
