/*
 * Drives the row limiter by hand against the store of a running gateway: the test owns the clock,
 * collects the chores instead of scheduling them, and writes the rows itself. Each step adds rows,
 * then runs the deletion, and the rows left at the end show whose were removed.
 */
import { expect, inject, test } from 'vitest';
import { runGateway } from '../testing/runGateway';
import { createAcceptedRows } from './acceptedRows';

test('when an IP network floods the gateway, only its own oldest rows about accepted envelopes are deleted', async () => {
  const { store } = await runGateway();
  const chores: (() => unknown)[] = [];
  const said: string[] = [];
  let time = 1;
  const rows = createAcceptedRows(
    {
      query: store.query,
      chores: { every: (_, run) => void chores.push(run), run: async () => {}, stop() {} },
      clock: { now: () => time, earliest: () => time },
      noteRefusal: (source) => void said.push(source),
    },
    1_000,
  );
  const columns = inject('postgresUrl') ? 'at, source, id' : 'at, source, marks';
  const add = async (network: string) => {
    rows.add(network, 100);
    // The row is written after `rows.add`, so the one that crosses the threshold is already
    // marked. Each stands for 100 counted deliveries: the first reaches 100, which is not above a
    // tenth of 1,000, and the second makes 200.
    await store.query(
      `INSERT INTO accepted (${columns}) VALUES (?, ?, ?)`,
      time,
      rows.sourceOf(network),
      `${network} ${time}`,
    );
  };
  for (; time <= 60; time++) {
    await add('192.0.2.1');
    if (time % 10 === 0) await add(`192.0.2.${time}`);
    // The first chore clears the daily counts and is left out.
    for (const run of chores.slice(1)) await run();
  }
  const left = await store.query<{ at: number; source: number }>('SELECT at, source FROM accepted ORDER BY at');
  // The column `source` has a number for an IP network that has sent very many envelopes, and 0 for all others.
  expect(left.filter(({ source }) => !source)).toHaveLength(6 + 1);
  // At 100 per row, the limit of 1,000 leaves ten marked rows. The row of time 1 has source 0, so
  // it stays too.
  expect(left.flatMap(({ at, source }) => (source ? at : []))).toEqual([51, 52, 53, 54, 55, 56, 57, 58, 59, 60]);
  expect(new Set(said)).toEqual(new Set(['192.0.2.1']));
});
