/** Light or dark: chosen by the user, kept on the device, and carried by the root element, from which every colour follows. */
import { useSyncExternalStore } from 'react';
import { readLocal, writeLocal } from '../device/localStore';
import type { LocalKey } from '../device/persistedNames';
import { readOneOf } from '../foundation/readers';

const THEME_MODE_KEY: LocalKey = 'hv_theme_mode';
const LIGHT_SCHEME = '(prefers-color-scheme: light)';

export type ThemeMode = 'dark' | 'light' | 'system';
export type Theme = 'dark' | 'light';

const themeSubscribers = new Set<() => void>();

export const loadThemeMode = (): ThemeMode =>
  readOneOf(readLocal(THEME_MODE_KEY), ['light', 'system'] as const) ?? 'dark';

export const systemTheme = (): Theme => (globalThis.matchMedia?.(LIGHT_SCHEME).matches ? 'light' : 'dark');

export const resolveEffectiveTheme = (mode = loadThemeMode()): Theme => (mode === 'system' ? systemTheme() : mode);

/** What the browser and the phone draw around the page has the colour of its ground. */
const GROUND: Readonly<Record<Theme, string>> = { dark: '#0E1621', light: '#F4F7FA' };

export function applyTheme(mode = loadThemeMode()): void {
  if (typeof document === 'undefined') return;
  const theme = resolveEffectiveTheme(mode);
  document.documentElement.dataset.theme = theme;
  document.documentElement.dataset.themeMode = mode;
  document.querySelector('meta[name="theme-color"]')?.setAttribute('content', GROUND[theme]);
}

function changed(mode: ThemeMode) {
  applyTheme(mode);
  for (const tell of [...themeSubscribers]) tell();
}

export function setThemeMode(mode: ThemeMode): void {
  writeLocal(THEME_MODE_KEY, mode);
  changed(mode);
}

export function subscribeTheme(callback: () => void): () => void {
  themeSubscribers.add(callback);
  return () => void themeSubscribers.delete(callback);
}

/** In mode "system" the app follows the device at once. Returns the undo. */
export function followSystemTheme(): () => void {
  const query = matchMedia(LIGHT_SCHEME);
  const follow = () => void (loadThemeMode() === 'system' && changed('system'));
  query.addEventListener('change', follow);
  return () => query.removeEventListener('change', follow);
}

export const useThemeMode = () => ({
  mode: useSyncExternalStore(subscribeTheme, loadThemeMode),
  effectiveTheme: useSyncExternalStore(subscribeTheme, () => resolveEffectiveTheme()),
  setTheme: setThemeMode,
});
