import { expect, test } from 'vitest';
import { cutHeaviest } from './cutHeaviest';

test.each([
  ['no client is disconnected while all of them together stay within the limit', 'a3 a3 b4', 10, ''],
  [
    'the largest client of the network that uses the most is disconnected, even if another client elsewhere is larger',
    'a2 a3 a2 b6',
    11,
    'a3',
  ],
  [
    'clients of a second network are disconnected as soon as it uses more than the first one',
    'a3 a3 b5 a1',
    6,
    'a3 b5',
  ],
  ['if all clients of a network use the same amount, the first ones are disconnected', 'b1 a1 a1 a1', 2, 'a1 a1'],
])(
  'if clients use too much memory, those of the network that uses the most are disconnected first: %s',
  (_, all, most, expected) => {
    const cut: string[] = [];
    cutHeaviest(all.split(' '), most, {
      amountOf: (part) => Number(part[1]),
      sourceOf: (part) => part[0]!,
      cut: (part) => cut.push(part),
    });
    expect(cut.join(' ')).toBe(expected);
  },
);
