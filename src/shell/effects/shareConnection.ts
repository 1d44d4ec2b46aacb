/** One tab holds the connection. The others learn from it who is online, how many of the user's own devices are, and whether there is a connection at all. */
import type { App, AppState } from '../../foundation/app';
import { watch } from '../../foundation/watch';

const CHANNEL_NAME = 'halvex-connection-v1';

type Shared = Pick<AppState, 'gatewayStatus' | 'presenceByDid' | 'devicesOnline'>;

export function shareConnection({ store, services }: App): () => void {
  const channel = new BroadcastChannel(CHANNEL_NAME);
  const tell = () => {
    const { isCryptoLeader, gatewayStatus, presenceByDid, devicesOnline } = store.get();
    // Before the session has begun, nobody knows which tab leads.
    if (isCryptoLeader && services.session)
      channel.postMessage({ gatewayStatus, presenceByDid, devicesOnline } satisfies Shared);
  };
  channel.onmessage = ({ data }: MessageEvent<Shared | 'ask'>) => {
    if (data === 'ask') return tell();
    if (store.get().isCryptoLeader) return;
    store.set('gatewayStatus', data.gatewayStatus);
    store.set('presenceByDid', data.presenceByDid);
    // A tab of an older build does not say.
    store.set('devicesOnline', data.devicesOnline ?? 1);
  };
  const undo = [
    watch(store, (state) => state.gatewayStatus, tell),
    watch(store, (state) => state.presenceByDid, tell),
    watch(store, (state) => state.devicesOnline, tell),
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
