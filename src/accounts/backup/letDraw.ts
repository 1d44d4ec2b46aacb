/** Until then nobody notices that the page is at work. */
const UNNOTICED_MS = 12;

let drawnAt = Number.NEGATIVE_INFINITY;

/**
 * Between two steps of long work: the page draws, and hears what was tapped, unless it has just done so. Nobody sees a hidden one,
 * whose timers sleep for a second.
 */
export async function letDraw(): Promise<void> {
  if (globalThis.document?.hidden || performance.now() - drawnAt < UNNOTICED_MS) return;
  await new Promise((next) => setTimeout(next));
  drawnAt = performance.now();
}
