/*
 * Checks that `sharesIn` counts a receiver's share in their own conversation and in a group they
 * belong to, but not in another person's.
 */
import { expect, test } from 'vitest';
import { BEA, CAL, GROUP_DID, ME } from '../testing/fixtures';
import { sharesIn } from './transferProgress';

test('the progress of a person who receives a file shows only in conversations with that person', () => {
  const offered = { dids: [BEA, CAL, GROUP_DID], fetched: { [BEA]: 1 } };
  const groups = [{ id: GROUP_DID, name: 'Wedding', members: [ME, BEA] }];
  expect([BEA, CAL, GROUP_DID].map((did) => sharesIn(offered, did, groups as never))).toEqual([[1], [], [1]]);
});
