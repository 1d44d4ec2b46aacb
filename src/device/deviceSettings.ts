/**
 * Everything that the user can choose for this device. A new switch is a new line here; the table of persisted names says
 * whether signing out clears it. Screens read and change it by `useDeviceSetting`. What it does is the business of its owner, who
 * subscribes.
 */
import { createDeviceSetting } from './deviceSetting';
import type { LocalKey } from './persistedNames';

/** The first one holds until the user chooses, unless `initial` says otherwise. */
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

/** Chinese for any Chinese or none, English for every other. */
const browserLocale = () => (/^zh/i.test(globalThis.navigator?.language || 'zh') ? 'zh' : 'en');

export type AppLockRecord = { v: 1 | 2; salt: string; hash: string };

const isHex = (value: unknown, digits: number): value is string =>
  typeof value === 'string' && value.length === digits && /^[0-9a-f]+$/.test(value);

function readAppLock(json: string): AppLockRecord | undefined {
  const { v, salt, hash } = JSON.parse(json);
  return (v === 1 || v === 2) && isHex(salt, 32) && isHex(hash, 64) ? { v, salt, hash } : undefined;
}

export const deviceSettings = {
  // Before the app has loaded, `public/boot-i18n.js` reads these two by itself.
  theme: oneOf('hv_theme_mode', ['dark', 'light', 'system']),
  locale: oneOf('halvex_locale_v1', ['zh', 'en'], browserLocale),
  /** The user has seen the introduction. Any stored text says so. */
  isWelcomed: createDeviceSetting<boolean>('halvex_onboarding_done', {
    read: Boolean,
    write: (isWelcomed) => (isWelcomed ? 'true' : ''),
    initial: () => false,
  }),
  /** Who may see that the user is online. */
  presenceMode: oneOf('halvex_presence_v1', ['mutual', 'fuzzy', 'hidden']),
  /** The PIN that covers the screen, hashed; null while there is none. */
  appLock: createDeviceSetting<AppLockRecord | null>('halvex_app_lock_v1', {
    read: readAppLock,
    write: JSON.stringify,
    initial: () => null,
  }),
  /** How much a locked screen shows of what arrives. */
  notificationPrivacy: oneOf('halvex_notification_privacy_mode_v1', ['hide_content', 'full', 'stealth']),
  /** The phone's background service is wanted. */
  keepAlive: onOff('halvex_keep_alive_enabled_v1', true),
  /** A sound for messages that arrive while the app is open. */
  messageSound: onOff('halvex_msg_sound_v1', true),
  /** The size of the texts in chats, and what lies behind them. */
  chatFont: oneOf('halvex_chat_font_v1', ['md', 'sm', 'lg']),
  chatWallpaper: oneOf('halvex_chat_wallpaper_v1', ['default', 'dusk', 'slate', 'mist', 'dots']),
  /** Keeps the app out of screenshots and off paper, as far as the device can. */
  screenProtection: onOff('halvex_screen_protection_enabled_v1', false, ['false', 'true']),
  /** The Me tab also shows what is there for developers. It guards nothing. */
  geekMode: onOff('halvex_geek_mode', false, ['false', 'true']),
};

export type DeviceSettings = {
  [N in keyof typeof deviceSettings]: ReturnType<(typeof deviceSettings)[N]['get']>;
};
