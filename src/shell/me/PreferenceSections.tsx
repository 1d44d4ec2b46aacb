import { ALargeSmall, Eye, Languages, Palette } from 'lucide-react';
import { Haptics } from '../../device/haptics';
import { useDeviceSetting } from '../../device/useDeviceSetting';
import { useLocale, useT } from '../../foundation/LocaleProvider';
import { SegmentedControl, type SegmentedControlProps, SettingsSection, type SettingsSectionProps } from '../../ui';
import styles from './PreferenceSections.module.css';

type Props<T extends string> = Omit<SettingsSectionProps, 'title' | 'value'> &
  Pick<SegmentedControlProps<T>, 'options' | 'value' | 'onChange'> & { title: string };

/** A section of the settings in which the user chooses one of several options. The row of the section shows the chosen one. */
function Choice<T extends string>({ options, value, onChange, title, children, ...section }: Props<T>) {
  function choose(next: T) {
    Haptics.light();
    onChange(next);
  }
  const chosen = options.find((option) => option.value === value);
  return (
    <SettingsSection {...section} title={title} value={chosen?.label}>
      {children}
      <SegmentedControl label={title} options={options} value={value} onChange={choose} />
    </SettingsSection>
  );
}

export function ThemeSection() {
  const t = useT();
  const [theme, setTheme] = useDeviceSetting('theme');
  return (
    <Choice
      id="theme"
      icon={<Palette size={20} />}
      title={t('profile.theme')}
      intro={t('profile.themeIntro')}
      options={[
        { value: 'dark', label: t('profile.themeDark') },
        { value: 'light', label: t('profile.themeLight') },
        { value: 'system', label: t('profile.themeSystem') },
      ]}
      value={theme}
      onChange={setTheme}
    />
  );
}

export function FontSection() {
  const t = useT();
  const [size, setSize] = useDeviceSetting('chatFont');
  return (
    <Choice
      id="font"
      icon={<ALargeSmall size={20} />}
      title={t('profile.fontSize')}
      intro={t('profile.fontIntro')}
      options={[
        { value: 'sm', label: t('profile.fontSm') },
        { value: 'md', label: t('profile.fontMd') },
        { value: 'lg', label: t('profile.fontLg') },
      ]}
      value={size}
      onChange={setSize}
    >
      <div className={styles.preview}>{t('profile.fontPreview')}</div>
    </Choice>
  );
}

export function PresenceSection() {
  const t = useT();
  const [mode, setMode] = useDeviceSetting('presenceMode');
  return (
    <Choice
      id="presence"
      icon={<Eye size={20} />}
      title={t('profile.presence')}
      intro={t('profile.presenceIntro')}
      options={[
        { value: 'mutual', label: t('profile.presenceMutual'), hint: t('profile.presenceMutualHint') },
        { value: 'fuzzy', label: t('profile.presenceFuzzy'), hint: t('profile.presenceFuzzyHint') },
        { value: 'hidden', label: t('profile.presenceHidden'), hint: t('profile.presenceHiddenHint') },
      ]}
      value={mode}
      onChange={setMode}
    />
  );
}

export function LanguageSection() {
  const { locale, setLocale, t } = useLocale();
  return (
    <Choice
      id="language"
      icon={<Languages size={20} />}
      title={t('lang.title')}
      intro={t('lang.hint')}
      options={[
        { value: 'zh', label: t('lang.zh') },
        { value: 'en', label: t('lang.en') },
      ]}
      value={locale}
      onChange={setLocale}
    />
  );
}
