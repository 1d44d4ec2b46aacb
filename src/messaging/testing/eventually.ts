import { vi } from 'vitest';

/** Real cryptography on a busy machine takes its time. */
export const eventually = <T>(check: () => T | Promise<T>): Promise<T> =>
  vi.waitFor(check, { timeout: 120_000, interval: 5 });
