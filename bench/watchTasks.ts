import type { Page } from 'playwright';

declare const longest: { ms: number };

/**
 * Records the longest task that blocks the page from now on. Browsers report tasks of 50 ms and more. `sinceStart` also counts earlier
 * tasks of this page.
 */
export const watchTasks = (page: Page, { sinceStart = false } = {}) =>
  page.evaluate((sinceStart) => {
    const seen = { ms: 0 };
    Object.assign(globalThis, { longest: seen });
    const from = sinceStart ? 0 : performance.now();
    new PerformanceObserver((list) => {
      // Ignore tasks that began before `watchTasks` was called. The browser may report them only now.
      for (const { startTime, duration } of list.getEntries())
        if (startTime >= from) seen.ms = Math.max(seen.ms, duration);
    }).observe({ type: 'longtask', buffered: sinceStart });
  }, sinceStart);

/** Returns the milliseconds of the longest task that `watchTasks` has recorded. */
export const longestHalt = (page: Page): Promise<number> => page.evaluate(() => longest.ms);
