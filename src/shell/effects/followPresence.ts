/** Says anew who may see the user, whenever the mode, the friends or the blocklist change. */
import { deviceSettings } from '../../device/deviceSettings';
import type { App } from '../../foundation/app';
import { watch } from '../../foundation/watch';
import { presenceOf, publishPresence } from '../session/publishPresence';

export function followPresence({ store, services }: App): () => void {
  let published = '';
  /** Contacts also change for other reasons, such as a new name. */
  const publish = () => {
    const state = store.get();
    const [mode, allow, friends] = presenceOf(state);
    const audience = [mode, ...[...allow].sort(), '', ...[...friends].sort()].join('\n');
    if (audience === published) return;
    published = audience;
    const gateway = services.session?.gateway;
    if (!gateway) return;
    publishPresence(state, gateway);
    // Whoever may see the user now may be seen in return.
    gateway.requestOnlinePeers();
  };
  const undo = [
    // Chosen in any tab, published by the one with the connection.
    deviceSettings.presenceMode.subscribe(publish),
    watch(store, (state) => state.contacts, publish),
    watch(store, (state) => state.blockedPeers, publish),
    watch(store, (state) => state.friendReqs, publish),
  ];
  return () => {
    for (const stop of undo) stop();
  };
}
