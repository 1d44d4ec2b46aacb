/*
 * Runs `followViewport` against a fake window and checks which CSS variables it leaves behind. Two
 * of the tests change sizes, focus or scroll position by hand and then dispatch an event, because
 * nothing is measured again until one arrives. A map takes the place of the root element's style,
 * so a removed variable is simply missing from it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { followViewport } from './followViewport';

const IPHONE_USER_AGENT = 'Mozilla/5.0 (iPhone; CPU iPhone OS 18_5 like Mac OS X)';

/** A fake page that is 400 px wide, on a screen of 400 × 800 px. `told` contains the CSS variables that `followViewport` has set. */
function openPage(windowHeight: number, navigator: object = {}) {
  const seen = Object.assign(new EventTarget(), { height: windowHeight, offsetTop: 0, scale: 1 });
  const told = new Map<string, string>();
  const style = {
    setProperty: (name: string, value: string) => told.set(name, value),
    removeProperty: (name: string) => told.delete(name),
  };
  const page = Object.assign(new EventTarget(), {
    innerWidth: 400,
    innerHeight: windowHeight,
    ...{ scrollX: 0, scrollY: 0, scrollTo: () => Object.assign(page, { scrollX: 0, scrollY: 0 }) },
    screen: { width: 400, height: 800 },
    navigator: { userAgent: '', ...navigator },
    // No display mode matches, so in these tests only `navigator.standalone` can say that the app
    // was opened from the home screen.
    matchMedia: () => ({ matches: false }),
    visualViewport: seen,
    document: { documentElement: { style, toggleAttribute() {} }, activeElement: null as { tagName: string } | null },
  });
  const stop = followViewport(page as unknown as Window);
  return { page, seen, told, stop };
}
const px = (told: Map<string, string>, ...names: string[]) => names.map((name) => told.get(`--${name}`));

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('the app fills the part of the page that the keyboard leaves free, and otherwise the whole page', () => {
  const { seen, told, stop } = openPage(800);
  // Changes add up: a property that is left out keeps its value from the call before.
  const after = (change: Partial<typeof seen>) => {
    Object.assign(seen, change).dispatchEvent(new Event('resize'));
    return px(told, 'seen-top', 'seen-bottom');
  };
  const whole = [undefined, undefined];
  expect(after({ height: 760 }), 'the address bar').toEqual(whole);
  // 800 − 460 = 340 px are covered. The page is pushed up by 100 px, so 240 px remain for the
  // lower edge.
  expect(after({ height: 460, offsetTop: 100 }), 'a keyboard that pushed the page up').toEqual(['100px', '240px']);
  expect(after({ height: 400, offsetTop: 0, scale: 2 }), 'a magnified page').toEqual(whole);
  // Sets a variable again, because otherwise the map would already be empty before `stop` is
  // called.
  after({ height: 460, scale: 1 });
  stop();
  expect(told.size).toBe(0);
});

test('opened from an iPhone’s home screen, the app reaches under the status bar and down to the keyboard', () => {
  const { page, seen, told } = openPage(753, { userAgent: IPHONE_USER_AGENT, standalone: true });
  const heights = () => px(told, 'app-height', 'ios-standalone-top', 'seen-bottom');
  // 800 − 753 = 47 px are missing, which is a possible height for a status bar but too little for
  // a keyboard.
  expect(heights()).toEqual(['800px', '47px', undefined]);

  page.document.activeElement = { tagName: 'TEXTAREA' };
  // When the keyboard opens, some versions of iOS also reduce the height of the window.
  for (const innerHeight of [753, 420]) {
    // At 420 px, the window is still higher than wide, so the screen height stays 800, and 800 −
    // 420 = 380 px are covered in both rounds.
    page.innerHeight = innerHeight;
    Object.assign(seen, { height: 420 }).dispatchEvent(new Event('resize'));
    expect(heights(), `a window of ${innerHeight} px`).toEqual(['800px', '47px', '380px']);
  }

  page.document.activeElement = null;
  Object.assign(page, { innerHeight: 753, scrollY: 47 });
  seen.height = 753;
  page.dispatchEvent(new Event('focusout'));
  // After `focusout`, the page is scrolled back and measured only when a timer ends.
  vi.runAllTimers();
  expect([...heights(), page.scrollY]).toEqual(['800px', '47px', undefined, 0]);
});

test('in a browser tab, and on devices other than iPhones and iPads, the page is as high as its window', () => {
  // The 47 px are missing here too, but each entry lacks one condition. The last has no touch
  // points, so it counts as a Mac.
  for (const navigator of [
    { userAgent: IPHONE_USER_AGENT },
    { standalone: true },
    { platform: 'MacIntel', standalone: true },
  ])
    expect(openPage(753, navigator).told.size).toBe(0);
});
