const [FIRST_PAUSE_MS, LAST_PAUSE_MS] = [300, 60_000];

/** The wait after so many failures: short at first, since most pass within a moment. */
export const pauseAfter = (failures: number): number =>
  Math.min(LAST_PAUSE_MS, FIRST_PAUSE_MS * 2 ** Math.max(0, failures - 1));

/** Resolves once `work` has succeeded, however often it has to be tried, or is no longer wanted. */
export async function untilItWorks(work: () => Promise<unknown>, isWanted: () => boolean): Promise<void> {
  for (let failures = 1; ; failures++) {
    try {
      await work();
      return;
    } catch (error) {
      console.warn('trying again later', error);
    }
    await new Promise((done) => setTimeout(done, pauseAfter(failures)));
    if (!isWanted()) return;
  }
}
