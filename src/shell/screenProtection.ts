/**
 * Keeps the app from being looked at or copied by the way, if the user wants it so. The phone's shell leaves its window out of
 * screenshots and recordings. A browser can only blur the page while another window is in front, and print nothing of it.
 */
import { deviceSettings } from '../device/deviceSettings';
import { type NativeBridge, nativeBridge } from '../device/nativeBridge';
import './screenProtection.css';

const setting = deviceSettings.screenProtection;

/** From now on, as the user chooses. Returns the undo. */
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
