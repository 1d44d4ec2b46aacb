import type { Rows } from './rows';

/** Texts for choosing the language. Each language is named in its own language. */
export const lang = {
  title: ['Language / 语言', 'Language / 语言'],
  zh: ['中文', '中文'],
  en: ['English', 'English'],
  hint: ['语言保存在本设备上，立即生效。', 'Language is saved on this device and applies immediately.'],
} satisfies Rows;
