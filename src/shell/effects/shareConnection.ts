/** The leading tab tells the other tabs the state of the connection, who is online, and how many of the user's own devices are online. */
import { createTabChannel } from '../../device/tabChannel';
import type { App, AppState } from '../../foundation/app';
import { watch } from '../../foundation/watch';

const CONNECTION_STATE_TAB_CHANNEL = 'halvex-connection-v1';

type Shared = Pick<AppState, 'gatewayStatus' | 'presenceByDid' | 'devicesOnline'>;

export function shareConnection({ store, services }: App): () => void {
  const tabs = createTabChannel<Shared | 'ask'>(CONNECTION_STATE_TAB_CHANNEL);
  const tell = () => {
    const { isCryptoLeader, gatewayStatus, presenceByDid, devicesOnline } = store.get();
    // Tell the other tabs nothing before the session has started, because until then this tab does not know whether it leads.
    if (isCryptoLeader && services.session) tabs.post({ gatewayStatus, presenceByDid, devicesOnline });
  };
  const undo = [
    tabs.join((told) => {
      if (told === 'ask') return tell();
      if (store.get().isCryptoLeader) return;
      store.set('gatewayStatus', told.gatewayStatus);
      store.set('presenceByDid', told.presenceByDid);
      store.set('devicesOnline', told.devicesOnline);
    }),
    watch(store, (state) => state.gatewayStatus, tell),
    watch(store, (state) => state.presenceByDid, tell),
    watch(store, (state) => state.devicesOnline, tell),
    watch(
      store,
      (state) => state.isCryptoLeader,
      (leads) => leads || tabs.post('ask'),
    ),
  ];
  return () => {
    for (const stop of undo) stop();
  };
}
