import { vi } from 'vitest';
import { ELEMENT_TIMEOUT_MS } from './elementTimeout';

/** Retries a check until it succeeds. Replaces `expect.poll`, which fails in tests that run at the same time. */
export const eventually = <T>(check: () => T | Promise<T>): Promise<T> =>
  vi.waitFor(check, { timeout: ELEMENT_TIMEOUT_MS, interval: 300 });
