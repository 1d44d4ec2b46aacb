import { vi } from 'vitest';

/** Waits until `check` passes. The long timeout is for real cryptography on a busy machine. */
export const eventually = <T>(check: () => T | Promise<T>): Promise<T> =>
  vi.waitFor(check, { timeout: 120_000, interval: 5 });
