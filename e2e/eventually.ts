import { vi } from 'vitest';
import { PAGE_ELEMENT_TIMEOUT_IN_TESTS_MS } from './elementTimeout';

/** Retries a check until it succeeds. Replaces `expect.poll`, which fails in tests that run at the same time. */
export const eventually = <T>(check: () => T | Promise<T>): Promise<T> =>
  vi.waitFor(check, { timeout: PAGE_ELEMENT_TIMEOUT_IN_TESTS_MS, interval: 300 });
