import { expect, test } from 'vitest';
import { cutHeaviest } from './cutHeaviest';

test.each([
  ['nobody is disconnected before the limit is reached', 'a3 a3 b4', 10, ''],
  ['the largest client of the largest network is disconnected, and not the largest of all', 'a2 a3 a2 b6', 11, 'a3'],
  ['clients of another network are disconnected as soon as that one uses more', 'a3 a3 b5 a1', 6, 'a3 b5'],
  ['the first of several equal clients is disconnected', 'b1 a1 a1 a1', 2, 'a1 a1'],
])('if clients use too much memory, %s', (_, all, most, expected) => {
  const cut: string[] = [];
  cutHeaviest(all.split(' '), most, {
    amountOf: (part) => Number(part[1]),
    sourceOf: (part) => part[0]!,
    cut: (part) => cut.push(part),
  });
  expect(cut.join(' ')).toBe(expected);
});
