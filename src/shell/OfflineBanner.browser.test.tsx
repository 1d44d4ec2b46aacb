/*
 * Draws the banner with a real network watchdog in a browser, while the connection state, its
 * events and the answers of `fetch` are controlled here. The banner is first driven offline, then
 * Retry is pressed twice: once without any answer, once with one.
 */
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { AppContext, type Services } from '../foundation/app';
import { LocaleProvider } from '../foundation/LocaleProvider';
import { setLocale } from '../foundation/translate';
import { createNetworkWatchdog } from '../messaging/sending/networkWatchdog';
import { OfflineBanner } from './OfflineBanner';
import { shellStore } from './testing/shellStore';

test('the offline banner disappears once a tap on Retry gets any answer, even if the browser reports no network change', async () => {
  setLocale('en');
  let isOnline = true;
  const system = new EventTarget();
  const networkWatchdog = createNetworkWatchdog({ now: Date.now, isOnline: () => isOnline, page: system });
  const resume = vi.fn();
  const services = { networkWatchdog, session: { gateway: { resume } } } as unknown as Services;
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(
    <LocaleProvider>
      <AppContext value={{ store: shellStore(), services }}>
        <OfflineBanner />
      </AppContext>
    </LocaleProvider>,
  );
  const fetched = vi.spyOn(globalThis, 'fetch').mockRejectedValueOnce(new TypeError('Failed to fetch'));
  onTestFinished(() => {
    root.unmount();
    fetched.mockRestore();
  });

  const strip = page.getByRole('alert');
  const retry = page.getByRole('button', { name: 'Retry', exact: true });
  // The banner subscribes in an effect, which may run after the first event is sent. Each poll
  // therefore sends the event again until the banner has heard it.
  await expect
    .poll(() => {
      isOnline = false;
      system.dispatchEvent(new Event('offline'));
      return strip.query()?.textContent;
    })
    .toContain('Offline mode');
  await retry.click();
  // During the check the label differs, so the exact name finds no button. It matches again once
  // the label has been reset, and only then can the second click work.
  await expect.poll(() => retry.query()).not.toBeNull();
  expect(resume).not.toHaveBeenCalled();

  // Even a 404 proves that there is a network.
  fetched.mockResolvedValueOnce(new Response(null, { status: 404 }));
  await retry.click();
  await expect.poll(() => page.getByRole('status').query()?.textContent).toBe('Network reconnected');
  expect(resume).toHaveBeenCalledOnce();
  await expect.poll(() => page.getByRole('status').query()).toBeNull();
});
