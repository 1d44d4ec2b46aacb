import { type Browser, chromium, type Page } from 'playwright';
import { launchOptions } from '../scripts/chromium.mjs';
import type { ThreadBenchPage } from './page/thread';
import { servePage } from './servePage';

declare global {
  /** Defined by the page with long conversations. */
  const threadBench: ThreadBenchPage;
}

/** Runs with a page that has long conversations, in a window of a phone's size. */
export async function withThreadPage(run: (page: Page, browser: Browser) => Promise<void>): Promise<void> {
  const { server, url } = await servePage('thread');
  const browser = await chromium.launch(launchOptions());
  try {
    const page = await browser.newPage({ viewport: { width: 400, height: 800 } });
    await page.goto(url);
    await page.getByRole('log').waitFor();
    await run(page, browser);
  } finally {
    await browser.close();
    await server.close();
  }
}
