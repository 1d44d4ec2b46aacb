/** The interface language, and every text in it. The language changes at run time, without a reload. */
import { type DeviceSettings, deviceSettings } from '../device/deviceSettings';
import { type Catalog, catalogs, type TextKey } from './texts/catalogs';

export type Locale = DeviceSettings['locale'];
export type TextParams = Readonly<Record<string, string | number | null | undefined>>;
export type Translate = (key: TextKey, params?: TextParams) => string;

export const getLocale = (): Locale => deviceSettings.locale.get();

export function setLocale(locale: Locale): void {
  if (Object.hasOwn(catalogs, locale)) deviceSettings.locale.set(locale);
}

/** Screen readers, hyphenation and fonts go by the language of the page. */
export function applyDocumentLanguage(locale = getLocale()): void {
  document.documentElement.lang = locale === 'zh' ? 'zh-CN' : 'en';
}

/** Nothing when the key leads nowhere or to a namespace. An empty text is a text. */
export function lookupCatalogText(catalog: Catalog, key: string): string | undefined {
  let value: string | Catalog | undefined = catalog;
  for (const part of key.split('.')) {
    if (typeof value !== 'object' || !Object.hasOwn(value, part)) return undefined;
    value = value[part];
  }
  return typeof value === 'string' ? value : undefined;
}

/** Fills every word in braces with the parameter of that name, a missing one with nothing. "{n|day|days}" says "day" where n is 1. */
export function translate(key: TextKey, params?: TextParams, locale = getLocale()): string {
  const text = lookupCatalogText(catalogs[locale], key) ?? key;
  if (!params) return text;
  // A function, because a plain replacement would read "$&" in someone's name as an instruction.
  return text.replace(/\{(\w+)(?:\|([^|}]*)\|([^}]*))?\}/g, (_, name: string, one?: string, more?: string) => {
    const value = Object.hasOwn(params, name) ? String(params[name] ?? '') : '';
    return one === undefined ? value : value === '1' ? one : more!;
  });
}
