import { expect, test, vi } from 'vitest';
import type { App } from '../../foundation/app';
import { setLocale, translate } from '../../foundation/translate';
import { createUnheard } from '.';

const findUnheard = vi.hoisted(() => vi.fn());
vi.mock('./findUnheard', () => ({ findUnheard }));

test.each([
  ['it never ends', () => new Promise(() => {})],
  ['it fails', () => Promise.reject(new Error('Not loaded'))],
])(
  'a user who signs out is warned within seconds, even if the search for undelivered changes fails or never ends: %s',
  async (_, look) => {
    vi.useFakeTimers();
    setLocale('en');
    findUnheard.mockImplementation(look);
    const { warning } = createUnheard({ store: { get: () => ({}) }, services: {} } as unknown as App);
    const told = warning();
    await vi.advanceTimersByTimeAsync(5_000);
    expect(await told).toBe(translate('common.maybeUnheard'));
    vi.useRealTimers();
  },
);
