import { expect, test } from 'vitest';
import { cutHeaviest } from './cutHeaviest';

test.each([
  ['nobody while there is room', 'a3 a3 b4', 10, ''],
  ['the largest of the network with the most, not the largest of all', 'a2 a3 a2 b6', 11, 'a3'],
  ['of others, once they have more', 'a3 a3 b5 a1', 6, 'a3 b5'],
  ['the first of those that are alike', 'b1 a1 a1 a1', 2, 'a1 a1'],
])('too much data in memory disconnects %s', (_, all, most, expected) => {
  const cut: string[] = [];
  cutHeaviest(all.split(' '), most, {
    amountOf: (part) => Number(part[1]),
    sourceOf: (part) => part[0]!,
    cut: (part) => cut.push(part),
  });
  expect(cut.join(' ')).toBe(expected);
});
