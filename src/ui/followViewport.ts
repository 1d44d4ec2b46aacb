/** Sets CSS variables that say which part of the page is visible, so that the app fills exactly that part. */
import { isNativeShell } from '../device/nativeBridge';

/** If less of the page is covered than this, it is covered by the browser's own bars, and not by a keyboard. */
const MIN_ON_SCREEN_KEYBOARD_HEIGHT_PX = 100;
/** Whether an iPhone's status bar can have this height. */
const isStatusBar = (px: number) => px >= 20 && px <= 140;

const MEASURE_PAGE_AFTER_ROTATION_DELAY_MS = 120;
const MEASURE_PAGE_AFTER_KEYBOARD_CLOSES_DELAY_MS = 150;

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

/**
 * Whether the user opened the app from the home screen of an iPhone or iPad. Newer iPads say that they are Macs, but have a touch screen,
 * which Macs do not have.
 */
function isOnIosHomeScreen(page: Page): boolean {
  const { userAgent, platform, maxTouchPoints, standalone } = page.navigator as Navigator & { standalone?: boolean };
  const isIos = /iphone|ipad|ipod/i.test(userAgent) || (platform === 'MacIntel' && maxTouchPoints > 1);
  return isIos && (standalone === true || page.matchMedia('(display-mode: standalone)').matches);
}

/**
 * Sets CSS variables that say which part of the page is visible on iPhones and iPads. There, the keyboard covers the lower part of the
 * page, and pushes the upper part out of view. And if the app was opened from the home screen, it reaches under the status bar, but the
 * window reports its height without that bar. On devices where the browser makes the page smaller by itself, the variables are not set.
 */
export function followViewport(page: Page = window): () => void {
  const root = page.document.documentElement;
  const { style } = root;
  const seen = page.visualViewport;
  const isOnHomeScreen = !isNativeShell() && isOnIosHomeScreen(page);
  /** The height of the status bar. While the keyboard is open, it cannot be measured, so this keeps the last value. */
  let statusBar = 0;
  /** The real height of the page, if the window reports a wrong one. Otherwise null. */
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
    // If the user has enlarged the page with two fingers, a part of it is out of view, but not because of a keyboard.
    const isCovered = covered >= MIN_ON_SCREEN_KEYBOARD_HEIGHT_PX && !isMagnified;
    set('--seen-top', isCovered ? seen.offsetTop : null);
    set('--seen-bottom', isCovered ? covered - seen.offsetTop : null);
  }

  function follow() {
    if (isOnHomeScreen) followStatusBar();
    followKeyboard();
  }
  /**
   * To make a text field visible, browsers scroll even a page that is not higher than the window, and never scroll it back. So scroll it
   * back here.
   */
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
    orientationchange: settleAfter(MEASURE_PAGE_AFTER_ROTATION_DELAY_MS),
    focusout: settleAfter(MEASURE_PAGE_AFTER_KEYBOARD_CLOSES_DELAY_MS),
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
