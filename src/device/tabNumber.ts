/** Which of the browser's open tabs this is, for what no two of them may do alike. 0 is the first, and one that was not told yet. */
let number = 0;
export const tabNumber = (): number => number;

/** The lowest that is free from this one on. It belongs to the tab until its page ends. */
export function takeTabNumber(lowest = 0): void {
  const take = (lock: Lock | null) => {
    if (!lock) return takeTabNumber(lowest + 1);
    number = lowest;
    return new Promise(() => {});
  };
  navigator.locks?.request(`halvex-tab-${lowest}`, { ifAvailable: true }, take).catch(() => {});
}
