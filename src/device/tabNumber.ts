/**
 * A number that no other open tab of this browser has. The app uses it, for example, to make ids that are unique among the tabs. It is 0 in
 * the first tab, and in every tab until `takeTabNumber` has found a free number.
 */
let number = 0;
export const tabNumber = (): number => number;

/** Finds the lowest number that no other open tab has, beginning at `lowest`. This tab keeps the number until it is closed. */
export function takeTabNumber(lowest = 0): void {
  const take = (lock: Lock | null) => {
    if (!lock) return takeTabNumber(lowest + 1);
    number = lowest;
    return new Promise(() => {});
  };
  navigator.locks?.request(`halvex-tab-${lowest}`, { ifAvailable: true }, take).catch(() => {});
}
