import type { Page } from 'playwright';

/**
 * Milliseconds of the processor that `work` took on the page's thread, whatever else the machine does: with all that the browser does
 * there, or the page's scripts alone.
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
