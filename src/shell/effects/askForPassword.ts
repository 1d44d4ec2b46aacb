/** Asks for the account's password where the gateway's copy takes it: one at a time, and again after a wrong one. */
import type { App } from '../../foundation/app';
import type { TextKey } from '../../foundation/texts/catalogs';
import { translate } from '../../foundation/translate';
import { onWindowEvent } from '../../foundation/windowEvents';
import { CLOUD_ERRORS } from '../../vault/gateActions';
import { isOwnPassword } from '../../vault/vaultRecord';

/** Takes what was typed, and answers why it is not the right one. */
type Take = (password: string) => Promise<string | null>;

export function askForPassword({ services }: App): () => void {
  const { accountVault, gateActions, overlays, toast } = services;
  let isAsking = false;
  /** The user does not want to be asked again before the next start. */
  let isPutOff = false;

  /** False when the user does not say. */
  async function ask(title: TextKey, text: TextKey, take: Take): Promise<boolean> {
    const id = accountVault.getVaultHints()?.quorId ?? '';
    const label = translate('vault.passwordLabel');
    const password = await overlays.prompt({
      title: translate(title, { id }),
      text: translate(text),
      label,
      masked: true,
    });
    if (password === null) return false;
    const error = await take(password);
    if (error === null) return true;
    toast(error);
    return ask(title, text, take);
  }
  async function askAlone(...question: Parameters<typeof ask>): Promise<boolean> {
    isAsking = true;
    return ask(...question).finally(() => {
      isAsking = false;
    });
  }

  const undo = [
    /** It was changed on another device, so this one's no longer opens the gateway's copy. */
    onWindowEvent('halvex:vault:password-changed', async ({ quorId: filedUnder }) => {
      if (isAsking) return;
      await askAlone('gate.newPasswordTitle', 'gate.newPasswordText', async (password) => {
        const refusal = await accountVault.takeOverPassword(password, filedUnder);
        if (refusal) return translate(CLOUD_ERRORS[refusal]);
        toast(translate('gate.newPasswordTaken'));
        return null;
      });
    }),
    onWindowEvent('halvex:vault:copy-missing', async () => {
      // One that only opens this device makes no copy.
      if (isAsking || isPutOff || !isOwnPassword()) return;
      const isGiven = await askAlone('gate.copyMissingTitle', 'gate.copyMissingText', async (password) => {
        // Once the vault is open, a new copy leaves by itself.
        const opened = await gateActions.unlock(password);
        return 'data' in opened ? null : opened.error;
      });
      isPutOff = !isGiven;
    }),
  ];
  return () => {
    for (const stop of undo) stop();
  };
}
