/** A real page for figures that need one: its script is a module of this project. */
import { chromium, type Page } from 'playwright';
import { createServer } from 'vite';
import { launchOptions } from '../scripts/chromium.mjs';

export type BenchPage = {
  page: Page;
  /** Loads the script, again if it ran before; what it stored stays. */
  open(): Promise<void>;
  close(): Promise<void>;
};

/** `global` is what the script defines when it is ready. */
export async function openBenchPage(script: string, global: string): Promise<BenchPage> {
  const server = await createServer({ logLevel: 'error', server: { host: '127.0.0.1', port: 0 }, appType: 'custom' });
  await server.listen();
  const address = server.resolvedUrls?.local[0] ?? '';
  const browser = await chromium.launch(launchOptions());
  const page = await browser.newPage();
  const body = `<!doctype html><script type="module" src="${script}"></script>`;
  await page.route(address, (route) => route.fulfill({ contentType: 'text/html', body }));
  return {
    page,
    async open() {
      await page.goto(address);
      await page.waitForFunction((name) => name in globalThis, global);
    },
    async close() {
      await browser.close();
      await server.close();
    },
  };
}
