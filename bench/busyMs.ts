import type { Page } from 'playwright';

/**
 * Milliseconds of CPU time that `work` takes on the page's main thread, so other load on this machine does not count. 'TaskDuration'
 * includes the browser's own tasks, such as drawing; 'ScriptDuration' counts only the page's scripts.
 */
export async function busyMs(
  page: Page,
  work: () => Promise<unknown>,
  of: 'TaskDuration' | 'ScriptDuration' = 'TaskDuration',
): Promise<number> {
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  const taskSeconds = async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === of)?.value ?? Number.NaN;
  };
  const before = await taskSeconds();
  await work();
  return ((await taskSeconds()) - before) * 1_000;
}
