/*
 * Unlocks a stored vault by password, by biometric prompt or through the gateway, with `gate`
 * holding the state and doing the work. The form's submit and the buttons all call handlers on
 * `gate`, and the busy flag and the wrong-password flag come back from it to decide what is shown.
 * The component itself adds just the automatic biometric prompt, which is asked at most once per
 * mount.
 */
import { CloudCheck, Fingerprint, LockKeyholeOpen, ScanLine } from 'lucide-react';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useServices } from '../foundation/app';
import { useT } from '../foundation/LocaleProvider';
import { Button, classes, IconButton, Tag } from '../ui';
import { isBiometricUnlockEnabled } from '../vault/appLock';
import entrance from './entrance.module.css';
import { GateCard } from './GateCard';
import { GateForm, type GateFormProps, GateLinks } from './GateForm';
import { GatePassword } from './GatePassword';
import styles from './VaultGate.module.css';

/**
 * The wait also serves as the window in which the automatic prompt can still be cancelled by the
 * effect's cleanup.
 */
const BIOMETRIC_PROMPT_DELAY_MS = 400;

export function VaultUnlockForm({ gate }: GateFormProps) {
  const t = useT();
  const { accountVault } = useServices();
  // The hints may be missing. The account card is then left out and the hidden username field is
  // empty, but the password can still be entered.
  const { vaultHints: account, isLoading } = gate;
  // The initializer runs on mount alone, so a later change of the setting or the bridge does not
  // show or hide the button while this form stays open.
  const [biometricReady] = useState(() => isBiometricUnlockEnabled() && accountVault.hasBiometricBridge());

  // Ask once for the fingerprint or face, without waiting for a tap, unless the user has begun to type the password.
  const hasPrompted = useRef(false);
  // As an effect event, this calls the handler of the latest `gate` when the timer fires, not the
  // one from the render that started the timer.
  const prompt = useEffectEvent(() => void gate.handleBiometricUnlock());
  useEffect(() => {
    if (!biometricReady || hasPrompted.current) return;
    // Set before the timer starts, not when it fires. If `gate` becomes a different object after
    // 200 ms, the cleanup clears the timer and the rerun stops at this flag, so no automatic
    // prompt follows. Setting it inside the timer would restart the wait instead.
    hasPrompted.current = true;
    const timer = setTimeout(prompt, BIOMETRIC_PROMPT_DELAY_MS);
    return () => clearTimeout(timer);
  }, [biometricReady, gate]);

  return (
    <GateForm onSubmit={gate.handleUnlock}>
      {account && (
        <GateCard
          emoji="⚡"
          title={
            <>
              @{account.quorId}
              {account.nickname !== account.quorId && <span> ({account.nickname})</span>}
            </>
          }
          text={account.evmAddress && <code>{account.evmAddress}</code>}
          side={<Tag tone="success">{t('profile.storageProtected')}</Tag>}
        />
      )}
      {/* Password managers read the handle from this hidden field. */}
      <input hidden readOnly autoComplete="username" value={account?.quorId ?? ''} />
      <GatePassword
        gate={gate}
        label={t('vault.passwordLabel')}
        placeholder={t('vault.passwordPlaceholder')}
        autoComplete="current-password"
        autoFocus
      />
      <div className={styles.actions}>
        {biometricReady && (
          <IconButton
            label={t('wallet.bioPrompt')}
            variant="filled"
            disabled={isLoading}
            onClick={gate.handleBiometricUnlock}
          >
            <Fingerprint size={24} />
          </IconButton>
        )}
        <Button
          submit
          variant="primary"
          wide
          icon={<LockKeyholeOpen size={18} />}
          busy={isLoading && t('vault.unlockDecrypting')}
        >
          {t('vault.unlockLoginBtn')}
        </Button>
      </div>
      {gate.isWrongPassword && account?.evmAddress && (
        <Button wide icon={<CloudCheck size={18} />} onClick={gate.handleUnlockByGateway}>
          {t('gate.changedElsewhere')}
        </Button>
      )}
      <button type="button" className={classes(entrance.link, styles.forgot)} onClick={gate.handleForgotPassword}>
        {t('gate.forgotPassword')}
      </button>
      <Button wide icon={<ScanLine size={18} />} onClick={gate.openScanner}>
        {t('vault.scanMigrateBtn')}
      </Button>
      <GateLinks
        links={[
          [t('vault.switchAccountOrRestore'), () => gate.switchTo('restore')],
          [t('vault.createNewAccount'), gate.switchToCreate],
        ]}
      />
    </GateForm>
  );
}
