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

/** What shows the language outside of React follows here, now and at every change. */
function followLocale(): () => void {
  const apply = () => {
    applyDocumentLanguage();
    applyDocumentTitle();
    void syncLocaleToServiceWorker();
  };
  apply();
  return deviceSettings.locale.subscribe(apply);
}

/** The outermost component: a change of language made anywhere draws every screen below it again. */
export function LocaleProvider({ children }: { children: ReactNode }) {
  const [locale] = useDeviceSetting('locale');
  const value = useMemo(() => localeValue(locale), [locale]);
  useEffect(followLocale, []);
  return <LocaleContext value={value}>{children}</LocaleContext>;
}

/** Outside the provider: the language of this moment. */
export const useLocale = (): LocaleValue => useContext(LocaleContext) ?? localeValue(getLocale());

/** How screens get their texts. */
export const useT = (): Translate => useLocale().t;
