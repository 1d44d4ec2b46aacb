/**
 * One tab holds the connection. The others learn from it who is online, whether there is a connection at all, and what time it is
 * at the gateway.
 */
import type { App, AppState } from '../../foundation/app';
import { sharedClock } from '../../foundation/clock';
import { watch } from './watch';

const CHANNEL_NAME = 'halvex-connection-v1';
/** Until somebody knows the time. */
const ASK_EVERY_MS = 1_000;

type Shared = Pick<AppState, 'gatewayStatus' | 'presenceByDid'> & {
  /** How far the gateway's time is ahead of the device's. The time itself would be old for a tab that was frozen. */
  aheadMs?: number;
};

export function shareConnection({ store, services }: App): () => void {
  const channel = new BroadcastChannel(CHANNEL_NAME);
  let hearTime = sharedClock.ask();

  const tell = () => {
    const { isCryptoLeader, gatewayStatus, presenceByDid } = store.get();
    // Before the session has begun, nobody knows which tab leads.
    if (!isCryptoLeader || !services.session) return;
    const aheadMs = sharedClock.isKnown() ? sharedClock.now() - Date.now() : undefined;
    channel.postMessage({ gatewayStatus, presenceByDid, aheadMs } satisfies Shared);
  };
  const ask = () => {
    hearTime = sharedClock.ask();
    channel.postMessage('ask');
  };
  /** The device slept, or somebody has set its clock. */
  const askTime = () => {
    const { session } = services;
    if (!session || sharedClock.isKnown()) return;
    if (!store.get().isCryptoLeader) ask();
    else if (session.gateway.isReady()) session.gateway.checkAndReconnect();
  };

  channel.onmessage = ({ data }: MessageEvent<Shared | 'ask'>) => {
    if (data === 'ask') {
      askTime();
      return tell();
    }
    if (store.get().isCryptoLeader) return;
    if (data.aheadMs !== undefined) hearTime(Date.now() + data.aheadMs);
    store.set('gatewayStatus', data.gatewayStatus);
    store.set('presenceByDid', data.presenceByDid);
  };
  const timer = setInterval(askTime, ASK_EVERY_MS);
  const undo = [
    watch(store, (state) => state.gatewayStatus, tell),
    watch(store, (state) => state.presenceByDid, tell),
    watch(
      store,
      (state) => state.isCryptoLeader,
      (leads) => leads || ask(),
    ),
  ];
  return () => {
    clearInterval(timer);
    for (const stop of undo) stop();
    channel.close();
  };
}
