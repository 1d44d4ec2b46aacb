/** One browser for all test files of this process. The browser is closed when the process ends. */
import { type Browser, chromium } from 'playwright';
import { launchOptions } from '../scripts/chromium.mjs';

let running: Browser | undefined;

/** Returns the shared browser. Close the contexts that you open in it, but not the browser itself. */
export async function sharedBrowser(): Promise<Browser> {
  if (!running?.isConnected()) running = await chromium.launch(launchOptions());
  return running;
}

/** Closes the shared browser. Only needed in processes that continue after the last test. */
export const closeBrowser = async (): Promise<void> => running?.close();
