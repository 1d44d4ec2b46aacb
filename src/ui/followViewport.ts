/** How much of the page there is to draw on, told to the styles. The frame fills just that. */
import { isNativeShell } from '../device/nativeBridge';

/** Below this it is the browser's own bars that come and go. */
const LEAST_KEYBOARD_PX = 100;
/** As high as the status bars of iPhones are. */
const isStatusBar = (px: number) => px >= 20 && px <= 140;

const ORIENTATION_SETTLES_MS = 120;
const KEYBOARD_LEAVES_MS = 150;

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

/** Opened from the home screen of an iPhone or iPad. Newer iPads call themselves Macs, which have no touch screen. */
function isOnIosHomeScreen(page: Page): boolean {
  const { userAgent, platform, maxTouchPoints, standalone } = page.navigator as Navigator & { standalone?: boolean };
  const isIos = /iphone|ipad|ipod/i.test(userAgent) || (platform === 'MacIntel' && maxTouchPoints > 1);
  return isIos && (standalone === true || page.matchMedia('(display-mode: standalone)').matches);
}

/**
 * iPhones lay the keyboard over the page and push the page up, so that its top is lost. And a page on their home screen reaches
 * under the status bar, but its window says that it ends higher by as much. Where pages shrink by themselves, nothing is set.
 */
export function followViewport(page: Page = window): () => void {
  const root = page.document.documentElement;
  const { style } = root;
  const seen = page.visualViewport;
  const isOnHomeScreen = !isNativeShell() && isOnIosHomeScreen(page);
  /** Kept while a keyboard hides how high it is. */
  let statusBar = 0;
  /** The height that the styles give the page when the window reports a wrong one. */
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
    // A magnified page is covered, too, but by nothing.
    const isCovered = covered >= LEAST_KEYBOARD_PX && !isMagnified;
    set('--seen-top', isCovered ? seen.offsetTop : null);
    set('--seen-bottom', isCovered ? covered - seen.offsetTop : null);
  }

  function follow() {
    if (isOnHomeScreen) followStatusBar();
    followKeyboard();
  }
  /** Browsers scroll even a page that has nothing to scroll, to show a field, and leave it there. */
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
    orientationchange: settleAfter(ORIENTATION_SETTLES_MS),
    focusout: settleAfter(KEYBOARD_LEAVES_MS),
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
