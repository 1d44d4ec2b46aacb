/*
 * Renders the cards in a real browser under a replaced user agent. One test counts the listed
 * steps for different devices and after closing the card; the other looks for accessibility faults
 * in both themes. Each test gets a new root and empty storage, because a closed card is remembered
 * there.
 */
import type { ReactNode } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { AppContext, createStore, type Services } from '../foundation/app';
import { LocaleProvider } from '../foundation/LocaleProvider';
import { addTexts } from '../foundation/texts/catalogs';
import { setLocale } from '../foundation/translate';
import { createOverlays, OverlayRoot } from '../ui';
import { accessibilityFaults } from '../ui/testing/accessibilityFaults';
import { HomeBanners } from './HomeBanners';
import { pwaTexts, updateTexts } from './texts';
import { UpdatePrompt } from './UpdatePrompt';
import { readVersionRecord } from './versionRecord';

// The texts are registered by hand because nothing here runs the loader in `install`. The tests
// find buttons by their English names.
addTexts({ pwa: pwaTexts, update: updateTexts });

let root: Root;
beforeEach(() => {
  localStorage.clear();
  setLocale('en');
  root = createRoot(document.body.appendChild(document.createElement('div')));
});
afterEach(() => {
  root.unmount();
  document.body.replaceChildren();
  // `openOn` puts an own property on `navigator` that hides the inherited one. Deleting it brings
  // the browser's real user agent back, which works only because the property is configurable.
  Reflect.deleteProperty(navigator, 'userAgent');
  localStorage.clear();
});

function show(cards: ReactNode) {
  root.render(
    <LocaleProvider>
      <AppContext value={{ store: createStore({} as never), services: {} as Services }}>
        <OverlayRoot overlays={createOverlays()}>
          <main>
            <h1>Chats</h1>
            {cards}
          </main>
        </OverlayRoot>
      </AppContext>
    </LocaleProvider>,
  );
}
/**
 * The key changes with the device, so React mounts a new card that decides afresh. Without it, the
 * state of the former device would remain.
 */
const openOn = (device: string) => {
  Object.defineProperty(navigator, 'userAgent', { value: `Mozilla/5.0 (${device})`, configurable: true });
  show(<HomeBanners key={device} />);
};

test('phone browsers explain how to install the app until the user closes the card, and desktops never do', async () => {
  const steps = page.getByRole('listitem');
  openOn('X11; Linux x86_64');
  // Waits until the page is rendered; before that, the empty list below would prove nothing.
  await expect.element(page.getByRole('heading', { name: 'Chats' })).toBeVisible();
  expect(steps.elements()).toEqual([]);
  openOn('iPhone; CPU iPhone OS 18_5 like Mac OS X');
  await expect.poll(() => steps.elements().length).toBe(3);
  openOn('Linux; Android 16');
  await expect.poll(() => steps.elements().length).toBe(2);
  await page.getByRole('button', { name: 'Close' }).click();
  await expect.poll(() => steps.elements().length).toBe(0);
  // An iPhone would list three steps, so an empty list shows that the closing was remembered
  // across devices and mounts.
  openOn('iPhone');
  await expect.element(page.getByRole('heading', { name: 'Chats' })).toBeVisible();
  expect(steps.elements()).toEqual([]);
});

test('the cards for installing and updating the app are accessible (WCAG) in both themes', async () => {
  const record = readVersionRecord({ version: '2.2', releaseNoteEn: 'Better' })!;
  Object.defineProperty(navigator, 'userAgent', { value: 'Android', configurable: true });
  show([<UpdatePrompt key="update" record={record} />, <HomeBanners key="home" />]);
  await expect.element(page.getByRole('button', { name: 'Update Now' })).toBeVisible();
  for (const theme of ['dark', 'light']) {
    document.documentElement.dataset.theme = theme;
    expect(await accessibilityFaults(), theme).toEqual([]);
  }
});
