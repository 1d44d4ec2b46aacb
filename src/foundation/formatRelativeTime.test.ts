import { expect, test } from 'vitest';
import { formatRelativeTime } from './formatRelativeTime';

const now = new Date(2026, 2, 20, 12).getTime();
const HOUR_MS = 3_600_000;

test.each([
  [-HOUR_MS, 'Just now', '刚刚'],
  [59 * 60_000, '59m ago', '59分钟前'],
  [24 * HOUR_MS - 1, '23h ago', '23小时前'],
  [36 * HOUR_MS, 'Yesterday', '昨天'],
  [6.5 * 24 * HOUR_MS, '6d ago', '6天前'],
  [15 * 24 * HOUR_MS, 'Mar 5', '3月5日'],
  [90 * 24 * HOUR_MS, 'Dec 20, 2025', '2025年12月20日'],
])('a time %i ms ago is shown as "%s"', (elapsed, english, chinese) => {
  expect([formatRelativeTime(now - elapsed, 'en', now), formatRelativeTime(now - elapsed, 'zh', now)]).toEqual([
    english,
    chinese,
  ]);
});
