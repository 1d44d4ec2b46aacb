import { expect, test } from 'vitest';
import { BEA, CAL, GROUP, ME } from '../testing/fixtures';
import { sharesIn } from './transferProgress';

test('the progress of a person who receives a file shows only in conversations with that person', () => {
  const offered = { dids: [BEA, CAL, GROUP], fetched: { [BEA]: 1 } };
  const groups = [{ id: GROUP, name: 'Wedding', members: [ME, BEA] }];
  expect([BEA, CAL, GROUP].map((did) => sharesIn(offered, did, groups as never))).toEqual([[1], [], [1]]);
});
