/** When a message was, as lists say it. */
import { sharedNow } from '../../foundation/clock';
import { getLocale, translate } from '../../foundation/translate';

const DAY_MS = 86_400_000;
const startOfDay = (ms: number) => new Date(ms).setHours(0, 0, 0, 0);
/** Rounded, since a day of summer time has 23 or 25 hours. */
const daysBetween = (ms: number, now: number) => Math.round((startOfDay(now) - startOfDay(ms)) / DAY_MS);
const isSameYear = (ms: number, now: number) => new Date(ms).getFullYear() === new Date(now).getFullYear();

const localeTag = () => (getLocale() === 'zh' ? 'zh-CN' : 'en-US');

/** Made anew only when the device has come to another time zone: that takes longer than all the rest of a message. */
let clockFormat: { zone: number; format: Intl.DateTimeFormat } | undefined;

/** The local time as two-digit hour and minute, stored with every message. */
export function clockTimeLabel(ms: number): string {
  if (Number.isNaN(new Date(ms).getTime())) return '';
  const zone = new Date().getTimezoneOffset();
  if (clockFormat?.zone !== zone)
    clockFormat = { zone, format: new Intl.DateTimeFormat([], { hour: '2-digit', minute: '2-digit' }) };
  return clockFormat.format.format(ms);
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

/** Says when something is still to come, by the device's own clock. */
export function upcomingTimeLabel(ms: number, now: number): string {
  const day = daysBetween(ms, now)
    ? new Date(ms).toLocaleDateString(localeTag(), { month: 'numeric', day: 'numeric' })
    : translate('time.today');
  return `${day} ${clockTimeLabel(ms)}`;
}

/** `timeText` is the time that the message carries. */
export function chatListTimeLabel(ms: number | undefined, timeText: string, now = sharedNow()): string {
  if (!ms) return timeText;
  const days = daysBetween(ms, now);
  if (days === 0) return timeText || clockTimeLabel(ms);
  if (days === 1) return translate('time.yesterday');
  const date = new Date(ms);
  const monthAndDay = `${date.getMonth() + 1}/${date.getDate()}`;
  return isSameYear(ms, now) ? monthAndDay : `${date.getFullYear()}/${monthAndDay}`;
}
