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

/** One that was made here stands below as well: whole on the narrowest phone, and to be copied to where it is kept. */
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
        // There is nothing to look at yet, and the placeholder needs the room.
        onShownChange={pass.password ? pass.setShown : undefined}
        value={pass.password}
        onChange={pass.setPassword}
      />
      {pass.isMade && pass.isShown && <CodeBlock onCopy={() => void copy()}>{pass.password}</CodeBlock>}
    </div>
  );
}
