/**
 * Asks the user for another handle if somebody else registered the chosen one first, which can happen after signing up offline. With the
 * taken handle, friends would find that other person, and the gateway would keep no copy of the account. The app asks once after each
 * start.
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

  /** Opens the vault, because the handle is stored there. Asks for the password if the vault is locked, as it is after a reload. */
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
    // Stop showing the handle: people who search for it would find somebody else.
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
      // If the user's nickname was the old handle, it becomes the new one. `changeNickname` also registers the new handle in the directory.
      await changeNickname({ store, services }, myIdentity.nickname === taken ? quorId : myIdentity.nickname);
    } catch (error) {
      toast(errorMessageFor(error, 'profile.saveFail'));
    }
  });
}
