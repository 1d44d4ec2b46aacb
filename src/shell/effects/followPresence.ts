/** Tells the gateway who may see that the user is online, whenever the setting, the friends or the blocklist change. */
import { deviceSettings } from '../../device/deviceSettings';
import type { App } from '../../foundation/app';
import { watch } from '../../foundation/watch';
import { presenceOf, publishPresence } from '../session/publishPresence';

export function followPresence({ store, services }: App): () => void {
  let published = '';
  /**
   * Tells the gateway only if other people than before may see that the user is online. Contacts also change for other reasons, such as a
   * new name.
   */
  const publish = () => {
    const state = store.get();
    const [mode, allow, friends] = presenceOf(state);
    const audience = [mode, ...[...allow].sort(), '', ...[...friends].sort()].join('\n');
    if (audience === published) return;
    published = audience;
    const gateway = services.session?.gateway;
    if (!gateway) return;
    publishPresence(state, gateway);
    // Friends who can now see whether the user is online show their own status in return. So ask the gateway who is online.
    gateway.requestOnlinePeers();
  };
  const undo = [
    // The user can change in any tab who may see that they are online. The leading tab tells the gateway.
    deviceSettings.presenceMode.subscribe(publish),
    watch(store, (state) => state.contacts, publish),
    watch(store, (state) => state.blockedPeers, publish),
    watch(store, (state) => state.friendReqs, publish),
  ];
  return () => {
    for (const stop of undo) stop();
  };
}
