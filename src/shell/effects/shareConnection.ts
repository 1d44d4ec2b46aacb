/** One tab holds the connection. The others learn from it who is online, and whether there is a connection at all. */
import type { App, AppState } from '../../foundation/app';
import { watch } from '../../foundation/watch';

const CHANNEL_NAME = 'halvex-connection-v1';

type Shared = Pick<AppState, 'gatewayStatus' | 'presenceByDid'>;

export function shareConnection({ store, services }: App): () => void {
  const channel = new BroadcastChannel(CHANNEL_NAME);
  const tell = () => {
    const { isCryptoLeader, gatewayStatus, presenceByDid } = store.get();
    // Before the session has begun, nobody knows which tab leads.
    if (isCryptoLeader && services.session) channel.postMessage({ gatewayStatus, presenceByDid } satisfies Shared);
  };
  channel.onmessage = ({ data }: MessageEvent<Shared | 'ask'>) => {
    if (data === 'ask') return tell();
    if (store.get().isCryptoLeader) return;
    store.set('gatewayStatus', data.gatewayStatus);
    store.set('presenceByDid', data.presenceByDid);
  };
  const undo = [
    watch(store, (state) => state.gatewayStatus, tell),
    watch(store, (state) => state.presenceByDid, tell),
    watch(
      store,
      (state) => state.isCryptoLeader,
      (leads) => leads || channel.postMessage('ask'),
    ),
  ];
  return () => {
    for (const stop of undo) stop();
    channel.close();
  };
}
