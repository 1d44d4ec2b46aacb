/** Opens a blank browser page that runs one module of this project, for measurements that need a real browser. */
import { chromium, type Page } from 'playwright';
import { createServer } from 'vite';
import { launchOptions } from '../scripts/chromium.mjs';

export type BenchPage = {
  page: Page;
  /** Loads the page. Each further call reloads it and keeps its database. */
  open(): Promise<void>;
  close(): Promise<void>;
};

/** Opens a page that runs the module `script`. When the module is ready, it defines a global variable with the name `global`. */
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
