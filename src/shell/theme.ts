/** How the app looks, as the user chose it: the root element carries it, and all styles follow. */
import { type DeviceSettings, deviceSettings } from '../device/deviceSettings';

const LIGHT_SCHEME = '(prefers-color-scheme: light)';

type ThemeMode = DeviceSettings['theme'];
type Theme = Exclude<ThemeMode, 'system'>;

/** What the browser and the phone draw around the page has the colour of its ground. */
const GROUND: Readonly<Record<Theme, string>> = { dark: '#0E1621', light: '#F4F7FA' };

/** Light or dark, and the look of chats, now and after every change. In mode "system" the device's own theme counts. Returns the undo. */
export function followTheme(): () => void {
  const device = matchMedia(LIGHT_SCHEME);
  const { theme: chosen, chatFont, chatWallpaper } = deviceSettings;
  const apply = () => {
    const mode = chosen.get();
    const theme = mode !== 'system' ? mode : device.matches ? 'light' : 'dark';
    Object.assign(document.documentElement.dataset, {
      theme,
      themeMode: mode,
      chatFont: chatFont.get(),
      chatWallpaper: chatWallpaper.get(),
    });
    document.querySelector('meta[name="theme-color"]')?.setAttribute('content', GROUND[theme]);
  };
  apply();
  device.addEventListener('change', apply);
  const undo = [chosen, chatFont, chatWallpaper].map((setting) => setting.subscribe(apply));
  return () => {
    device.removeEventListener('change', apply);
    for (const stop of undo) stop();
  };
}
