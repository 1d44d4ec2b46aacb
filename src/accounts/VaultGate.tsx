import { type ComponentType, type ReactNode, useEffect, useState } from 'react';
import { useT } from '../foundation/LocaleProvider';
import type { TextKey } from '../foundation/texts/catalogs';
import { Banner, classes, QrScannerModal } from '../ui';
import type { VaultData } from '../vault/vaultRecord';
import { CreatePasswordForm } from './CreatePasswordForm';
import entrance from './entrance.module.css';
import type { GateFormProps } from './GateForm';
import { QuorIdStepForm } from './QuorIdStepForm';
import { gateTexts, vaultTexts } from './texts';
import { type GateMode, useVaultGate } from './useVaultGate';
import styles from './VaultGate.module.css';
import { VaultRestoreForm } from './VaultRestoreForm';
import { VaultUnlockForm } from './VaultUnlockForm';

/** To be added before it is drawn. */
export const doorTexts = { gate: gateTexts, vault: vaultTexts };

type Screen = { title: TextKey; subtitle: TextKey; Form: ComponentType<GateFormProps> };
const create = { title: 'vault.titleCreate', subtitle: 'vault.subtitleCreate' } as const;
const SCREENS: Record<GateMode, Screen> = {
  unlock: { title: 'vault.titleUnlock', subtitle: 'vault.subtitleUnlock', Form: VaultUnlockForm },
  create_account: { ...create, Form: QuorIdStepForm },
  create_pwd: { ...create, Form: CreatePasswordForm },
  restore: { title: 'vault.titleRestore', subtitle: 'vault.subtitleRestore', Form: VaultRestoreForm },
};

type Props = {
  /** The vault is open. Called once; the host then removes the gate. */
  onSuccess(data: VaultData): void;
  /** Fetches what comes next. It waits for the name to be checked, which somebody looks at. */
  children?: ReactNode;
};

/** The door into the app: opens the account of this device, makes a new one, or brings one back. */
export function VaultGate({ onSuccess, children }: Props) {
  const t = useT();
  const gate = useVaultGate({ onSuccess });
  const keyboardOpen = useKeyboardOpen();
  const { title, subtitle, Form } = SCREENS[gate.mode];

  // The focused field goes to the top, so that the button below it is seen as well.
  useEffect(() => {
    if (keyboardOpen) document.activeElement?.scrollIntoView();
  }, [keyboardOpen]);

  return (
    <main
      className={classes(entrance.window, styles.room)}
      data-keyboard={keyboardOpen || undefined}
      onFocus={({ target }) => keyboardOpen && target.matches('input, textarea') && target.scrollIntoView()}
    >
      <div className={classes(entrance.column, styles.gate)}>
        <header className={styles.head}>
          <img src="./logo-mark.png" alt="" width={52} height={52} />
          <h1 className={entrance.title}>{t(title)}</h1>
          <p className={entrance.lead}>{t(subtitle)}</p>
        </header>
        {gate.notice && (
          <div className={styles.banner}>
            <Banner tone="success">{gate.notice}</Banner>
          </div>
        )}
        {gate.error && (
          <div className={styles.banner} ref={(banner) => banner?.scrollIntoView({ block: 'nearest' })}>
            <Banner tone="danger">{gate.error}</Banner>
          </div>
        )}
        <Form key={gate.mode} gate={gate} />
      </div>
      {(gate.mode !== 'create_account' || gate.quorIdAvailable) && children}
      {gate.showScanner && (
        <QrScannerModal onScan={gate.handleScanPayload} onClose={() => gate.change({ showScanner: false })} />
      )}
    </main>
  );
}

/** Less would be the browser's own bars. */
const LEAST_KEYBOARD_PX = 120;

/** The keyboard is taken for open when it hides much of the window that there was at first. */
function useKeyboardOpen(): boolean {
  const [isOpen, setIsOpen] = useState(false);
  useEffect(() => {
    const { visualViewport: seen } = window;
    // It may have been open already when the gate came.
    const fullHeight = Math.max(innerHeight, (screen.height || 0) * 0.7);
    const follow = () => setIsOpen(fullHeight - (seen?.height ?? innerHeight) > LEAST_KEYBOARD_PX);
    addEventListener('resize', follow);
    seen?.addEventListener('resize', follow);
    return () => {
      removeEventListener('resize', follow);
      seen?.removeEventListener('resize', follow);
    };
  }, []);
  return isOpen;
}
