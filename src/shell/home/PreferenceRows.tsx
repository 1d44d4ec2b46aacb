/*
 * Settings rows that are each bound to one device setting. `useDeviceSetting` supplies both the
 * current value and its setter, so the rows take no props and keep no state of their own. Text
 * size is a choice between three values, while message sound and screen protection are switches.
 */
import { ALargeSmall, ScanEye, Volume2, VolumeX } from 'lucide-react';
import { Haptics } from '../../device/haptics';
import { playMessageSound } from '../../device/messageSound';
import { useDeviceSetting } from '../../device/useDeviceSetting';
import { useT } from '../../foundation/LocaleProvider';
import { SegmentedControl, SettingsRow } from '../../ui';
import styles from './PreferenceRows.module.css';

/**
 * The setting holds the short values `sm`, `md` and `lg`. Only the labels are translated, so a
 * change of language leaves the choice as it is.
 */
export function TextSizeRow() {
  const t = useT();
  const [size, setSize] = useDeviceSetting('chatFont');
  return (
    <SettingsRow icon={<ALargeSmall size={20} />} title={t('profile.fontSize')} text={t('profile.fontIntro')}>
      <p className={styles.preview}>{t('profile.fontPreview')}</p>
      <SegmentedControl
        label={t('profile.fontSize')}
        options={[
          { value: 'sm', label: t('profile.fontSm') },
          { value: 'md', label: t('profile.fontMd') },
          { value: 'lg', label: t('profile.fontLg') },
        ]}
        value={size}
        onChange={setSize}
      />
    </SettingsRow>
  );
}

export function MessageSoundRow() {
  const t = useT();
  const [isOn, setOn] = useDeviceSetting('messageSound');
  // A change gives one kind of feedback: the sound itself when it goes on, a light tap when it
  // goes off.
  function change(next: boolean) {
    setOn(next);
    // Whoever switches it on hears what it is.
    if (next) playMessageSound();
    else Haptics.light();
  }
  return (
    <SettingsRow
      icon={isOn ? <Volume2 size={20} /> : <VolumeX size={20} />}
      title={t('profile.inAppSound')}
      text={t(isOn ? 'profile.inAppSoundOn' : 'profile.inAppSoundOff')}
      toggle={{ checked: isOn, onChange: change }}
    />
  );
}

export function ScreenProtectionRow() {
  const t = useT();
  const [isOn, setOn] = useDeviceSetting('screenProtection');
  // Unlike the sound row, this one gives the same tap in both directions.
  function change(next: boolean) {
    Haptics.light();
    setOn(next);
  }
  return (
    <SettingsRow
      icon={<ScanEye size={20} />}
      title={t('profile.screenProtection')}
      toggle={{ checked: isOn, onChange: change }}
    />
  );
}
