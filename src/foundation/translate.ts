/** The interface language, and every text in it. The language changes at run time, without a reload. */
import { readLocal, writeLocal } from '../device/localStore';
import { type Catalog, catalogs, type TextKey } from './texts/catalogs';

export type Locale = 'zh' | 'en';
export type TextParams = Readonly<Record<string, string | number | null | undefined>>;
export type Translate = (key: TextKey, params?: TextParams) => string;

const LOCALE_STORAGE_KEY = 'halvex_locale_v1';

const isLocale = (value: unknown): value is Locale => value === 'zh' || value === 'en';

/** The user's choice, else the browser's language: Chinese for any Chinese or none, English for every other. */
export function detectInitialLocale(): Locale {
  const stored = readLocal(LOCALE_STORAGE_KEY);
  if (isLocale(stored)) return stored;
  const preferred = globalThis.navigator?.language || 'zh';
  return preferred.toLowerCase().startsWith('zh') ? 'zh' : 'en';
}

let currentLocale: Locale | undefined;
const localeSubscribers = new Set<(locale: Locale) => void>();

export function getLocale(): Locale {
  currentLocale ??= detectInitialLocale();
  return currentLocale;
}

export function setLocale(locale: Locale): void {
  if (!isLocale(locale)) return;
  currentLocale = locale;
  writeLocal(LOCALE_STORAGE_KEY, locale);
  for (const callback of [...localeSubscribers]) callback(locale);
}

export function subscribeLocale(callback: (locale: Locale) => void): () => void {
  localeSubscribers.add(callback);
  return () => void localeSubscribers.delete(callback);
}

/** For screen readers, hyphenation and fonts. */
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

/** Fills every word in braces with the parameter of that name, a missing one with nothing. */
export function translate(key: TextKey, params?: TextParams, locale = getLocale()): string {
  const text = lookupCatalogText(catalogs[locale], key) ?? key;
  if (!params) return text;
  // A function, because a plain replacement would read "$&" in someone's name as an instruction.
  return text.replace(/\{(\w+)\}/g, (_, name: string) =>
    Object.hasOwn(params, name) ? String(params[name] ?? '') : '',
  );
}
