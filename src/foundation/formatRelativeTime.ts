/** Says how long ago something was posted, such as "5m ago". */
import type { Locale } from './translate';

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY = 24 * HOUR_MS;

/** The names of the months are listed here, because `Intl.DateTimeFormat` takes longer than drawing a whole post. */
const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];

/** A time in the future is shown as "Just now", because clocks differ. */
export function formatRelativeTime(timeMs: number, locale: Locale = 'zh', now = Date.now()): string {
  const english = locale === 'en';
  const elapsed = Math.max(0, now - timeMs);
  const count = (unit: number) => Math.floor(elapsed / unit);
  if (elapsed < MINUTE_MS) return english ? 'Just now' : '刚刚';
  if (elapsed < HOUR_MS) return count(MINUTE_MS) + (english ? 'm ago' : '分钟前');
  if (elapsed < DAY) return count(HOUR_MS) + (english ? 'h ago' : '小时前');
  if (elapsed < 2 * DAY) return english ? 'Yesterday' : '昨天';
  if (elapsed < 7 * DAY) return count(DAY) + (english ? 'd ago' : '天前');
  const date = new Date(timeMs);
  const [year, month, day] = [date.getFullYear(), date.getMonth(), date.getDate()];
  const isThisYear = year === new Date(now).getFullYear();
  if (english) return `${MONTHS[month]} ${day}${isThisYear ? '' : `, ${year}`}`;
  return `${isThisYear ? '' : `${year}年`}${month + 1}月${day}日`;
}
