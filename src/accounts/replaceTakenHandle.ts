/**
 * Somebody else was first with the user's handle, which signing up without a network cannot rule out. Friends would find that
 * person, and the gateway keeps no copy of the account. So the user chooses another one, now or after the next start.
 */

import type { App } from '../foundation/app';
import { errorMessageFor } from '../foundation/errorMessageFor';
import { translate } from '../foundation/translate';
import { onWindowEvent } from '../foundation/windowEvents';
import { changeNickname } from './changeNickname';

export function replaceTakenHandle({ store, services }: App): () => void {
  const { accountVault, overlays, quorIdService, toast } = services;
  let hasAsked = false;

  async function chooseHandle(taken: string): Promise<string | null> {
    const typed = await overlays.prompt({
      title: translate('profile.handleTaken', { id: taken }),
      text: translate('profile.handleTakenHint'),
      placeholder: translate('vault.quorIdPlaceholder'),
      confirmLabel: translate('common.save'),
    });
    if (typed === null) return null;
    const { available, reason, normalizedId } = await quorIdService.checkAvailability(typed);
    if (available) return normalizedId;
    toast(translate(reason === 'invalid' ? 'vault.quorIdInvalid' : 'vault.quorIdTaken'));
    return chooseHandle(taken);
  }

  /** The handle stands in the vault, and a page that was loaded again has it locked. */
  async function openVault(): Promise<boolean> {
    while (!accountVault.isUnlocked()) {
      const password = await overlays.prompt({ title: translate('vault.passwordLabel'), masked: true });
      if (password === null) return false;
      const refuse = (error: unknown) => toast(errorMessageFor(error, 'vault.unlockIncorrectPwd'));
      await accountVault.unlockWithPinOrPassword(password).catch(refuse);
    }
    return true;
  }

  return onWindowEvent('quorid:conflict', async ({ quorId: taken }) => {
    const { myIdentity, myQuorId } = store.get();
    if (!myIdentity || taken !== (myQuorId || accountVault.getVaultHints()?.quorId)) return;
    // Whoever is told it would find somebody else.
    store.set('myQuorId', '');
    if (hasAsked || !accountVault.hasVault()) return;
    hasAsked = true;
    const quorId = await chooseHandle(taken);
    if (!quorId || !(await openVault())) return;
    try {
      await accountVault.changeQuorId(quorId);
      quorIdService.evictCachedQuorId(taken);
      store.set('myQuorId', quorId);
      hasAsked = false;
      // Tells the directory, too. A name that only repeated the handle follows it.
      await changeNickname({ store, services }, myIdentity.nickname === taken ? quorId : myIdentity.nickname);
    } catch (error) {
      toast(errorMessageFor(error, 'profile.saveFail'));
    }
  });
}
