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

/** The texts of the sign-in screen. Pass them to `addTexts` before it is drawn. */
export const gateScreenTexts = { gate: gateTexts, vault: vaultTexts };

type Screen = { title: TextKey; subtitle: TextKey; Form: ComponentType<GateFormProps> };
const create = { title: 'vault.titleCreate', subtitle: 'vault.subtitleCreate' } as const;
const SIGN_IN_SCREENS: Record<GateMode, Screen> = {
  unlock: { title: 'vault.titleUnlock', subtitle: 'vault.subtitleUnlock', Form: VaultUnlockForm },
  create_account: { ...create, Form: QuorIdStepForm },
  create_pwd: { ...create, Form: CreatePasswordForm },
  restore: { title: 'vault.titleRestore', subtitle: 'vault.subtitleRestore', Form: VaultRestoreForm },
};

type Props = {
  /** Called once, when the user has opened, created or restored an account. The parent component then removes the sign-in screen. */
  onSuccess(data: VaultData): void;
  /**
   * A component that preloads the next screen. While a new user chooses a handle, it is drawn only after the app has checked whether the
   * handle is free. Otherwise the download would delay this check.
   */
  children?: ReactNode;
};

/** The sign-in screen: opens the account of this device, creates a new one, or restores one. */
export function VaultGate({ onSuccess, children }: Props) {
  const t = useT();
  const gate = useVaultGate({ onSuccess });
  const keyboardOpen = useKeyboardOpen();
  const { title, subtitle, Form } = SIGN_IN_SCREENS[gate.mode];

  // Scroll the focused field to the top when the keyboard opens, so that the button below it stays visible.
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

/** If the visible part of the window shrinks by less than this, the browser has shown its own toolbars and not the keyboard. */
const MIN_ON_SCREEN_KEYBOARD_HEIGHT_PX = 120;

/** Whether the on-screen keyboard is open. Browsers do not tell, but the visible part of the window gets smaller. */
function useKeyboardOpen(): boolean {
  const [isOpen, setIsOpen] = useState(false);
  useEffect(() => {
    const { visualViewport: seen } = window;
    // The keyboard may have been open before this screen appeared. So the window's full height is also estimated from that of the display.
    const fullHeight = Math.max(innerHeight, (screen.height || 0) * 0.7);
    const follow = () => setIsOpen(fullHeight - (seen?.height ?? innerHeight) > MIN_ON_SCREEN_KEYBOARD_HEIGHT_PX);
    addEventListener('resize', follow);
    seen?.addEventListener('resize', follow);
    return () => {
      removeEventListener('resize', follow);
      seen?.removeEventListener('resize', follow);
    };
  }, []);
  return isOpen;
}
