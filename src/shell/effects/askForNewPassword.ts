/** The account's password was changed on another device, so this one's no longer opens the gateway's copy. */
import type { App } from '../../foundation/app';
import { translate } from '../../foundation/translate';
import { onWindowEvent } from '../../foundation/windowEvents';
import { CLOUD_ERRORS } from '../../vault/gateActions';

export function askForNewPassword({ services }: App): () => void {
  const { accountVault, overlays, toast } = services;
  // Shared by all events of this listener. While a prompt is open, further events are dropped and
  // not queued, so prompts do not pile up.
  let isAsking = false;

  async function ask(filedUnder?: string): Promise<void> {
    const id = accountVault.getVaultHints()?.quorId ?? '';
    const password = await overlays.prompt({
      title: translate('gate.newPasswordTitle', { id }),
      text: translate('gate.newPasswordText'),
      label: translate('vault.passwordLabel'),
      masked: true,
    });
    // Closing the prompt ends the loop of questions. The next event may ask again, because nothing
    // records the refusal.
    if (password === null) return;
    const refusal = await accountVault.takeOverPassword(password, filedUnder);
    toast(translate(refusal ? CLOUD_ERRORS[refusal] : 'gate.newPasswordTaken'));
    // Asks again after a refused password, until one is accepted or the user closes the prompt.
    // The flag stays set through all these rounds, because the caller waits for the outermost
    // call.
    if (refusal) await ask(filedUnder);
  }

  return onWindowEvent('halvex:vault:password-changed', async ({ quorId }) => {
    if (isAsking) return;
    isAsking = true;
    await ask(quorId).finally(() => {
      isAsking = false;
    });
  });
}
