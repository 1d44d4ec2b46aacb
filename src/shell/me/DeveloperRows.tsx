import { Landmark } from 'lucide-react';
import { type ReactNode, useRef, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useDeviceSetting } from '../../device/useDeviceSetting';
import { useServices } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { versionCheck } from '../../install/versionCheck';
import { BUILD_VERSION_INFO } from '../../install/versionRecord';
import { Button, Section, SettingsRow } from '../../ui';
import styles from './DeveloperRows.module.css';

const TAPS_TO_TOGGLE_DEVELOPER_MODE = 5;
const DEVELOPER_MODE_TOAST_DURATION_MS = 3_000;
const APP_UPDATE_CHECK_TOAST_DURATION_MS = 3_500;
const { version } = BUILD_VERSION_INFO;

export function DeveloperRows({ children }: { children?: ReactNode }) {
  const t = useT();
  const [isOn] = useDeviceSetting('geekMode');
  if (!isOn) return null;
  return (
    <Section>
      {children}
      <SettingsRow
        icon={<Landmark size={20} />}
        title={t('me.adminConsole')}
        text={t('me.adminConsoleNone')}
        chevron={false}
        onPress={Haptics.light}
      />
    </Section>
  );
}

/** Shows the app's version. Five taps on it switch the developer mode on or off. */
export function VersionFooter() {
  const t = useT();
  const { toast } = useServices();
  const [isGeek, setGeek] = useDeviceSetting('geekMode');
  const taps = useRef(0);
  const [isChecking, setChecking] = useState(false);

  function tap() {
    taps.current += 1;
    if (taps.current < TAPS_TO_TOGGLE_DEVELOPER_MODE) return Haptics.light();
    taps.current = 0;
    Haptics.medium();
    setGeek(!isGeek);
    toast(t(isGeek ? 'me.geekOff' : 'me.geekOn'), DEVELOPER_MODE_TOAST_DURATION_MS);
  }

  async function findUpdate(): Promise<string> {
    const update = await versionCheck.checkUpdate(true, true);
    if (update) {
      // Show the card about this update even if the user has closed it before, because now they have asked for updates.
      versionCheck.resetDismissed();
      return t('me.updateFound', { version: update.version });
    }
    const why = versionCheck.getLastCheckError();
    return why ? t('me.checkFailed', { why }) : t('me.upToDate', { version });
  }

  async function checkUpdate() {
    Haptics.light();
    setChecking(true);
    toast(t('me.checkingNewest'), APP_UPDATE_CHECK_TOAST_DURATION_MS);
    toast(await findUpdate().catch(() => t('me.checkFailedNetwork')), APP_UPDATE_CHECK_TOAST_DURATION_MS);
    setChecking(false);
  }

  return (
    <div className={styles.footer}>
      <button type="button" onClick={tap}>
        Halvex Vell v{version}
      </button>
      <Button small busy={isChecking && t('me.checking')} onClick={() => void checkUpdate()}>
        {t('me.checkUpdate')}
      </Button>
    </div>
  );
}
