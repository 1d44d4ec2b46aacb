import type { Services, Store } from '../foundation/app';
import { errorMessageFor } from '../foundation/errorMessageFor';
import type { Did } from '../foundation/records';
import { translate } from '../foundation/translate';

type App = { store: Store; services: Pick<Services, 'session' | 'sessionRecovery'> };

/** For a peer whose messages can no longer be read here: begins a new session. Says in the thread when it cannot. */
export async function handleResetSession({ store, services }: App, peerDid: Did): Promise<void> {
  const { session, sessionRecovery } = services;
  if (!session) return store.set('sendError', translate('sendErr.identityNotReady'));
  if (!session.gateway.isReady()) return store.set('sendError', translate('sendErr.gatewayDown'));
  try {
    await sessionRecovery.renewSession(peerDid, 'manual');
  } catch (error) {
    store.set('sendError', errorMessageFor(error, 'sendErr.encryptFail'));
  }
}
