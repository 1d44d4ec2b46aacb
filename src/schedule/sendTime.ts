/** When a text is to leave, by the device's own clock. */
export const PRESETS = ['30m', '1h', 'smart', 'custom'] as const;
export type Preset = (typeof PRESETS)[number];

const HALF_AN_HOUR_MS = 1_800_000;
const EVENING_ENDS_AT = 19;

const at = (now: number, days: number, hours: number): number => {
  const date = new Date(now);
  date.setDate(date.getDate() + days);
  return date.setHours(hours, 0, 0, 0);
};

/** Before the evening it is still to come, and then the next morning. */
export const isTonight = (now: number): boolean => new Date(now).getHours() < EVENING_ENDS_AT;

/** As a field for date and time holds it, to the minute. */
export const localTimeText = (ms: number): string => {
  const date = new Date(ms);
  const two = (value: number) => String(value).padStart(2, '0');
  const day = [String(date.getFullYear()).padStart(4, '0'), two(date.getMonth() + 1), two(date.getDate())].join('-');
  return `${day}T${two(date.getHours())}:${two(date.getMinutes())}`;
};

export const inHalfAnHour = (now: number): string => localTimeText(now + HALF_AN_HOUR_MS);

/** In the night in which clocks are set back an hour comes twice: once the first of them is over, the second is meant. */
function timeOf(customText: string, now: number): number {
  const first = new Date(customText).getTime();
  const second = first + 2 * HALF_AN_HOUR_MS;
  return first <= now && localTimeText(second) === customText ? second : first;
}

/** `customText` counts for "custom"; an emptied field means half an hour. */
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
