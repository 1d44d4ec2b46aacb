/** Firefox as people have it. Playwright leads it as it does Chromium, by a protocol that is new to both: two things go amiss. */
import { type BrowserContext, firefox } from 'playwright';
import { firefoxPath } from '../scripts/chromium.mjs';
import { PATIENCE_MS } from './patience';

type Session = { send(method: string, params: object): unknown };
type Inside = { _connection: { toImpl(of: unknown): { _browserSession: Session } } };

/** One device, in a browser of its own. Closing that closes the device. */
export async function openFirefox(): Promise<BrowserContext> {
  const browser = await firefox.launch({
    channel: 'moz-firefox',
    executablePath: firefoxPath(),
    timeout: PATIENCE_MS,
    // A fake camera and microphone, for which nobody is asked.
    firefoxUserPrefs: { 'media.navigator.streams.fake': true, 'media.navigator.permission.disabled': true },
  });

  // Every new context is told whether to look light or dark, which this Firefox does not understand.
  const session = (browser as unknown as Inside)._connection.toImpl(browser)._browserSession;
  const send = session.send.bind(session);
  session.send = (method, params) =>
    method === 'emulation.setMediaFeaturesOverride' ? undefined : send(method, params);

  const context = await browser.newContext({ locale: 'en-US', viewport: { width: 420, height: 800 } });
  context.setDefaultTimeout(PATIENCE_MS);
  // `fill` sets the value of a field by script, and React does not notice.
  await context.addInitScript(() => {
    const insert = (text: string) => document.execCommand('insertText', false, text);
    Object.defineProperty(window, '__pw_bidiInsertText', { get: () => insert, set() {} });
  });
  return context;
}
