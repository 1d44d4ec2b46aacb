import { expect, test } from 'vitest';
import { inHalfAnHour, isTonight, type Preset, sendTimeOf } from './sendTime';

const cases: [now: string, preset: Preset, customText: string, sendAt: string][] = [
  ['2026-01-31T18:59', '30m', '', '2026-01-31T19:29'],
  ['2026-01-31T23:30', '1h', '', '2026-02-01T00:30'],
  ['2026-01-31T18:59', 'smart', '', '2026-01-31T20:00'],
  ['2026-01-31T19:00', 'smart', '', '2026-02-01T09:00'],
  ['2026-01-31T08:00', 'custom', '2026-03-01T07:05', '2026-03-01T07:05'],
  ['2026-01-31T08:00', 'custom', '', '2026-01-31T08:30'],
];
test.each(cases)(
  'a message that is scheduled at %s with the choice "%s" (custom time: "%s") is sent at %s',
  (now, preset, customText, sendAt) => {
    expect(sendTimeOf(preset, customText, new Date(now).getTime())).toBe(new Date(sendAt).getTime());
  },
);

test('from 19:00 on, a message can be scheduled for "tomorrow" instead of "tonight", and the suggested custom time is always half an hour from now', () => {
  expect([18, 19].map((hour) => isTonight(new Date(2026, 0, 1, hour, 59).getTime()))).toEqual([true, false]);
  expect(inHalfAnHour(new Date(2026, 0, 31, 23, 35).getTime())).toBe('2026-02-01T00:05');
});
