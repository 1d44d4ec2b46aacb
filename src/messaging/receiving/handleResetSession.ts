import type { Services } from '../../foundation/app';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import type { Did } from '../../foundation/records';
import { translate } from '../../foundation/translate';

/** Begins a new session with a person at the user's request. Resolves with an error text for the user, or with null. */
export async function handleResetSession(
  { session, sessionRecovery }: Pick<Services, 'session' | 'sessionRecovery'>,
  peerDid: Did,
): Promise<string | null> {
  if (!session) return translate('sendErr.identityNotReady');
  if (!session.gateway.isReady()) return translate('sendErr.gatewayDown');
  try {
    await sessionRecovery.renewSession(peerDid, 'manual');
    return null;
  } catch (error) {
    return errorMessageFor(error, 'safety.resetFail');
  }
}
