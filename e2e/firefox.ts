/** Starts Firefox with Playwright, and works around two faults of their common protocol. */
import { type BrowserContext, firefox } from 'playwright';
import { firefoxPath } from '../scripts/chromium.mjs';
import { PAGE_ELEMENT_TIMEOUT_IN_TESTS_MS } from './elementTimeout';

type Session = { send(method: string, params: object): unknown };
type Inside = { _connection: { toImpl(of: unknown): { _browserSession: Session } } };

/** Opens one device, in a browser of its own. To end it, close that browser, not only the context. */
export async function openFirefox(): Promise<BrowserContext> {
  const browser = await firefox.launch({
    channel: 'moz-firefox',
    executablePath: firefoxPath(),
    timeout: PAGE_ELEMENT_TIMEOUT_IN_TESTS_MS,
    // Use a fake camera and microphone, without asking for permission.
    firefoxUserPrefs: { 'media.navigator.streams.fake': true, 'media.navigator.permission.disabled': true },
  });

  // Skip a command that this Firefox does not support: Playwright sends the colour scheme to every new context.
  const session = (browser as unknown as Inside)._connection.toImpl(browser)._browserSession;
  const send = session.send.bind(session);
  session.send = (method, params) =>
    method === 'emulation.setMediaFeaturesOverride' ? undefined : send(method, params);

  const context = await browser.newContext({ locale: 'en-US', viewport: { width: 420, height: 800 } });
  context.setDefaultTimeout(PAGE_ELEMENT_TIMEOUT_IN_TESTS_MS);
  // Type text as a user does. By default `fill` sets the value by script, which React does not notice.
  await context.addInitScript(() => {
    const insert = (text: string) => document.execCommand('insertText', false, text);
    Object.defineProperty(window, '__pw_bidiInsertText', { get: () => insert, set() {} });
  });
  return context;
}
