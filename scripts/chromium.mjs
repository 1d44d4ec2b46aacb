// Where the tests find their browsers: a setting, or of those on the PATH the one that costs least.
import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';

/** Draws no browser window around the page, which halves the work. */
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
 * Every browser of the tests starts with these: a fake camera and microphone, and nothing that looks for the outside
 * world. `whole`: with notifications, which the windowless one lacks.
 */
export const launchOptions = ({ whole: isWhole = false } = {}) => ({
  executablePath: (isWhole && !process.env.CHROMIUM_PATH && find(whole)) || chromiumPath(),
  chromiumSandbox: process.getuid?.() !== 0,
  args: [
    '--use-fake-device-for-media-stream',
    '--use-fake-ui-for-media-stream',
    '--disable-background-networking',
    // Devices find each other also where there is no network.
    '--allow-loopback-in-peer-connection',
    // Each script is compiled where it runs: helpers on other cores cost a fifth more, and start no page sooner while all cores are
    // busy. Benches and storms keep them, as users do.
    ...(process.env.VITEST ? ['--js-flags=--single-threaded,--no-script-streaming'] : []),
  ],
});
