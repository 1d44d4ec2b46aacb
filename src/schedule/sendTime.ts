/** Calculates when a scheduled message is sent. All times are by the device's own clock. */
export const SCHEDULED_MESSAGE_TIME_PRESETS = ['30m', '1h', 'smart', 'custom'] as const;
export type Preset = (typeof SCHEDULED_MESSAGE_TIME_PRESETS)[number];

const HALF_AN_HOUR_MS = 1_800_000;
const SUGGEST_SENDING_TOMORROW_FROM_HOUR = 19;

const at = (now: number, days: number, hours: number): number => {
  const date = new Date(now);
  date.setDate(date.getDate() + days);
  return date.setHours(hours, 0, 0, 0);
};

/** Whether the choice "smart" sends a scheduled message tonight. From 19:00 on, it sends it tomorrow morning. */
export const isTonight = (now: number): boolean => new Date(now).getHours() < SUGGEST_SENDING_TOMORROW_FROM_HOUR;

/** Formats a local time for an input field for date and time, such as "2026-01-31T19:30". */
export const localTimeText = (ms: number): string => {
  const date = new Date(ms);
  const two = (value: number) => String(value).padStart(2, '0');
  const day = [String(date.getFullYear()).padStart(4, '0'), two(date.getMonth() + 1), two(date.getDate())].join('-');
  return `${day}T${two(date.getHours())}:${two(date.getMinutes())}`;
};

export const inHalfAnHour = (now: number): string => localTimeText(now + HALF_AN_HOUR_MS);

/**
 * When the clocks are set back in autumn, one hour occurs twice. If the user chooses a time in that hour, and its first occurrence is over,
 * the second one is meant.
 */
function timeOf(customText: string, now: number): number {
  const first = new Date(customText).getTime();
  const second = first + 2 * HALF_AN_HOUR_MS;
  return first <= now && localTimeText(second) === customText ? second : first;
}

/**
 * When to send a scheduled message. If the user chose "custom", `customText` is the date and time that they entered. If that is empty or
 * invalid, the message is sent in half an hour.
 */
export function sendTimeOf(preset: Preset, customText: string, now: number): number {
  switch (preset) {
    case '30m':
      return now + HALF_AN_HOUR_MS;
    case '1h':
      return now + 2 * HALF_AN_HOUR_MS;
    case 'smart':
      return isTonight(now) ? at(now, 0, 20) : at(now, 1, 9);
    case 'custom':
      return timeOf(customText, now) || now + HALF_AN_HOUR_MS;
  }
}
