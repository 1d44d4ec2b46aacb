/** Applies the theme that the user has chosen. The root element carries it as attributes, which all styles follow. */
import { type DeviceSettings, deviceSettings } from '../device/deviceSettings';

const LIGHT_THEME_MEDIA_QUERY = '(prefers-color-scheme: light)';

type ThemeMode = DeviceSettings['theme'];
type Theme = Exclude<ThemeMode, 'system'>;

/** The page's background colours. Browsers and phones draw their own bars around the page in the same colour. */
const BACKGROUND_COLORS: Readonly<Record<Theme, string>> = { dark: '#0E1621', light: '#F4F7FA' };

/**
 * Applies theme, chat font and wallpaper, now and after every change. "system" follows the device's theme. Returns a function that stops
 * this.
 */
export function followTheme(): () => void {
  const device = matchMedia(LIGHT_THEME_MEDIA_QUERY);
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
    document.querySelector('meta[name="theme-color"]')?.setAttribute('content', BACKGROUND_COLORS[theme]);
  };
  apply();
  device.addEventListener('change', apply);
  const undo = [chosen, chatFont, chatWallpaper].map((setting) => setting.subscribe(apply));
  return () => {
    device.removeEventListener('change', apply);
    for (const stop of undo) stop();
  };
}
