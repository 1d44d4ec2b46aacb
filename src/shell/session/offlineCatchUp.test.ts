import { expect, test, vi } from 'vitest';
import { createOfflineCatchUp } from './offlineCatchUp';

test('only messages that were written before the login are counted as missed', () => {
  vi.useFakeTimers({ now: 50_000 });
  const counts: number[] = [];
  const catchUp = createOfflineCatchUp({ now: Date.now, isVisible: () => true });
  catchUp.startWindow((count) => counts.push(count));
  vi.advanceTimersByTime(300);
  for (const id of [20_000, 49_999, 50_200]) catchUp.countMessage(id);
  vi.runAllTimers();
  vi.useRealTimers();
  expect(counts).toEqual([2]);
});
