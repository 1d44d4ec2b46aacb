import { createContext, type ReactNode, useContext, useEffect, useMemo } from 'react';
import { deviceSettings } from '../device/deviceSettings';
import { useDeviceSetting } from '../device/useDeviceSetting';
import { applyDocumentTitle } from './documentTitle';
import { syncLocaleToServiceWorker } from './serviceWorkerContacts';
import { applyDocumentLanguage, getLocale, type Locale, setLocale, type Translate, translate } from './translate';

type LocaleValue = { locale: Locale; setLocale(locale: Locale): void; t: Translate };

const LocaleContext = createContext<LocaleValue | null>(null);

const localeValue = (locale: Locale): LocaleValue => ({
  locale,
  setLocale,
  t: (key, params) => translate(key, params, locale),
});

/** Keeps the page's title, its language attribute and the service worker in the chosen language. Returns a function that stops this. */
function followLocale(): () => void {
  const apply = () => {
    applyDocumentLanguage();
    applyDocumentTitle();
    void syncLocaleToServiceWorker();
  };
  apply();
  return deviceSettings.locale.subscribe(apply);
}

/** Redraws all screens when the language changes. */
export function LocaleProvider({ children }: { children: ReactNode }) {
  const [locale] = useDeviceSetting('locale');
  const value = useMemo(() => localeValue(locale), [locale]);
  useEffect(followLocale, []);
  return <LocaleContext value={value}>{children}</LocaleContext>;
}

/**
 * The chosen language, with functions to change it and to translate. Outside of `LocaleProvider`, components are not redrawn by a change.
 */
export const useLocale = (): LocaleValue => useContext(LocaleContext) ?? localeValue(getLocale());

/** Returns the function by which a component translates its texts. */
export const useT = (): Translate => useLocale().t;
