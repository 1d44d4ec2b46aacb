import { vi } from 'vitest';
import { PATIENCE_MS } from './patience';

/** Retries a check until it succeeds. Replaces `expect.poll`, which fails in tests that run at the same time. */
export const eventually = <T>(check: () => T | Promise<T>): Promise<T> =>
  vi.waitFor(check, { timeout: PATIENCE_MS, interval: 300 });
