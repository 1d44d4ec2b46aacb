/**
 * Measures the start of the app: what the first visit downloads, how soon the list of chats shows, and how much processor time that list
 * takes for each new message.
 */
import { type Browser, chromium, type Locator, type Page } from 'playwright';
import { passWelcome, signUp } from '../e2e/steps';
import { buildAll } from '../scripts/build.mjs';
import { launchOptions } from '../scripts/chromium.mjs';
import { type Gateway, startGateway } from '../server/gateway';
import { busyMs } from './busyMs';
import { fillDevice } from './fillDevice';
import { median } from './median';
import type { ChatsBenchPage } from './page/chats';
import { servePage } from './servePage';
import { startSlowLine } from './slowLine';

const FRIENDS_IN_TEST_ACCOUNT = 100;
const APP_STARTS_PER_MEASUREMENT = 5;
const MEASURED_INCOMING_MESSAGES = 100;
/** How many times slower the processor of a cheap phone is. */
const SIMULATED_CHEAP_PHONE_CPU_SLOWDOWN = 6;

type Report = (name: string, value: number, unit: string, target?: string) => void;
declare const chatsBench: ChatsBenchPage;

/** Waits until the gateway serves its files with Brotli compression, which it prepares in the first seconds after its start. */
async function waitForCompression(origin: string) {
  const page = await (await fetch(origin)).text();
  const script = new URL(/src="([^"]*\/index-[^"]+)"/.exec(page)?.[1] ?? '', origin);
  for (let encoding: string | null = null; encoding !== 'br'; await new Promise((next) => setTimeout(next, 200)))
    encoding = (await fetch(script, { headers: { 'Accept-Encoding': 'br' } })).headers.get('content-encoding');
}

async function measureFirstLoad(browser: Browser, origin: string, report: Report) {
  await waitForCompression(origin);
  const page = await browser.newPage({ viewport: { width: 400, height: 800 }, locale: 'en-US' });
  await page.goto(origin);
  await page.getByRole('button', { name: 'Create your identity' }).waitFor();
  // Count only the scripts that the next screen needs, not those that the page prefetches later.
  const bytes = await page.evaluate(async () => {
    document.querySelector('button')?.click();
    while (!document.querySelector('input')) await new Promise(requestAnimationFrame);
    const files = performance.getEntriesByType('resource') as PerformanceResourceTiming[];
    return files.filter(({ name }) => name.endsWith('.js')).reduce((sum, file) => sum + file.encodedBodySize, 0);
  });
  report('script before the gate shows', bytes / 1_000, 'kB, compressed', '< 160');
  await page.close();
}

/**
 * Makes the page run as slowly as on a cheap phone. Returns a function that restores the normal speed: it ends the DevTools session to
 * which the slowdown belongs.
 */
async function slowDown(page: Page): Promise<() => Promise<void>> {
  const devTools = await page.context().newCDPSession(page);
  await devTools.send('Emulation.setCPUThrottlingRate', { rate: SIMULATED_CHEAP_PHONE_CPU_SLOWDOWN });
  return () => devTools.detach();
}

/** Measures how soon new users can choose a name, on a cheap phone with a slow connection. */
async function measureFirstVisits(browser: Browser, gateway: Gateway, report: Report) {
  await waitForCompression(`http://[::1]:${gateway.port}`);
  const splashes: number[] = [];
  const checks: number[] = [];
  for (let i = 0; i < APP_STARTS_PER_MEASUREMENT; i++) {
    const line = await startSlowLine(gateway.port);
    const context = await browser.newContext({ viewport: { width: 400, height: 800 }, locale: 'en-US' });
    const page = await context.newPage();
    await slowDown(page);
    await page.goto(line.origin, { waitUntil: 'commit' });
    await passWelcome(page);
    splashes.push(
      await page.evaluate(() => performance.getEntriesByName('first-contentful-paint')[0]?.startTime ?? Number.NaN),
    );
    await page.getByLabel('QuorID Username').fill(`new_${i}`);
    const typedAt = performance.now();
    await page.getByText('This QuorID is available').waitFor();
    checks.push(performance.now() - typedAt);
    await context.close();
    line.stop();
  }
  report('cheap phone, slow line: until the splash shows', median(splashes), 'ms');
  report('cheap phone, slow line: until a handle is checked', median(checks), 'ms');
}

/**
 * Measures how soon a user with 100 friends sees the list of chats after a start, and then how long some screens take to open for the first
 * time.
 */
async function measureColdStart(browser: Browser, gateway: Gateway, report: Report) {
  // Browsers allow service workers on this local address, although it has no https.
  const origin = `http://[::1]:${gateway.port}`;
  const page = await browser.newPage({ viewport: { width: 400, height: 800 }, locale: 'en-US', hasTouch: true });
  await page.goto(origin);
  await signUp(page, 'ada_l');
  await fillDevice(page, FRIENDS_IN_TEST_ACCOUNT, 1_000);

  const start = async () => {
    const starts: number[] = [];
    for (let i = 0; i < APP_STARTS_PER_MEASUREMENT; i++) {
      await page.reload();
      starts.push(
        await page.evaluate(async () => {
          while (!document.querySelector('[role=main] li')) await new Promise(requestAnimationFrame);
          return performance.now();
        }),
      );
    }
    return Math.min(...starts);
  };
  while (!(await page.evaluate(async () => Boolean(await caches.match('/kept-build'))))) await page.waitForTimeout(100);
  const ms = await start();
  report(`from the tap to a list of ${FRIENDS_IN_TEST_ACCOUNT} chats`, ms, 'ms', '< 1000');
  const speedUp = await slowDown(page);
  report('the same on a cheap phone', await start(), 'ms');
  await speedUp();
  gateway.switches.isAway = true;
  gateway.cut();
  report('the same without a gateway', (await start()) / ms, 'times as long', '< 1.2');
  gateway.switches.isAway = false;
  await measureFirstTaps(page, report);
  await page.close();
}

/** Milliseconds from a tap to the first frame that shows what the tap opens. */
async function tapMs(target: Locator, opened: string): Promise<number> {
  const shown = await target.page().evaluateHandle(
    (opened) => ({
      ms: new Promise<number>((done) => {
        const look = (tappedAt: number) => {
          const isThere = document.querySelector(opened)?.checkVisibility();
          requestAnimationFrame(() => (isThere ? done(performance.now() - tappedAt) : look(tappedAt)));
        };
        addEventListener('pointerup', ({ timeStamp }) => look(timeStamp), { once: true, capture: true });
      }),
    }),
    opened,
  );
  await target.tap();
  return shown.evaluate(({ ms }) => ms);
}

/** Compares the first opening of each screen after a start with the second one. Prefetching should make them equally fast. */
async function measureFirstTaps(page: Page, report: Report) {
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const tab = (name: string) => page.getByRole('navigation').getByRole('button', { name });
  const friend = page.getByRole('main').getByRole('listitem').first();
  async function closeSheet() {
    await button('Close').tap();
    await page.getByRole('dialog').waitFor({ state: 'detached' });
  }
  async function openAll() {
    const chat = await tapMs(friend, '[role=log]');
    const menu = await tapMs(button('More'), '[role=dialog]');
    await closeSheet();
    await button('Back').tap();
    const me = await tapMs(tab('Me'), '[role=main] button[aria-expanded]');
    await tab('Chats').tap();
    const addFriend = await tapMs(button('Add Friend'), '[role=dialog]');
    await closeSheet();
    return { 'a chat': chat, 'its menu': menu, 'the Me tab': me, '“Add Friend”': addFriend };
  }
  const rounds: Awaited<ReturnType<typeof openAll>>[][] = [[], []];
  for (let i = 0; i < APP_STARTS_PER_MEASUREMENT; i++) {
    await page.reload();
    await friend.waitFor();
    // Wait until the app has prefetched everything: no download has ended within the last second.
    await page.waitForFunction(() => {
      const files = performance.getEntriesByType('resource') as PerformanceResourceTiming[];
      return performance.now() - Math.max(...files.map(({ responseEnd }) => responseEnd)) > 1_000;
    });
    for (const round of rounds) round.push(await openAll());
  }
  for (const what of ['a chat', 'its menu', 'the Me tab', '“Add Friend”'] as const) {
    const [first = 0, second = 0] = rounds.map((round) => Math.min(...round.map((times) => times[what])));
    report(`${what}: the first opening takes longer by`, first - second, 'ms', '< 100');
    if (what === 'the Me tab') report('from the tap on Me to its first frame', first, 'ms', '< 100');
  }
}

export default async function bench(report: Report): Promise<void> {
  await buildAll();
  const gateway = await startGateway({ host: '::', packBest: true });
  const browser = await chromium.launch(launchOptions());
  const { server, url } = await servePage('chats');
  try {
    const origin = `http://localhost:${gateway.port}`;
    await measureFirstLoad(browser, origin, report);
    await measureFirstVisits(browser, gateway, report);
    await measureColdStart(browser, gateway, report);

    const page = await browser.newPage({ viewport: { width: 400, height: 800 } });
    await page.goto(url);
    await page
      .getByText(/^Friend/)
      .first()
      .waitFor();
    const receiving = await busyMs(page, () =>
      page.evaluate((count) => chatsBench.receive(count), MEASURED_INCOMING_MESSAGES),
    );
    report(
      'a message into a list of 100 chats',
      receiving / MEASURED_INCOMING_MESSAGES,
      'ms of the page’s thread',
      '< 16',
    );
  } finally {
    await browser.close();
    await server.close();
    await gateway.stop();
  }
}
