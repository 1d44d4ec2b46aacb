import { afterEach, expect, test } from 'vitest';
import { cdp } from 'vitest/browser';
import { setLocale } from '../foundation/translate';
import { chatListTimeLabel, clockTimeLabel, dayDividerLabel, untilLabel } from '../messaging/wording/timeLabels';
import { inHalfAnHour, sendTimeOf } from '../schedule/sendTime';
import { dayKey } from '../thread/row/rowPlacement';

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;

const moveTo = (timezoneId: string) => cdp().send('Emulation.setTimezoneOverride', { timezoneId });
afterEach(() => moveTo(''));

/** Returns a function that tells which day and time a clock on the wall shows in this time zone. */
function wallIn(timeZone: string) {
  const date = new Intl.DateTimeFormat('en-CA', { timeZone, dateStyle: 'short' });
  const time = new Intl.DateTimeFormat('en-GB', { timeZone, timeStyle: 'short' });
  return (ms: number) => ({ day: date.format(ms), time: time.format(ms) });
}
const daysAfter = (day: string, days: number) => new Date(Date.parse(day) + days * DAY_MS).toISOString().slice(0, 10);
const inTwelveHours = (time: string) =>
  `${String(Number(time.slice(0, 2)) % 12 || 12).padStart(2, '0')}${time.slice(2)} ${time < '12' ? 'AM' : 'PM'}`;

// New Year's Day, and the days in 2026 on which the clocks in London are set forward and back.
const NEW_YEAR_AND_CLOCK_CHANGE_DAYS = ['2027-01-01', '2026-03-29', '2026-10-25'];
const cases = ['Asia/Shanghai', 'Europe/London', 'Pacific/Honolulu'].flatMap((zone) =>
  NEW_YEAR_AND_CLOCK_CHANGE_DAYS.map((day) => [zone, day] as const),
);

test.each(cases)(
  'in the time zone %s, the times that the app shows around %s match a clock on the wall',
  async (zone, day) => {
    setLocale('en');
    await moveTo(zone);
    const wall = wallIn(zone);
    const noon = Date.parse(`${day}T12:00Z`);
    // The moments one minute before and after each full hour, on four days around the tested one.
    const moments = Array.from({ length: 96 }, (_, hour) => noon + (hour - 60) * HOUR_MS).flatMap((at) =>
      [-1, 1].map((minute) => at + minute * MINUTE_MS),
    );
    const seen = moments.map((at) => ({ at, ...wall(at) }));
    const faults: string[] = [];
    for (const now of seen.filter((_, i) => i % 24 === 5)) {
      for (const { at, day, time } of seen) {
        const [clock, divider] = [clockTimeLabel(at), dayDividerLabel(at, now.at)];
        const [isToday, isYesterday] = [day === now.day, day === daysAfter(now.day, -1)];
        const isRight =
          clock === inTwelveHours(time) &&
          (dayKey(at) === dayKey(now.at)) === isToday &&
          (divider === 'Today') === isToday &&
          (divider === 'Yesterday') === isYesterday &&
          (chatListTimeLabel(at, now.at) === clock) === isToday &&
          (untilLabel(at, now.at) === clock) === isToday;
        if (!isRight) faults.push(`${day} ${time}, seen on ${now.day} at ${now.time}`);
      }
      const tonight = { day: now.day, time: '20:00' };
      const tomorrow = { day: daysAfter(now.day, 1), time: '09:00' };
      expect(wall(sendTimeOf('smart', '', now.at)), now.time).toEqual(now.time < '19' ? tonight : tomorrow);
    }
    for (const { at, ...now } of seen) {
      const later = wall(at + HOUR_MS / 2);
      expect(inHalfAnHour(at)).toBe(`${later.day}T${later.time}`);
      // The time at which a scheduled message is sent must also be right in the night in which the clocks are set back and one hour comes
      // twice.
      expect(sendTimeOf('custom', inHalfAnHour(at), at) - at, `${now.day} ${now.time}`).toBe(HOUR_MS / 2);
    }
    expect(faults).toEqual([]);
  },
);
