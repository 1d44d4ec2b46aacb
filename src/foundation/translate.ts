/** Translates the texts of the app. The language can change without a reload. */
import { type DeviceSettings, deviceSettings } from '../device/deviceSettings';
import { type Catalog, catalogs, type TextKey } from './texts/catalogs';

export type Locale = DeviceSettings['locale'];
export type TextParams = Readonly<Record<string, string | number | null | undefined>>;
export type Translate = (key: TextKey, params?: TextParams) => string;

export const getLocale = (): Locale => deviceSettings.locale.get();

export function setLocale(locale: Locale): void {
  if (Object.hasOwn(catalogs, locale)) deviceSettings.locale.set(locale);
}

/** Sets the language attribute of the page. Screen readers, hyphenation and fonts depend on it. */
export function applyDocumentLanguage(locale = getLocale()): void {
  document.documentElement.lang = locale === 'zh' ? 'zh-CN' : 'en';
}

/** Looks up the text for a key. Undefined if there is none. A text may be empty. */
export function lookupCatalogText(catalog: Catalog, key: string): string | undefined {
  let value: string | Catalog | undefined = catalog;
  for (const part of key.split('.')) {
    if (typeof value !== 'object' || !Object.hasOwn(value, part)) return undefined;
    value = value[part];
  }
  return typeof value === 'string' ? value : undefined;
}

/**
 * The text for a key. Words in braces are replaced by the parameters of the same name, or by nothing if these are missing. "{n|day|days}"
 * becomes "day" if n is 1, and otherwise "days".
 */
export function translate(key: TextKey, params?: TextParams, locale = getLocale()): string {
  const text = lookupCatalogText(catalogs[locale], key) ?? key;
  if (!params) return text;
  // The replacement is given by a function, because a text such as "$&" in somebody's name would have a special meaning.
  return text.replace(/\{(\w+)(?:\|([^|}]*)\|([^}]*))?\}/g, (_, name: string, one?: string, more?: string) => {
    const value = Object.hasOwn(params, name) ? String(params[name] ?? '') : '';
    return one === undefined ? value : value === '1' ? one : more!;
  });
}
