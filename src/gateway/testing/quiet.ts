import { afterEach, beforeEach, vi } from 'vitest';

/** Lost connections are logged; where a test loses them on purpose, nobody needs to read that. */
export function keepQuiet(): void {
  beforeEach(() => {
    vi.spyOn(console, 'warn').mockReturnValue();
    vi.spyOn(console, 'info').mockReturnValue();
  });
  afterEach(() => void vi.restoreAllMocks());
}
