import { type Browser, chromium, type Page } from 'playwright';
import { launchOptions } from '../scripts/chromium.mjs';
import type { ThreadBenchPage } from './page/thread';
import { servePage } from './servePage';

declare global {
  /** The functions that the benchmark's page offers. They open and close its conversations. */
  const threadBench: ThreadBenchPage;
}

/** Opens a page with long conversations in a window of a phone's size, and calls `run` with it. */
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
