/** Light or dark: chosen by the user, and carried by the root element, from which every colour follows. */
import { type DeviceSettings, deviceSettings } from '../device/deviceSettings';

const LIGHT_SCHEME = '(prefers-color-scheme: light)';

type ThemeMode = DeviceSettings['theme'];
type Theme = Exclude<ThemeMode, 'system'>;

/** What the browser and the phone draw around the page has the colour of its ground. */
const GROUND: Readonly<Record<Theme, string>> = { dark: '#0E1621', light: '#F4F7FA' };

/** Draws the page in the chosen theme, now and after every change; in mode "system" the device's own counts. Returns the undo. */
export function followTheme(): () => void {
  const device = matchMedia(LIGHT_SCHEME);
  const apply = () => {
    const mode = deviceSettings.theme.get();
    const theme = mode !== 'system' ? mode : device.matches ? 'light' : 'dark';
    document.documentElement.dataset.theme = theme;
    document.documentElement.dataset.themeMode = mode;
    document.querySelector('meta[name="theme-color"]')?.setAttribute('content', GROUND[theme]);
  };
  apply();
  device.addEventListener('change', apply);
  const stop = deviceSettings.theme.subscribe(apply);
  return () => {
    device.removeEventListener('change', apply);
    stop();
  };
}
