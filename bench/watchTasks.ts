import type { Page } from 'playwright';

declare const longest: { ms: number };

/** Browsers report tasks of 50 ms and more. */
export const watchTasks = (page: Page) =>
  page.evaluate(() => {
    const seen = { ms: 0 };
    Object.assign(globalThis, { longest: seen });
    const from = performance.now();
    new PerformanceObserver((list) => {
      // The one before this may be told of late.
      for (const { startTime, duration } of list.getEntries())
        if (startTime >= from) seen.ms = Math.max(seen.ms, duration);
    }).observe({ type: 'longtask' });
  });

/** In milliseconds, since `watchTasks`. */
export const longestHalt = (page: Page): Promise<number> => page.evaluate(() => longest.ms);
