/** One browser for all test files that run in this process, one after the other. It ends with them. */
import { type Browser, chromium } from 'playwright';
import { launchOptions } from '../scripts/chromium.mjs';

let running: Browser | undefined;

/** Close the contexts that you open in it, not the browser. */
export async function sharedBrowser(): Promise<Browser> {
  if (!running?.isConnected()) running = await chromium.launch(launchOptions());
  return running;
}

/** A process that goes on after its last test has to close the browser itself. */
export const closeBrowser = async (): Promise<void> => running?.close();
