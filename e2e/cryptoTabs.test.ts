/** Tests the encryption with real workers, locks and databases, in several tabs and browsers with a real gateway. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { type Browser, type BrowserContext, chromium, type Page } from 'playwright';
import { build } from 'vite';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { launchOptions } from '../scripts/chromium.mjs';
import { type Gateway, startGateway } from '../server/gateway';
import type { CryptoTab } from './cryptoTab/tab';
import { PAGE_ELEMENT_TIMEOUT_IN_TESTS_MS } from './elementTimeout';

declare const tab: CryptoTab;

let browser: Browser;
let gateway: Gateway;
const appDir = mkdtempSync(join(tmpdir(), 'halvex-tabs-'));

beforeAll(async () => {
  await build({
    configFile: false,
    root: resolve(import.meta.dirname, 'cryptoTab'),
    logLevel: 'warn',
    worker: { format: 'es' },
    build: { outDir: appDir, emptyOutDir: true, target: 'es2022' },
  });
  gateway = await startGateway({ appDir, host: '127.0.0.1' });
  browser = await chromium.launch(launchOptions());
});
afterAll(async () => {
  await browser?.close();
  await gateway?.stop();
  rmSync(appDir, { recursive: true, force: true });
});

async function openTab(context: BrowserContext): Promise<Page> {
  const page = await context.newPage();
  await page.goto(gateway.origin);
  await startTab(page);
  return page;
}
async function startTab(page: Page): Promise<void> {
  await page.waitForFunction(() => 'tab' in globalThis);
  await page.evaluate(() => tab.start());
  await page.waitForFunction(() => tab.isReady());
}
const openPerson = async () => openTab(await browser.newContext());
const didOf = (page: Page) => page.evaluate(() => tab.did);
const isLeader = (page: Page) => page.evaluate(() => tab.isLeader());
const send = (page: Page, to: string, text: string) =>
  page.evaluate(([to, text]) => tab.send(to, text), [to, text] as const);
const rows = (page: Page) => page.evaluate(() => tab.rows());
const untilRows = (page: Page, count: number) =>
  until(`${count} texts`, async () => (await rows(page)).length >= count, PAGE_ELEMENT_TIMEOUT_IN_TESTS_MS);

/**
 * Waits until `holds` returns true. The limit is below ten seconds, because after ten seconds another tab replaces a leading tab that does
 * not answer. Time by which a busy machine delays the checks does not count.
 */
async function until(what: string, holds: () => boolean | Promise<boolean>, limitMs = 9_000): Promise<void> {
  for (let [waitedMs, last] = [0, Date.now()]; !(await holds()); ) {
    await new Promise((next) => setTimeout(next, 30));
    const now = Date.now();
    waitedMs += Math.min(now - last, 100);
    last = now;
    if (waitedMs > limitMs) throw new Error(`${what}: not within ${limitMs} ms`);
  }
}
const expectAllReadable = async (...pages: Page[]) => {
  for (const page of pages) expect(await page.evaluate(() => tab.refused())).toEqual([]);
};

/** Sends these texts to a person. Errors are ignored, because the test may close the page before all are sent. */
const sendAll = (page: Page, to: string, texts: string[]) =>
  page.evaluate(([to, texts]) => tab.sendAll(to, texts), [to, texts] as const).catch(() => {});

test.concurrent('all messages can be decrypted, though they arrive out of order and pages are reloaded or closed meanwhile', async () => {
  let [a, b] = await Promise.all([openPerson(), openPerson()]);
  const [didA, didB] = [await didOf(a), await didOf(b)];
  expect(await send(a, didB, 'hello')).toBe('PREKEY_MESSAGE');
  await untilRows(b, 1);
  expect(await send(b, didA, 'hello yourself')).toBe('MESSAGE');
  await untilRows(a, 1);
  expect(await send(a, didB, 'again')).toBe('MESSAGE');
  await untilRows(b, 2);

  const texts = Array.from({ length: 200 }, (_, i) => `text ${i}`);
  void sendAll(a, didB, texts);
  await untilRows(b, 50);
  await Promise.all(
    [a, b].map(async (page) => {
      await page.reload();
      await startTab(page);
    }),
  );
  void sendAll(a, didB, texts);
  await untilRows(b, 100);
  await Promise.all([a.close(), b.close()]);
  [a, b] = await Promise.all([openTab(a.context()), openTab(b.context())]);
  await sendAll(a, didB, texts);
  await untilRows(b, 202);
  expect((await rows(b)).sort()).toEqual([...texts, 'hello', 'again'].sort());
  await expectAllReadable(a, b);
});

/** Returns a function that counts the open connections of all tabs of one person. */
function countSockets(context: BrowserContext): () => number {
  const open = new Set<object>();
  context.on('page', (page) => {
    page.on('websocket', (socket) => {
      open.add(socket);
      const gone = () => open.delete(socket);
      socket.on('close', gone);
      page.on('close', gone);
    });
  });
  return () => open.size;
}

test.concurrent('when the leading tab is closed, another tab takes over immediately', async () => {
  const b = await openPerson();
  const didB = await didOf(b);
  const context = await browser.newContext();
  const sockets = countSockets(context);
  let sent = 0;
  let tabs = [await openTab(context), ...(await Promise.all([openTab(context), openTab(context)]))];
  for (const leaving of ['leader', 'follower', 'a new one comes', 'follower', 'leader']) {
    if (leaving === 'a new one comes') {
      tabs.push(await openTab(context));
      continue;
    }
    const leads = await Promise.all(tabs.map(isLeader));
    const page = tabs[leads.indexOf(leaving === 'leader')]!;
    await send(page, didB, `text ${++sent}`);
    await page.close();
    tabs = tabs.filter((other) => other !== page);
    if (!tabs.length) break;
    await until('one leads', async () => (await Promise.all(tabs.map(isLeader))).filter(Boolean).length === 1);
    await until('one socket', () => sockets() === 1);
  }

  const first = await openTab(context);
  const sending = Promise.all(Array.from({ length: 50 }, () => send(first, didB, `text ${++sent}`)));
  const second = await openTab(context);
  await sending;
  await first.close();
  await send(second, didB, `text ${++sent}`);
  await untilRows(b, sent);
  await expectAllReadable(b);
});

test.concurrent('when the leading tab is frozen, another tab takes over as soon as it sends a message', async () => {
  const b = await openPerson();
  const didB = await didOf(b);
  const context = await browser.newContext();
  const sockets = countSockets(context);
  const frozen = await openTab(context);
  const other = await openTab(context);
  await send(other, didB, 'before');

  const devtools = await context.newCDPSession(frozen);
  await devtools.send('Debugger.enable');
  await devtools.send('Debugger.pause');
  const worker = frozen.workers()[0]!;
  // Block the leading tab's crypto worker for 20 seconds, beginning after this call has returned.
  await worker.evaluate(() => {
    setTimeout(() => {
      for (const end = Date.now() + 20_000; Date.now() < end; );
    });
  });
  expect(await isLeader(other)).toBe(false);
  await send(other, didB, 'meanwhile');
  expect(await isLeader(other)).toBe(true);

  await worker.evaluate(() => {});
  await devtools.send('Debugger.resume');
  await until('it steps down', async () => !(await isLeader(frozen)));
  await until('one socket', () => sockets() === 1);
  await send(frozen, didB, 'afterwards');
  await untilRows(b, 3);
  await expectAllReadable(b, other, frozen);
});
