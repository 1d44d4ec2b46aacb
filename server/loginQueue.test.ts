import { expect, onTestFinished, test, vi } from 'vitest';
import { createLoginQueue } from './loginQueue';

test('when a thousand people from one network log in at the same moment, a person from another network does not wait for all of them', async () => {
  // The test moves the time itself. On a busy machine, one round of the event loop may take longer than the longest delay of a login.
  vi.useFakeTimers({ toFake: ['performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const queue = createLoginQueue();
  const served: string[] = [];
  const enter = (name: string) => queue.add(name, () => served.push(name));
  const rounds = async (count: number, each = () => {}) => {
    for (let i = 0; i < count; i++) {
      each();
      await new Promise(setImmediate);
    }
  };
  for (let i = 0; i < 1_000; i++) enter('crowd');
  await rounds(3, queue.noteConnection);
  expect(served).toEqual([]);
  enter('ann');
  // New connections keep arriving while Ann waits for her login.
  for (let ms = 0; !served.length && ms < 500; ms++) {
    vi.advanceTimersByTime(1);
    await rounds(1, queue.noteConnection);
  }
  expect(served.slice(0, 2).sort()).toEqual(['ann', 'crowd']);
  await rounds(1_100);
  expect(served).toHaveLength(1_001);
});
