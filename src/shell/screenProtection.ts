/**
 * Protects the screen from onlookers and screenshots, if the user wants that. On a phone, screenshots and recordings leave the app out.
 * A browser can only blur the page while another window is in front, and leave its content out of prints.
 */
import { deviceSettings } from '../device/deviceSettings';
import { type NativeBridge, nativeBridge } from '../device/nativeBridge';
import './screenProtection.css';

const setting = deviceSettings.screenProtection;

/** Applies the setting for screen protection now and after every change. Returns a function that stops this. */
export const followScreenProtection = (native: NativeBridge = nativeBridge): (() => void) =>
  native.isNative() ? protectWindow(native) : protectPage();

function protectWindow(native: NativeBridge) {
  const protect = (enabled: boolean) =>
    void native
      .call('KeepAlive', 'setScreenProtection', { enabled })
      .catch((error) => console.warn('[ScreenProtection] native FLAG_SECURE toggle failed:', error));
  if (setting.get()) protect(true);
  return setting.subscribe(protect);
}

function protectPage() {
  const { classList } = document.body;
  const blur = (isAway: boolean) => void classList.toggle('window-blurred', isAway && setting.get());
  const apply = () => {
    classList.toggle('quor-screen-protected', setting.get());
    blur(!document.hasFocus());
  };
  const leave = () => blur(true);
  const comeBack = () => blur(false);
  const follow = () => blur(document.hidden);
  addEventListener('blur', leave);
  addEventListener('focus', comeBack);
  document.addEventListener('visibilitychange', follow);
  apply();
  const stop = setting.subscribe(apply);
  return () => {
    removeEventListener('blur', leave);
    removeEventListener('focus', comeBack);
    document.removeEventListener('visibilitychange', follow);
    stop();
  };
}
