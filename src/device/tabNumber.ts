/**
 * A number that no other open tab of this browser has, for example to make unique ids. It is 0 in the first tab, and in every tab until
 * `takeTabNumber` has found a free one.
 */
let number = 0;
export const tabNumber = (): number => number;

/** Takes the lowest free number, beginning at `lowest`, and keeps it until the page is closed. */
export function takeTabNumber(lowest = 0): void {
  const take = (lock: Lock | null) => {
    if (!lock) return takeTabNumber(lowest + 1);
    number = lowest;
    return new Promise(() => {});
  };
  navigator.locks?.request(`halvex-tab-${lowest}`, { ifAvailable: true }, take).catch(() => {});
}
