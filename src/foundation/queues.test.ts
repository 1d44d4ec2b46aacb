import { expect, test } from 'vitest';
import { createQueues } from './queues';

test('work under one name keeps its order, also past a failure; other names wait for nothing', async () => {
  const inTurnOf = createQueues();
  const done: string[] = [];
  let goOn = () => {};
  const pause = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  const job = (name: string, before?: Promise<void>) => async () => {
    await before;
    done.push(name);
    if (name === 'a1') throw new Error(name);
  };
  const runs = [inTurnOf('a', job('a1', pause)), inTurnOf('a', job('a2')), inTurnOf('b', job('b1'))];
  await runs[2];
  expect(done).toEqual(['b1']);
  goOn();
  expect((await Promise.allSettled(runs)).map(({ status }) => status)).toEqual(['rejected', 'fulfilled', 'fulfilled']);
  await inTurnOf('a', job('a3'));
  expect(done).toEqual(['b1', 'a1', 'a2', 'a3']);
});
