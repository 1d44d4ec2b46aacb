/** The page can work this long without a pause before users notice that it stutters. */
const MAX_TIME_WITHOUT_PAGE_REDRAW_MS = 12;

let drawnAt = Number.NEGATIVE_INFINITY;

/**
 * Call this between the steps of long work. It pauses, so that the browser can draw the page and handle taps. While the page is hidden
 * it does not pause, because browsers then delay timers by up to a second.
 */
export async function letDraw(): Promise<void> {
  if (globalThis.document?.hidden || performance.now() - drawnAt < MAX_TIME_WITHOUT_PAGE_REDRAW_MS) return;
  await new Promise((next) => setTimeout(next));
  drawnAt = performance.now();
}
