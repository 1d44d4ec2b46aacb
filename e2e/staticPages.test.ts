/** Tests pages that work without the app's scripts: the splash screen, the security notes, and the manifest with its icons. */
import type { BrowserContext, Page } from 'playwright';
import { afterAll, afterEach, beforeAll, describe, expect, test } from 'vitest';
import { type Gateway, startGateway } from '../server/gateway';
import { sharedBrowser } from './browser';

/**
 * One gateway serves all tests of this file, while `open` gives each test that calls it a browser
 * context of its own, so nothing stored by one page reaches the next test.
 */
let gateway: Gateway;
let context: BrowserContext | undefined;

beforeAll(async () => {
  gateway = await startGateway();
});
afterEach(() => context?.close());
// The gateway is still undefined here if its start has failed, hence the `?.`.
afterAll(() => gateway?.stop());

/**
 * Prepares a page without loading it. The caller first installs its routes and then calls `go`,
 * because a route added later would miss the first requests. Call this once per test: a second
 * call overwrites `context`, and `afterEach` would close just the newer one.
 */
async function open(path: string, { locale = 'en-US', stored }: { locale?: string; stored?: string } = {}) {
  context = await (await sharedBrowser()).newContext({ locale });
  // The script runs again at every navigation. With `??=` it fills in a missing language, but
  // keeps one that the page has stored in the meantime.
  if (stored) await context.addInitScript(`localStorage.halvex_locale_v1 ??= '${stored}'`);
  const page = await context.newPage();
  // The listener keeps adding to this same array, so a test has to look at it after the page has
  // loaded.
  const refused: string[] = [];
  page.on('console', (message) => {
    if (/content security policy/i.test(message.text())) refused.push(message.text());
  });
  // The `load` event would also wait for style sheets, and a test that holds one back until `go`
  // has returned could hang.
  return { page, refused, go: () => page.goto(gateway.origin + path, { waitUntil: 'domcontentloaded' }) };
}

describe('texts and time of the splash screen', () => {
  // Without a stored language the splash screen is in Chinese, even for a browser with the locale
  // en-US.
  const cases: [stored: string | undefined, title: string][] = [
    [undefined, '正在加载…'],
    ['zh', '正在加载…'],
    ['en', 'Loading…'],
  ];
  test.each(cases)(
    'with the stored language "%s" the splash screen says %s, although the browser is in English',
    async (stored, title) => {
      const { page, refused, go } = await open('/', { stored });
      // Block the app's scripts, so that the splash screen stays.
      await page.route('**/assets/*.js', (route) => route.abort());
      await go();
      expect(await page.locator('#hv-boot-title').textContent()).toBe(title);
      expect(await page.locator('#hv-boot-hint').textContent()).toContain(
        stored === 'en' ? 'First launch' : '首次打开',
      );
      expect(refused).toEqual([]);
    },
  );

  test('the splash screen says in both languages that the browser is too old for the app', async () => {
    const { page, go } = await open('/', { stored: 'en' });
    await page.route('**/assets/*.js', (route) => route.abort());
    // Simulate a browser that is too old: the page requires a CSS feature that no browser has.
    await page.route(`${gateway.origin}/`, async (route) => {
      const response = await route.fetch();
      // Passing on `response` keeps the status and headers of the real page, so that nothing but
      // the body differs.
      await route.fulfill({
        response,
        body: (await response.text()).replace('animation-composition', 'unknown'),
      });
    });
    await go();
    const text = await page.locator('#hv-boot-splash').innerText();
    // The dot matches no line break, so each language has to stand on its own line. The anchors
    // rule out any other visible text.
    expect(text).toMatch(/^这个浏览器太旧了。.* Safari 16\.2 .*\n+This browser is too old\. .* Firefox 115, .*$/);
  });

  test('the splash screen shows without waiting for style sheets, and stays until those of the app are loaded', async () => {
    const { page, go } = await open('/');
    // The promise runs its callback at once, so `release` is already the real function when the
    // route is installed. The empty function satisfies the type checker.
    let release = () => {};
    const held = new Promise<void>((done) => {
      release = done;
    });
    await page.route('**/assets/index-*.css', async (route) => {
      await held;
      await route.continue();
    });
    // Start waiting before the navigation, or the response could arrive unnoticed.
    const script = page.waitForResponse(/\/assets\/index-.*\.js$/);
    await go();
    await (await script).finished();
    const painted = () => performance.getEntriesByName('first-contentful-paint').length;
    await expect.poll(() => page.evaluate(painted)).toBe(1);
    expect(await page.locator('#hv-boot-splash').isVisible()).toBe(true);
    release();
    await page.locator('#hv-boot-splash').waitFor({ state: 'detached' });
    // An element's position is `static` by default, so `fixed` proves that a style rule already
    // applies when the splash screen has gone.
    const ground = await page.getByRole('main').evaluate((main) => getComputedStyle(main).position);
    expect(ground).toBe('fixed');
  });

  test('the splash screen disappears when the app has started, and the content security policy blocks nothing', async () => {
    const { page, refused, go } = await open('/');
    await go();
    await page.locator('#hv-boot-splash').waitFor({ state: 'detached' });
    expect(refused).toEqual([]);
  });
});

describe('the page with the security notes', () => {
  const title = (page: Page) => page.locator('h1').textContent();

  // The order of precedence is the address, the stored language, then the browser's. The
  // unsupported `lang=de` falls through to the stored `zh`, and `fr-FR` ends at English.
  const cases: [path: string, stored: string | undefined, locale: string, title: string][] = [
    ['/security.html?lang=en', 'zh', 'zh-CN', 'Halvex security notes'],
    ['/security.html?lang=de', 'zh', 'en-US', 'Halvex 安全说明'],
    ['/security.html', undefined, 'zh-TW', 'Halvex 安全说明'],
    ['/security.html', undefined, 'fr-FR', 'Halvex security notes'],
  ];
  test.each(cases)(
    'the page %s has the right title with the stored language "%s" and the browser language %s',
    async (path, stored, locale, expected) => {
      const { page, refused, go } = await open(path, { stored, locale });
      await go();
      expect(await title(page)).toBe(expected);
      expect(await page.title()).toBe(expected);
      expect(refused).toEqual([]);
    },
  );

  test('changing the language of the security notes also changes the language of the app', async () => {
    const { page, go } = await open('/security.html');
    await go();
    await page.getByRole('button', { name: '中文' }).click();
    expect(await title(page)).toBe('Halvex 安全说明');
    expect(await page.getByRole('listitem').count()).toBe(11);
    // This is the key that `open` fills in for the splash screen tests.
    expect(await page.evaluate(() => localStorage.getItem('halvex_locale_v1'))).toBe('zh');
    expect(await page.getByRole('button', { name: '中文' }).getAttribute('aria-pressed')).toBe('true');
  });
});

test('when opened over http from another machine, the app explains that it needs https', async () => {
  const { page } = await open('/');
  // Browsers withhold features such as `crypto.subtle` from plain http pages of other hosts. The
  // route answers for an invented host with the gateway's content, so the page gets such an origin
  // without a second machine.
  await page.route('http://chat.example/**', async (route) => {
    const url = route.request().url().replace('http://chat.example', gateway.origin);
    await route.fulfill({ response: await route.fetch({ url }) });
  });
  await page.goto('http://chat.example/');
  await page.getByRole('alert').getByText('Open it with https://').waitFor();
  expect(await page.getByRole('textbox').count()).toBe(0);
});

test('each icon has the size that the manifest states', async () => {
  const manifest = await (await fetch(`${gateway.origin}/manifest.json`)).json();
  // With an empty list the loop below would check nothing and the test would pass.
  expect(manifest.icons.length).toBeGreaterThan(1);
  for (const { src, sizes } of manifest.icons) {
    // A PNG starts with an 8-byte signature, then the chunk's length and type with 4 bytes each.
    // The width therefore starts at byte 16 and the height at byte 20, both big-endian.
    const picture = Buffer.from(await (await fetch(gateway.origin + src)).arrayBuffer());
    // The first chunk of a PNG file contains its width and height.
    expect(`${picture.readUInt32BE(16)}x${picture.readUInt32BE(20)}`).toBe(sizes);
  }
});
