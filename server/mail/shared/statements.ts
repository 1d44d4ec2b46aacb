/** How the shared mailbox speaks to PostgreSQL: a few statements for all that came together, and none for a single letter. */

/** One list for each column, as PostgreSQL writes them: for texts without quotes and blanks, and for numbers. */
export const listOf = (values: readonly (string | number)[]) => `{${values.join(',')}}`;

/** Beside the tables of a statement: nobody waits until it is on disk. What a crash of the database loses of it does no harm. */
export const LAZILY = "(SELECT set_config('synchronous_commit', 'off', true)) AS lazily";

/** Runs `work` whenever there is something to do, and once at a time. */
export function createLoop(work: () => Promise<void>, report: (error: unknown) => void) {
  let isRunning = false;
  let isAsked = false;
  return async () => {
    isAsked = true;
    if (isRunning) return;
    isRunning = true;
    // All that comes in this moment goes together.
    await new Promise(setImmediate);
    while (isAsked) {
      isAsked = false;
      await work().catch(report);
    }
    isRunning = false;
  };
}
