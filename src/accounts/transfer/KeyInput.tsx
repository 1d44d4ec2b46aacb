import { useEffect, useState } from 'react';
import { useT } from '../../foundation/LocaleProvider';
import { Button, PasswordField, TextArea, TextField } from '../../ui';
import styles from './transfer.module.css';
import type { AccountTransfer } from './useAccountTransfer';

/**
 * The form that opens an account on this device by its recovery phrase or key, and sets its password here. `nickname` adds a field for the
 * nickname.
 */
export function KeyInput({ transfer, nickname }: { transfer: AccountTransfer; nickname?: boolean }) {
  const t = useT();
  const { inputPrivkey, inputNickname, passphrase, busy, change } = transfer;
  const isPhrase = useIsPhrase(inputPrivkey);
  return (
    <>
      <TextArea
        label={t('account.importPrivkey')}
        hideLabel
        placeholder={t('account.pastePrivkeyPlaceholder')}
        minRows={2}
        autoCapitalize="none"
        autoComplete="off"
        autoCorrect="off"
        spellCheck={false}
        className={styles.key}
        value={inputPrivkey}
        // When the user types another account key, forget the handle and the friends that came with the scanned key.
        onChange={(text) => change({ inputPrivkey: text, scanned: {} })}
      />
      {nickname && (
        <TextField
          label={t('account.nicknamePlaceholder')}
          hideLabel
          placeholder={t('account.nicknamePlaceholder')}
          value={inputNickname}
          onChange={(text) => change({ inputNickname: text })}
        />
      )}
      {(isPhrase || nickname) && (
        <PasswordField
          label={t('vault.movingPassword')}
          placeholder={t('vault.newPasswordPlaceholder')}
          autoComplete="current-password"
          value={passphrase}
          onChange={(text) => change({ passphrase: text })}
        />
      )}
      <Button
        variant="primary"
        wide
        disabled={!inputPrivkey.trim()}
        busy={busy && t('account.processing')}
        onClick={() => void transfer.handleImportPrivkeySubmit()}
      >
        {t('account.importPrivkey')}
      </Button>
    </>
  );
}

/** Whether the text is a valid recovery phrase. The word list is only loaded for texts of twelve words. */
function useIsPhrase(text: string): boolean {
  const [found, setFound] = useState({ text: '', isPhrase: false });
  useEffect(() => {
    if (text.trim().split(/\s+/).length !== 12) return;
    let isCurrent = true;
    void import('../../vault/seedDerivation').then(({ isValidMnemonic }) => {
      if (isCurrent) setFound({ text, isPhrase: isValidMnemonic(text) });
    });
    return () => {
      isCurrent = false;
    };
  }, [text]);
  return found.text === text && found.isPhrase;
}
