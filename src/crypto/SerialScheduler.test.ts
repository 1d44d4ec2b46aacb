import { expect, test } from 'vitest';
import { createSerialScheduler, type EngineState } from './SerialScheduler';

test('whoever’s letters take long to open holds up none of the others, and theirs keep their order', async () => {
  let time = 0;
  const opened: string[] = [];
  const term = { epoch: 1, owner: 'tab' };
  const engine = { take_changes: () => ({}) } as EngineState['engine'];
  const scheduler = createSerialScheduler({
    ...{ now: () => time, term: () => term, persist: async () => {}, lost() {} },
    load: async () => ({ engine, term, spkRotatedAt: 0 }),
  });
  const open = (from: string, name: string, tookMs: number) =>
    scheduler.schedule(
      () => {
        opened.push(name);
        time += tookMs;
      },
      { leads: true, patience: 1, from },
    );
  const dear = ['bea1', 'bea2', 'bea3'].map((name) => open('bea', name, 200));
  await Promise.all([...dear, open('cal', 'cal1', 1), open('cal', 'cal2', 1)]);
  expect(opened).toEqual(['bea1', 'cal1', 'cal2', 'bea2', 'bea3']);
});
