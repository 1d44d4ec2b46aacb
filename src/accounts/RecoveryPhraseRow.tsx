/*
 * Shows a settings row that reveals the recovery phrase after asking for the password. `reveal`
 * repeats its question until the vault returns the phrase or the user cancels, and the phrase then
 * appears in a dialog from which it can be copied.
 */
import { KeyRound } from 'lucide-react';
import { useState } from 'react';
import { copyText } from '../device/copyText';
import { useServices } from '../foundation/app';
import { useT } from '../foundation/LocaleProvider';
import { CodeBlock, Dialog, SettingsRow } from '../ui';

/** The words that bring the account back when device and password are gone. Whoever asks for them knows the password. */
export function RecoveryPhraseRow() {
  const t = useT();
  const { accountVault, overlays, toast } = useServices();
  // Holds the phrase only while the dialog is open. Closing the dialog sets it back to `null`.
  const [phrase, setPhrase] = useState<string | null>(null);

  async function reveal() {
    const question = {
      title: t('profile.phrase'),
      text: t('profile.phraseHint'),
      placeholder: t('vault.passwordLabel'),
    };
    const password = await overlays.prompt({ ...question, masked: true });
    // `null` means that the user canceled, which is the way out of the repeated question.
    if (password === null) return;
    try {
      setPhrase(await accountVault.revealMnemonic(password));
    } catch {
      toast(t('vault.unlockIncorrectPwd'));
      // Asks again after a failure, starting with an empty prompt. Any rejection by the vault is
      // reported as a wrong password.
      void reveal();
    }
  }

  async function copy(text: string) {
    await copyText(text);
    toast(t('vault.copiedMnemonic'));
  }

  return (
    <>
      <SettingsRow
        icon={<KeyRound size={20} />}
        title={t('profile.phrase')}
        text={t('profile.phraseHint')}
        onPress={() => void reveal()}
      />
      {phrase && (
        <Dialog title={t('profile.phrase')} text={t('profile.phraseWarning')} onClose={() => setPhrase(null)}>
          <CodeBlock onCopy={() => void copy(phrase)}>{phrase}</CodeBlock>
        </Dialog>
      )}
    </>
  );
}
