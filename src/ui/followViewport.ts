/** Tells the styles how much of the page is visible, so that the app fills exactly that part. */
import { isNativeShell } from '../device/nativeBridge';

/** If less than this is covered, the browser's own bars cover it, and not a keyboard. */
const MIN_KEYBOARD_HEIGHT_PX = 100;
/** Whether a height can be that of an iPhone's status bar. */
const isStatusBar = (px: number) => px >= 20 && px <= 140;

const MEASURE_DELAY_AFTER_ROTATION_MS = 120;
const MEASURE_DELAY_AFTER_KEYBOARD_MS = 150;

type Page = Pick<
  Window,
  | 'innerHeight'
  | 'innerWidth'
  | 'scrollX'
  | 'scrollY'
  | 'scrollTo'
  | 'matchMedia'
  | 'visualViewport'
  | 'document'
  | 'screen'
  | 'navigator'
  | 'addEventListener'
  | 'removeEventListener'
>;

/** Whether the app was opened from the home screen of an iPhone or iPad. New iPads call themselves Macs, but Macs have no touch screen. */
function isOnIosHomeScreen(page: Page): boolean {
  const { userAgent, platform, maxTouchPoints, standalone } = page.navigator as Navigator & { standalone?: boolean };
  const isIos = /iphone|ipad|ipod/i.test(userAgent) || (platform === 'MacIntel' && maxTouchPoints > 1);
  return isIos && (standalone === true || page.matchMedia('(display-mode: standalone)').matches);
}

/**
 * Tells the styles which part of the page is visible on iPhones. There, the keyboard covers the page and pushes its top out of view. And an
 * app that was opened from the home screen reaches under the status bar, but its window reports a height without that bar. On devices where
 * the page shrinks by itself, this sets nothing.
 */
export function followViewport(page: Page = window): () => void {
  const root = page.document.documentElement;
  const { style } = root;
  const seen = page.visualViewport;
  const isOnHomeScreen = !isNativeShell() && isOnIosHomeScreen(page);
  /** The height of the status bar. It cannot be measured while the keyboard is open, so the last value is kept. */
  let statusBar = 0;
  /** The real height of the page, if the window reports a wrong one; otherwise null. */
  let pageHeight: number | null = null;

  const set = (name: string, px: number | null) =>
    px ? style.setProperty(name, `${px}px`) : style.removeProperty(name);

  function followStatusBar() {
    const { innerHeight, innerWidth, screen } = page;
    const sides = [screen.height, screen.width];
    const screenHeight = innerHeight >= innerWidth ? Math.max(...sides) : Math.min(...sides);
    const missing = Math.round(screenHeight - innerHeight);
    const isEditing = /^(INPUT|TEXTAREA|SELECT)$/.test(page.document.activeElement?.tagName ?? '');
    if (isStatusBar(missing) && !isEditing) statusBar = missing;
    if (missing <= 0) pageHeight = null;
    else if (statusBar && !isEditing) pageHeight = screenHeight;
    set('--app-height', pageHeight);
    set('--ios-standalone-top', statusBar);
  }

  function followKeyboard() {
    if (!seen) return;
    const isMagnified = seen.scale > 1.01;
    root.toggleAttribute('data-magnified', isMagnified);
    const covered = (pageHeight ?? page.innerHeight) - seen.height;
    // When the user has zoomed in, less of the page is visible, too, but no keyboard covers it.
    const isCovered = covered >= MIN_KEYBOARD_HEIGHT_PX && !isMagnified;
    set('--seen-top', isCovered ? seen.offsetTop : null);
    set('--seen-bottom', isCovered ? covered - seen.offsetTop : null);
  }

  function follow() {
    if (isOnHomeScreen) followStatusBar();
    followKeyboard();
  }
  /** To show a text field, browsers scroll even a page that has nothing to scroll, and never scroll it back. */
  function settle() {
    if (page.scrollX || page.scrollY) page.scrollTo(0, 0);
    follow();
  }
  let timer: ReturnType<typeof setTimeout> | undefined;
  const settleAfter = (ms: number) => () => {
    clearTimeout(timer);
    timer = setTimeout(settle, ms);
  };
  const events = {
    resize: settle,
    orientationchange: settleAfter(MEASURE_DELAY_AFTER_ROTATION_MS),
    focusout: settleAfter(MEASURE_DELAY_AFTER_KEYBOARD_MS),
  };

  if (isNativeShell()) {
    root.classList.add('hv-native-shell');
    style.setProperty('--app-height', '100%');
  }
  follow();
  for (const [name, listener] of Object.entries(events)) page.addEventListener(name, listener);
  seen?.addEventListener('resize', follow);
  seen?.addEventListener('scroll', follow);
  return () => {
    clearTimeout(timer);
    for (const [name, listener] of Object.entries(events)) page.removeEventListener(name, listener);
    seen?.removeEventListener('resize', follow);
    seen?.removeEventListener('scroll', follow);
    for (const name of ['--app-height', '--ios-standalone-top', '--seen-top', '--seen-bottom'])
      style.removeProperty(name);
  };
}
