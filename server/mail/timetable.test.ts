/*
 * Applies random adds and removals at both ends to the timetable and to a plain array, and
 * compares size, first time and all lookups after each step.
 */
import { randomInt } from 'node:crypto';
import { expect, test } from 'vitest';
import { fingerprint } from '../credentials';
import { createTimetable } from './timetable';

test('finds what a plain list has, whatever comes, goes first, or is taken back', () => {
  const table = createTimetable(16);
  let list: { text: string; time: number }[] = [];
  // More texts than the 16 places, so some lookups must find nothing.
  const texts = Array.from({ length: 40 }, (_, i) => fingerprint(String(i)));
  for (let time = 1; time < 3_000; time++) {
    const text = texts[randomInt(texts.length)]!;
    const kind = randomInt(8);
    // With an empty list this falls through to an add, since a drop would make the table's size
    // negative.
    if (kind === 0 && list.length) {
      table.dropFirst();
      list.shift();
    } else if (kind === 1 && list.length) {
      table.dropLast();
      list.pop();
    } else if (!list.some((one) => one.text === text)) {
      table.add(text, time);
      // The 17th entry pushes out the oldest, as `add` does in a full table.
      list = [...list, { text, time }].slice(-16);
    }
    expect(table.size).toBe(list.length);
    expect(table.first()).toBe(list[0]?.time);
    const found = texts.map((one) => table.find(one));
    expect(found).toEqual(texts.map((one) => list.find((entry) => entry.text === one)?.time));
  }
});
