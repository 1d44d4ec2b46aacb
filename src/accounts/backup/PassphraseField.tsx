import { useServices } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { CodeBlock, PasswordField, useCopy } from '../../ui';
import styles from './backup.module.css';
import type { Passphrase } from './usePassphrase';

type Props = {
  pass: Pick<Passphrase, 'password' | 'isShown' | 'isMade'> & {
    setPassword(password: string): void;
    setShown(isShown: boolean): void;
  };
  label: string;
  placeholder: string;
  generateLabel: string;
  onGenerate(): void;
};

/** The field for the password of a backup file. A generated password is also shown below it, in full and with a copy button. */
export function PassphraseField({ pass, label, placeholder, generateLabel, onGenerate }: Props) {
  const t = useT();
  const { toast } = useServices();
  const [, copyText] = useCopy();
  const copy = async () => (await copyText(pass.password)) && toast(t('common.copied'));
  return (
    <div className={styles.passphrase}>
      <PasswordField
        label={label}
        beside={{ label: generateLabel, onPress: onGenerate }}
        placeholder={placeholder}
        autoComplete="new-password"
        mono
        shown={pass.isShown}
        // No button to show the password while the field is empty, because the placeholder needs the space.
        onShownChange={pass.password ? pass.setShown : undefined}
        value={pass.password}
        onChange={pass.setPassword}
      />
      {pass.isMade && pass.isShown && <CodeBlock onCopy={() => void copy()}>{pass.password}</CodeBlock>}
    </div>
  );
}
