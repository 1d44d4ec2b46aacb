import { afterEach, beforeEach, vi } from 'vitest';

/** Hides the log messages about lost connections in tests that cause them on purpose. */
export function keepQuiet(): void {
  beforeEach(() => {
    vi.spyOn(console, 'warn').mockReturnValue();
    vi.spyOn(console, 'info').mockReturnValue();
  });
  afterEach(() => void vi.restoreAllMocks());
}
