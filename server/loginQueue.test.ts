import { expect, onTestFinished, test, vi } from 'vitest';
import { createLoginQueue } from './loginQueue';

test('a crowd of new connections delays neither other newcomers nor a client that connects alone', async () => {
  // A busy machine may need longer for one round of the event loop than logins have to wait, so the test controls the time.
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
  // Meanwhile, new connections keep arriving without end.
  for (let ms = 0; !served.length && ms < 500; ms++) {
    vi.advanceTimersByTime(1);
    await rounds(1, queue.noteConnection);
  }
  expect(served.slice(0, 2).sort()).toEqual(['ann', 'crowd']);
  await rounds(1_100);
  expect(served).toHaveLength(1_001);
});
