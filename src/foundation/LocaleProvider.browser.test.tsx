import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openSwContactsDb } from '../device/idb';
import { setTitleUnread } from './documentTitle';
import { LocaleProvider, useLocale } from './LocaleProvider';
import { setLocale } from './translate';

const storedForNotifications = async () => {
  const prefs = (await openSwContactsDb()).transaction('prefs').objectStore('prefs');
  const request = prefs.get('locale');
  return new Promise((resolve) => {
    request.onsuccess = () => resolve(request.result);
  });
};

const element = document.createElement('div');
let root: ReturnType<typeof createRoot>;

function Screen() {
  const { t, locale } = useLocale();
  return `${locale}: ${t('tabs.contacts')}`;
}

beforeEach(() => {
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
  root = createRoot(element);
});
afterEach(() => {
  act(() => root.unmount());
  setTitleUnread(null);
});

test('a new language applies immediately to the screens, the page’s title and language attribute, and the notifications, and is stored', async () => {
  setLocale('en');
  act(() =>
    root.render(
      <LocaleProvider>
        <Screen />
      </LocaleProvider>,
    ),
  );
  const page = () => [element.textContent, document.documentElement.lang, document.title];
  expect(page()).toEqual(['en: Contacts', 'en', 'Tillwick — Post-quantum end-to-end encrypted chat']);

  act(() => setLocale('zh'));
  expect(page()).toEqual(['zh: 通讯录', 'zh-CN', 'Tillwick — 抗量子端到端加密通信']);
  expect(localStorage.getItem('halvex_locale_v1')).toBe('zh');
  await expect.poll(storedForNotifications).toBe('zh');

  setTitleUnread(3);
  act(() => setLocale('en'));
  expect(page()).toEqual(['en: Contacts', 'en', '(3) Tillwick']);
  await expect.poll(storedForNotifications).toBe('en');
});
