import type { Locale } from '../../foundation/translate';

/** The day and the time, as people write them in that language. */
export const whenText = (ms: number, locale: Locale): string =>
  new Date(ms).toLocaleString(locale === 'zh' ? 'zh-CN' : 'en-US', {
    year: 'numeric',
    month: 'numeric',
    day: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
  });
