import { isMovingIn } from '../accounts/facetoface/quorSyncState';
import { accountEnded } from '../crypto/endAccountElsewhere';
import type { Services, Store } from '../foundation/app';

type Deps = { store: Store; services: { accountVault: Pick<Services['accountVault'], 'hasVault' | 'isSignedOut'> } };

/** Whether the account on this device opens without asking for its password. */
export const isSignedIn = ({ accountVault }: Deps['services']): boolean =>
  accountVault.hasVault() && !accountVault.isSignedOut();

/** For a page without an open account: calls `begin` once the user has signed in in another tab. Returns a function that stops this. */
export function followSignIn({ store, services }: Deps, begin: () => void): () => void {
  const stopped = new AbortController();
  const mayFollow = () => !stopped.signal.aborted && !store.get().vaultUnlocked && isSignedIn(services);
  async function look() {
    if (!mayFollow()) return;
    // Wait here, because the other tab may still be storing the account.
    await accountEnded();
    if (mayFollow() && !isMovingIn(store.get())) begin();
  }
  addEventListener('storage', () => void look(), { signal: stopped.signal });
  return () => stopped.abort();
}
