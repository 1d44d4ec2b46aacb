import { ScanEye, ShieldAlert } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useDeviceSetting } from '../../device/useDeviceSetting';
import { useServices, useStore } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { Button, SettingsRow, SettingsSection, TextField } from '../../ui';
import { leaveDevice } from '../actions/leaveDevice';
import styles from './AdvancedSection.module.css';

const isConfirmation = (typed: string) => /^(reset|clear|清空|确认清除)$/i.test(typed.trim());

export function AdvancedSection({ children }: { children?: ReactNode }) {
  const t = useT();
  return (
    <SettingsSection id="danger" icon={<ShieldAlert size={20} />} title={t('me.advanced')}>
      {children}
      <ScreenProtectionRow />
      <EraseEverything />
    </SettingsSection>
  );
}

function ScreenProtectionRow() {
  const t = useT();
  const [isOn, setOn] = useDeviceSetting('screenProtection');
  function change(next: boolean) {
    Haptics.light();
    setOn(next);
  }
  return (
    <SettingsRow
      icon={<ScanEye size={20} />}
      title={t('profile.screenProtection')}
      text={t(isOn ? 'common.enabled' : 'common.disabled')}
      toggle={{ checked: isOn, onChange: change }}
    />
  );
}

function EraseEverything() {
  const t = useT();
  const store = useStore();
  const services = useServices();
  const [typed, setTyped] = useState('');

  async function erase() {
    const text = await services.unheard.warning();
    const question = { title: t('profile.wipeAll'), text, confirmLabel: t('profile.wipeAll'), danger: true };
    if (!text || (await services.overlays.confirm(question)))
      await leaveDevice({ store, services }, { wipeVault: true });
  }

  return (
    <div className={styles.danger}>
      <p>{t('profile.dangerWarning')}</p>
      <TextField
        label={t('profile.wipeConfirmPh')}
        hideLabel
        placeholder={t('profile.wipeConfirmPh')}
        autoComplete="off"
        autoCapitalize="characters"
        spellCheck={false}
        value={typed}
        onChange={setTyped}
      />
      <Button variant="danger" disabled={!isConfirmation(typed)} onClick={() => void erase()}>
        {t('profile.wipeAll')}
      </Button>
    </div>
  );
}
