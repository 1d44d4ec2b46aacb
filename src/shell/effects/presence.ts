/** Says anew who may see the user, whenever the mode, the friends or the blocklist change. */
import { savePresenceMode } from '../../foundation/presence';
import type { App } from '../services';
import { presenceAudience, publishPresence } from '../session/publishPresence';
import { watch } from './watch';

export function followPresence({ store, services }: App): () => void {
  const undo = [
    watch(store, (state) => state.presenceMode, savePresenceMode),
    watch(
      store,
      (state) => `${state.presenceMode}\n${presenceAudience(state).sort().join('\n')}`,
      () => services.session && publishPresence(store.get(), services.session.gateway),
    ),
  ];
  return () => undo.forEach((stop) => void stop());
}
