import { expect, test } from 'vitest';
import { createSerialScheduler, type EngineState } from './SerialScheduler';

test('a sender whose messages take long to decrypt does not delay other senders', async () => {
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
      { leads: true, priority: 1, from },
    );
  const slowMessages = ['bea1', 'bea2', 'bea3'].map((name) => open('bea', name, 200));
  await Promise.all([...slowMessages, open('cal', 'cal1', 1), open('cal', 'cal2', 1)]);
  expect(opened).toEqual(['bea1', 'cal1', 'cal2', 'bea2', 'bea3']);
});
