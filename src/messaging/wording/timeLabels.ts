/** When a message was, as lists say it. */
import { sharedNow } from '../../foundation/clock';
import { getLocale, translate } from '../../foundation/translate';

const DAY_MS = 86_400_000;
const startOfDay = (ms: number) => new Date(ms).setHours(0, 0, 0, 0);
/** Rounded, since a day of summer time has 23 or 25 hours. */
const daysBetween = (ms: number, now: number) => Math.round((startOfDay(now) - startOfDay(ms)) / DAY_MS);
const isSameYear = (ms: number, now: number) => new Date(ms).getFullYear() === new Date(now).getFullYear();

const localeTag = () => (getLocale() === 'zh' ? 'zh-CN' : 'en-US');

/** In the user's language, as their browser writes it, if it speaks that one. */
export const formatTag = () =>
  globalThis.navigator?.language?.startsWith(getLocale()) ? navigator.language : localeTag();

/** To make one takes longer than all the rest of a message. */
let clockFormat: { tag: string; format: Intl.DateTimeFormat } | undefined;

/** The local time as two-digit hour and minute, in the zone where the device is by now: a format would keep its own. */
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

/** The whole date and the time. */
export const dateTimeLabel = (ms: number): string =>
  new Date(ms).toLocaleString(formatTag(), {
    year: 'numeric',
    month: 'numeric',
    day: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
  });

/** Day and time, also of what is still to come. */
export const momentLabel = (ms: number, now = sharedNow()): string =>
  `${dayDividerLabel(ms, now)} ${clockTimeLabel(ms)}`;

/** The time alone where it is today. */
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
