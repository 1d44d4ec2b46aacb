/**
 * All settings that the user can choose for this device. To add one, add it here and in `persistedNames`, which says whether signing out
 * deletes it. Screens use `useDeviceSetting`, and the code that a setting affects subscribes to it.
 */
import { createDeviceSetting } from './deviceSetting';
import type { LocalKey } from './persistedNames';

/** A setting with a fixed list of options. The first option is the initial value, unless `initial` names another one. */
const oneOf = <const T extends string>(key: LocalKey, options: readonly T[], initial = (): T => options[0]!) =>
  createDeviceSetting<T>(key, {
    read: (text) => options.find((option) => option === text),
    write: (value) => value,
    initial,
  });

const onOff = (key: LocalKey, initial: boolean, [off, on] = ['0', '1']) =>
  createDeviceSetting<boolean>(key, {
    read: (text) => (text === on ? true : text === off ? false : undefined),
    write: (isOn) => (isOn ? on! : off!),
    initial: () => initial,
  });

/** Chinese if the browser's language is Chinese or unknown, otherwise English. */
const browserLocale = () => (/^zh/i.test(globalThis.navigator?.language || 'zh') ? 'zh' : 'en');

export type AppLockRecord = { v: 1 | 2; salt: string; hash: string };

const isHex = (value: unknown, digits: number): value is string =>
  typeof value === 'string' && value.length === digits && /^[0-9a-f]+$/.test(value);

function readAppLock(json: string): AppLockRecord | undefined {
  const { v, salt, hash } = JSON.parse(json);
  return (v === 1 || v === 2) && isHex(salt, 32) && isHex(hash, 64) ? { v, salt, hash } : undefined;
}

export const deviceSettings = {
  // `public/boot-i18n.js` also reads the theme and the language from local storage, before the app has loaded.
  theme: oneOf('hv_theme_mode', ['dark', 'light', 'system']),
  locale: oneOf('halvex_locale_v1', ['zh', 'en'], browserLocale),
  /** Whether the user has seen the introduction to the app. Any stored text that is not empty means yes. */
  isWelcomed: createDeviceSetting<boolean>('halvex_onboarding_done', {
    read: Boolean,
    write: (isWelcomed) => (isWelcomed ? 'true' : ''),
    initial: () => false,
  }),
  /**
   * Whether friends see exactly when the user is online, see only roughly when, or see nothing. All devices of the account share this
   * choice.
   */
  presenceMode: oneOf('halvex_presence_v1', ['mutual', 'fuzzy', 'hidden']),
  /** The hashed PIN of the app lock; null if there is no lock. */
  appLock: createDeviceSetting<AppLockRecord | null>('halvex_app_lock_v1', {
    read: readAppLock,
    write: JSON.stringify,
    initial: () => null,
  }),
  /** How much of a message is shown in its notification. */
  notificationPrivacy: oneOf('halvex_notification_privacy_mode_v1', ['hide_content', 'full', 'stealth']),
  /** Whether the phone's background service should run. */
  keepAlive: onOff('halvex_keep_alive_enabled_v1', true),
  /** Whether messages that arrive while the app is open make a sound. */
  messageSound: onOff('halvex_msg_sound_v1', true),
  /** The text size and the background of chats. */
  chatFont: oneOf('halvex_chat_font_v1', ['md', 'sm', 'lg']),
  chatWallpaper: oneOf('halvex_chat_wallpaper_v1', ['default', 'dusk', 'slate', 'mist', 'dots']),
  /** Whether the app hides its content in screenshots and printouts, as far as the device allows this. */
  screenProtection: onOff('halvex_screen_protection_enabled_v1', false, ['false', 'true']),
  /** Whether the Me tab also shows tools for developers. This setting does not protect anything: every user can switch it on. */
  geekMode: onOff('halvex_geek_mode', false, ['false', 'true']),
};

export type DeviceSettings = {
  [N in keyof typeof deviceSettings]: ReturnType<(typeof deviceSettings)[N]['get']>;
};
