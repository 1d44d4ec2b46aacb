const [FIRST_RETRY_DELAY_MS, MAX_RETRY_DELAY_MS] = [300, 60_000];

/**
 * How long to wait before the next retry, in milliseconds. It is short at first, because most failures pass quickly, and doubles each time.
 */
export const retryDelayMs = (failures: number): number =>
  Math.min(MAX_RETRY_DELAY_MS, FIRST_RETRY_DELAY_MS * 2 ** Math.max(0, failures - 1));

/** Retries `work` until it succeeds, or until `isWanted` returns false. */
export async function retryUntilDone(work: () => Promise<unknown>, isWanted: () => boolean): Promise<void> {
  for (let failures = 1; ; failures++) {
    try {
      await work();
      return;
    } catch (error) {
      console.warn('trying again later', error);
    }
    await new Promise((done) => setTimeout(done, retryDelayMs(failures)));
    if (!isWanted()) return;
  }
}
