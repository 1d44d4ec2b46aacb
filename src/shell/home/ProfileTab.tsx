/*
 * Builds the tab with the user's own card and settings, in sections from identity to signing out.
 * The exported function binds the rows that features contribute and returns a component without
 * props, so the rows must be at hand before the tab is first drawn. Presence and theme are kept as
 * device settings, the language goes through the locale provider, and the nickname is read from
 * the store and changed by an action. Signing out is the longest path: a question, a mark in the
 * store, the wipe, and then either a window event or a message about the failure.
 */
import { Eye, Languages, LogOut, Palette, Pencil } from 'lucide-react';
import { Haptics } from '../../device/haptics';
import { useDeviceSetting } from '../../device/useDeviceSetting';
import { useApp, useServices, useStore } from '../../foundation/app';
import { displayNickname } from '../../foundation/displayNames';
import type { MeRows } from '../../foundation/features';
import { useLocale, useT } from '../../foundation/LocaleProvider';
import { dispatchWindowEvent } from '../../foundation/windowEvents';
import { selectWaiting } from '../../messaging/selectWaiting';
import { NotificationsRow } from '../../notifications/NotificationsRow';
import { Section, SegmentedControl, SettingsRow } from '../../ui';
import { changeNickname } from '../actions/changeNickname';
import { MyCardPanel } from '../friends/MyCardPanel';
import { BlockedPeopleRow } from './BlockedPeopleRow';
import { MessageSoundRow, ScreenProtectionRow, TextSizeRow } from './PreferenceRows';
import styles from './ProfileTab.module.css';
import { TabScreen } from './TabScreen';

/** The user: how others see them, and how the app looks and keeps its secrets. */
export const profileTab = (rows: MeRows) => () => <ProfileTab rows={rows} />;

/**
 * `rows` maps names to components. A name serves as the React key, and the order of the object's
 * entries is the order on the screen, ahead of the app's own rows in that section.
 */
function ProfileTab({ rows }: { rows: MeRows }) {
  const t = useT();
  return (
    <TabScreen title={t('tabs.profile')} cards>
      <div className={styles.card}>
        <MyCardPanel />
      </div>
      <Section>
        <NicknameRow />
        <PresenceRow />
      </Section>
      <Section>
        <LanguageRow />
        <ThemeRow />
        <TextSizeRow />
        <NotificationsRow />
        <MessageSoundRow />
      </Section>
      <Section>
        {Object.entries(rows).map(([name, Row]) => (
          <Row key={name} />
        ))}
        <ScreenProtectionRow />
        <BlockedPeopleRow />
      </Section>
      <Section>
        <SignOutRow />
      </Section>
    </TabScreen>
  );
}

function NicknameRow() {
  const t = useT();
  const store = useStore();
  const services = useServices();
  // Without an identity in the store, the nickname is an empty string, which `displayNickname`
  // then turns into what the row shows.
  const nickname = useApp((state) => state.myIdentity?.nickname ?? '');

  async function change() {
    const title = t('profile.nickname');
    const initial = displayNickname(nickname);
    const options = { title, initial, placeholder: t('profile.nicknamePh'), confirmLabel: t('common.save') };
    const typed = await services.overlays.prompt(options);
    // Null means that no name was given. The typed name is compared with the displayed one, not
    // the stored one: if the row shows a substitute for a missing nickname, confirming it
    // untouched does not save the substitute as a name.
    if (typed !== null && typed !== initial) await changeNickname({ store, services }, typed);
  }

  return (
    <SettingsRow
      icon={<Pencil size={20} />}
      title={t('profile.nickname')}
      value={displayNickname(nickname)}
      onPress={() => void change()}
    />
  );
}

/**
 * The keys are the values of the `presenceMode` setting. A mode added to the options below needs
 * its hint here too.
 */
const PRESENCE_HINTS = {
  mutual: 'profile.presenceMutualHint',
  fuzzy: 'profile.presenceFuzzyHint',
  hidden: 'profile.presenceHiddenHint',
} as const;

function PresenceRow() {
  const t = useT();
  const [mode, setMode] = useDeviceSetting('presenceMode');
  return (
    <SettingsRow icon={<Eye size={20} />} title={t('profile.presence')} text={t(PRESENCE_HINTS[mode])}>
      <SegmentedControl
        label={t('profile.presence')}
        options={[
          { value: 'mutual', label: t('profile.presenceMutual') },
          { value: 'fuzzy', label: t('profile.presenceFuzzy') },
          { value: 'hidden', label: t('profile.presenceHidden') },
        ]}
        value={mode}
        onChange={setMode}
      />
    </SettingsRow>
  );
}

function LanguageRow() {
  // `t` and the locale come from the same hook, so the labels and the selected option change
  // together.
  const { locale, setLocale, t } = useLocale();
  return (
    <SettingsRow icon={<Languages size={20} />} title={t('lang.title')}>
      <SegmentedControl
        label={t('lang.title')}
        options={[
          { value: 'zh', label: t('lang.zh') },
          { value: 'en', label: t('lang.en') },
        ]}
        value={locale}
        onChange={setLocale}
      />
    </SettingsRow>
  );
}

function ThemeRow() {
  const t = useT();
  // `system` is stored as a choice of its own and is not resolved to light or dark here.
  const [mode, setMode] = useDeviceSetting('theme');
  return (
    <SettingsRow icon={<Palette size={20} />} title={t('profile.theme')}>
      <SegmentedControl
        label={t('profile.theme')}
        options={[
          { value: 'light', label: t('profile.themeLight') },
          { value: 'dark', label: t('profile.themeDark') },
          { value: 'system', label: t('profile.themeSystem') },
        ]}
        value={mode}
        onChange={setMode}
      />
    </SettingsRow>
  );
}

function SignOutRow() {
  const t = useT();
  const store = useStore();
  const services = useServices();

  async function signOut() {
    // Read from the store at the moment of the press, so the question shows the current count
    // without the row subscribing to it.
    const n = selectWaiting(store.get());
    // With nothing waiting, `n` is 0 and the filter drops it, which leaves the first sentence
    // alone. With `n` = 2, the sentence about 2 waiting items follows after a space.
    const text = [t('profile.signOutText'), n && t('profile.signOutWaiting', { n })].filter(Boolean).join(' ');
    const question = { title: t('profile.signOutTitle'), text, confirmLabel: t('common.logout'), danger: true };
    // Up to here nothing has changed, so declining needs no cleanup.
    if (!(await services.overlays.confirm(question))) return;
    Haptics.warning();
    // Set before the wipe starts, so that whatever reads `leaving` can react while the wipe runs.
    store.set('leaving', 'clearing');
    // Without a session, the wipe gets no crypto client. On success the function ends here and
    // `leaving` stays at `clearing`.
    if (await services.signOutWipe({ cryptoClient: services.session?.crypto }))
      return dispatchWindowEvent('halvex:account:ended');
    // Reached when the wipe reports failure: the mark is taken back, and the user is told.
    store.set('leaving', null);
    services.toast(t('profile.signOutFailed'), 10_000);
  }

  return <SettingsRow icon={<LogOut size={20} />} title={t('common.logout')} danger onPress={() => void signOut()} />;
}
