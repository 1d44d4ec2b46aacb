import { expect, test } from 'vitest';
import { createQueues, createRankedQueue } from './queues';

test('jobs of one queue run in order even after one has failed, and other queues do not wait for them', async () => {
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

test('the waiting job with the lowest rank runs next, and jobs of the same rank keep their order', async () => {
  const inRank = createRankedQueue();
  const done: string[] = [];
  const jobs = ['2a', '3a', '2b', '1a', '3b', '1b'].map((name) =>
    inRank(Number(name[0]), async () => {
      done.push(name);
      if (name === '1a') throw new Error(name);
    }),
  );
  expect((await Promise.allSettled(jobs)).filter(({ status }) => status === 'rejected')).toHaveLength(1);
  expect(done).toEqual(['2a', '1a', '1b', '2b', '3a', '3b']);
});
