import { expect, test } from 'vitest';
import { createDoor } from './door';

test('whoever comes in a crowd holds up neither those who still knock nor who comes alone', async () => {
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
  await rounds(3, door.knock);
  expect(served).toEqual([]);
  enter('ann');
  // They may knock for ever.
  const until = performance.now() + 500;
  while (!served.length && performance.now() < until) await rounds(1, door.knock);
  expect(served.slice(0, 2).sort()).toEqual(['ann', 'crowd']);
  await rounds(1_100);
  expect(served).toHaveLength(1_001);
});
