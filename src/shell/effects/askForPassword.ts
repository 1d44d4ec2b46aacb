/**
 * An account has one password on all devices. After a login, the app asks for it if another device has changed it, if this device may have
 * a different one, or if the gateway lacks the encrypted copy of the recovery phrase. With that copy, handle and password open the account
 * on a new device.
 */
import type { App } from '../../foundation/app';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import { translate } from '../../foundation/translate';
import { onWindowEvent } from '../../foundation/windowEvents';
import type { NoCloudCopy } from '../../vault/cloudCopy';
import { CLOUD_ERROR_TEXTS } from '../../vault/gateActions';
import { answerPasswordQuestion } from '../../vault/ownPassword';
import { waitForQuietMoment } from '../actions/mayInterrupt';

type Question = 'newPassword' | 'ownPassword' | 'copyMissing';
type Settle = (typed: string) => Promise<NoCloudCopy | 'kept' | null>;

export function askForPassword({ services }: App): () => void {
  const { accountVault, overlays, toast } = services;
  let isAsking = false;
  let isOver = false;
  /**
   * Questions for the password that the user has closed. They are not asked again before the next reload. Otherwise a hostile gateway could
   * cause one at every login.
   */
  const closed = new Set<Question>();

  const handleHere = () => accountVault.getVaultHints()?.quorId ?? '';

  /**
   * Whether the app no longer has to ask for the password. It needs the password to encrypt the recovery phrase for the gateway, and the
   * gateway may have received the encrypted phrase meanwhile.
   */
  const isAnswered = (question: Question) =>
    question !== 'newPassword' && accountVault.accountInVault()?.wayBack === 'handle';

  async function ask(question: Question, settle: Settle): Promise<void> {
    await waitForQuietMoment(services);
    if (isOver || isAnswered(question)) return;
    const id = handleHere();
    const typed = await overlays.prompt({
      title: translate(`gate.${question}Title`, { id }),
      text: translate(`gate.${question}Text`),
      label: translate('vault.accountPassword'),
      masked: true,
    });
    if (typed === null) {
      closed.add(question);
      return;
    }
    try {
      const refusal = await settle(typed);
      if (!refusal) return question === 'copyMissing' ? undefined : toast(translate('gate.newPasswordTaken'));
      if (refusal !== 'kept') toast(translate(CLOUD_ERROR_TEXTS[refusal]));
    } catch (error) {
      toast(errorMessageFor(error, 'gate.notLoaded'));
    }
    await ask(question, settle);
  }

  async function askOnce(question: Question, settle: Settle): Promise<void> {
    if (isAsking || closed.has(question)) return;
    isAsking = true;
    await ask(question, settle).finally(() => {
      isAsking = false;
    });
  }

  const mayReplace = () =>
    overlays.confirm({
      title: translate('gate.spreadPasswordTitle'),
      text: translate('gate.spreadPasswordText', { id: handleHere() }),
      confirmLabel: translate('gate.spreadPasswordConfirm'),
      danger: true,
    });

  /**
   * Unlocks the account on this device with the typed password. This also encrypts the recovery phrase again and uploads it to the gateway.
   */
  async function open(typed: string): Promise<'wrong password' | null> {
    if (!(await accountVault.opensWith(typed))) return 'wrong password';
    await accountVault.unlockVault(typed);
    return null;
  }

  function askAfterLogin(): void {
    void (accountVault.lacksOwnPassword()
      ? askOnce('ownPassword', (typed) => answerPasswordQuestion(accountVault, typed, mayReplace))
      : askOnce('copyMissing', open));
  }

  const undo = [
    onWindowEvent('halvex:vault:password-changed', ({ quorId }) =>
      askOnce('newPassword', (typed) => accountVault.takeOverPassword(typed, quorId)),
    ),
    onWindowEvent('halvex:daemon-token:saved', () => {
      if (accountVault.lacksOwnPassword()) askAfterLogin();
    }),
    onWindowEvent('halvex:vault:copy-missing', askAfterLogin),
  ];
  return () => {
    isOver = true;
    for (const stop of undo) stop();
  };
}
