/*
 * Drives the door through real turns of the event loop, while the clock behind `performance` is
 * faked and moves only when the test advances it.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { createDoor } from './door';

test('whoever comes in a crowd holds up neither those who still knock nor who comes alone', async () => {
  // A busy machine may need longer for one round than they wait.
  vi.useFakeTimers({ toFake: ['performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const door = createDoor();
  const served: string[] = [];
  const enter = (name: string) => door.enter(name, () => served.push(name));
  const rounds = async (count: number, each = () => {}) => {
    for (let i = 0; i < count; i++) {
      each();
      await new Promise(setImmediate);
    }
  };
  for (let i = 0; i < 1_000; i++) enter('crowd');
  // The clock stands still during these rounds, so the 20 ms cannot run out and nobody is served.
  await rounds(3, door.knock);
  expect(served).toEqual([]);
  enter('ann');
  // They may knock for ever.
  for (let ms = 0; !served.length && ms < 500; ms++) {
    vi.advanceTimersByTime(1);
    await rounds(1, door.knock);
  }
  expect(served.slice(0, 2).sort()).toEqual(['ann', 'crowd']);
  // One entry of the crowd leaves in each round, so 1,100 rounds are enough for the 999 left.
  await rounds(1_100);
  expect(served).toHaveLength(1_001);
});
