// Finds the browsers for the tests: by environment setting, or on the PATH. Prefers the Chromium that uses the least CPU.
import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';

/** This Chromium draws no window around the page, which halves the CPU time. */
const windowless = 'chromium-headless-shell';
const whole = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];

function find(names) {
  for (const name of names) {
    for (const folder of (process.env.PATH ?? '').split(delimiter)) {
      try {
        accessSync(join(folder, name), constants.X_OK);
        return join(folder, name);
      } catch {}
    }
  }
  return undefined;
}

export const hasWindowless = () => find([windowless]) !== undefined;

export const chromiumPath = () => process.env.CHROMIUM_PATH || find([windowless, ...whole]);

export const firefoxPath = () => process.env.FIREFOX_PATH || find(['firefox-esr', 'firefox']);

/**
 * Options for every Chromium of the tests: a fake camera and microphone, and no requests to servers of the browser's maker. `whole` chooses
 * the complete Chromium instead of the one that draws no window, because only the complete one can show notifications.
 */
export const launchOptions = ({ whole: isWhole = false } = {}) => ({
  executablePath: (isWhole && !process.env.CHROMIUM_PATH && find(whole)) || chromiumPath(),
  chromiumSandbox: process.getuid?.() !== 0,
  args: [
    '--use-fake-device-for-media-stream',
    '--use-fake-ui-for-media-stream',
    '--disable-background-networking',
    // Lets two pages connect directly to each other on a machine without a network.
    '--allow-loopback-in-peer-connection',
    // Compile scripts on the main thread: helper threads cost a fifth more CPU time, and don't help while all cores are busy. Benchmarks
    // and the random tests in `e2e/storm` keep the defaults, as users do.
    ...(process.env.VITEST ? ['--js-flags=--single-threaded,--no-script-streaming'] : []),
  ],
});
