import type { Page } from 'playwright';

declare const longest: { ms: number };

/** Browsers report tasks of 50 ms and more. `sinceStart`: also those that the page has behind it. */
export const watchTasks = (page: Page, { sinceStart = false } = {}) =>
  page.evaluate((sinceStart) => {
    const seen = { ms: 0 };
    Object.assign(globalThis, { longest: seen });
    const from = sinceStart ? 0 : performance.now();
    new PerformanceObserver((list) => {
      // The one before this may be told of late.
      for (const { startTime, duration } of list.getEntries())
        if (startTime >= from) seen.ms = Math.max(seen.ms, duration);
    }).observe({ type: 'longtask', buffered: sinceStart });
  }, sinceStart);

/** In milliseconds, of those that `watchTasks` has seen. */
export const longestHalt = (page: Page): Promise<number> => page.evaluate(() => longest.ms);
