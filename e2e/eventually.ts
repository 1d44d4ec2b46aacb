import { vi } from 'vitest';
import { PATIENCE_MS } from './patience';

/** Where tests run side by side, `expect.poll` does not know which of them it belongs to. */
export const eventually = <T>(check: () => T | Promise<T>): Promise<T> =>
  vi.waitFor(check, { timeout: PATIENCE_MS, interval: 300 });
