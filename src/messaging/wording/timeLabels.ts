/** Dates and times, as lists and conversations show them. */
import { sharedNow } from '../../foundation/clock';
import { getLocale, translate } from '../../foundation/translate';

const DAY_MS = 86_400_000;
const startOfDay = (ms: number) => new Date(ms).setHours(0, 0, 0, 0);
/** The number of days between two times. Rounded, because a day on which the clocks change has 23 or 25 hours. */
const daysBetween = (ms: number, now: number) => Math.round((startOfDay(now) - startOfDay(ms)) / DAY_MS);
const isSameYear = (ms: number, now: number) => new Date(ms).getFullYear() === new Date(now).getFullYear();

const localeTag = () => (getLocale() === 'zh' ? 'zh-CN' : 'en-US');

/** The language tag for dates: that of the browser if it fits the app's language, because it also knows the user's country. */
export const formatTag = () =>
  globalThis.navigator?.language?.startsWith(getLocale()) ? navigator.language : localeTag();

/** A cache for formatting times, because creating a format is slow. */
let clockFormat: { tag: string; format: Intl.DateTimeFormat } | undefined;

/**
 * Hours and minutes in the device's present time zone. The cached format cannot follow a change of the time zone. So it always uses UTC,
 * and gets a UTC time with the local hours and minutes.
 */
export function clockTimeLabel(ms: number): string {
  const date = new Date(ms);
  if (Number.isNaN(date.getTime())) return '';
  const tag = formatTag();
  if (clockFormat?.tag !== tag)
    clockFormat = {
      tag,
      format: new Intl.DateTimeFormat(tag, { hour: '2-digit', minute: '2-digit', timeZone: 'UTC' }),
    };
  return clockFormat.format.format(Date.UTC(2000, 0, 1, date.getHours(), date.getMinutes()));
}

export function dayDividerLabel(ms: number, now = sharedNow()): string {
  if (!Number.isFinite(ms) || ms <= 0) return '';
  const days = daysBetween(ms, now);
  if (days === 0) return translate('time.today');
  if (days === 1) return translate('time.yesterday');
  if (days >= 2 && days <= 6) return new Date(ms).toLocaleDateString(localeTag(), { weekday: 'short' });
  return new Date(ms).toLocaleDateString(localeTag(), {
    month: 'short',
    day: 'numeric',
    ...(!isSameYear(ms, now) && { year: 'numeric' }),
  });
}

export const dateTimeLabel = (ms: number): string =>
  new Date(ms).toLocaleString(formatTag(), {
    year: 'numeric',
    month: 'numeric',
    day: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
  });

/** Formats a time with its day. Days in the future are shown as dates. */
export const momentLabel = (ms: number, now = sharedNow()): string =>
  `${dayDividerLabel(ms, now)} ${clockTimeLabel(ms)}`;

/** Formats the time at which something ends, with the day unless it is today. */
export const untilLabel = (ms: number, now: number): string =>
  daysBetween(ms, now) ? momentLabel(ms, now) : clockTimeLabel(ms);

export function chatListTimeLabel(ms: number, now = sharedNow()): string {
  const days = daysBetween(ms, now);
  if (days === 0) return clockTimeLabel(ms);
  if (days === 1) return translate('time.yesterday');
  const date = new Date(ms);
  const monthAndDay = `${date.getMonth() + 1}/${date.getDate()}`;
  return isSameYear(ms, now) ? monthAndDay : `${date.getFullYear()}/${monthAndDay}`;
}
