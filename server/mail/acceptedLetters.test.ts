/*
 * Runs the store of accepted letters beside a plain array that gets the same random additions,
 * undos and expiry, so the array defines the right answers. A second test floods a small store and
 * counts which letters are still found. Fingerprints come from readable names, so a lookup can
 * rebuild them later.
 */
import { randomInt } from 'node:crypto';
import { expect, test } from 'vitest';
import { fingerprint } from '../credentials';
import { createAcceptedLetters } from './acceptedLetters';

type Entry = { network: string; print: string; marks: string[]; time: number };

test('finds what a plain list has, whatever is added, undone or too old', () => {
  const letters = createAcceptedLetters();
  let list: Entry[] = [];
  for (let time = 1; time <= 6_000; time++) {
    const print = fingerprint(`letter ${time}`);
    const marks = Array.from({ length: 1 + randomInt(randomInt(1, 20)) }, (_, i) => fingerprint(`${time} to ${i}`));
    const network = `192.0.2.${randomInt(5)}`;
    const slot = letters.add(network, print, marks, time);
    if (randomInt(10)) list.push({ network, print, marks, time });
    else letters.undo(slot);
    if (randomInt(500)) continue;
    const old = time - randomInt(1_000);
    letters.dropUntil(old);
    list = list.filter((one) => one.time > old);
  }
  for (let time = 1; time <= 6_000; time++) {
    const print = fingerprint(`letter ${time}`);
    const entry = list.find((one) => one.time === time);
    // A letter has 1 to 19 marks, so asking for 21 also checks marks that were never added. For an
    // undone or dropped letter, all 21 must be missing.
    const found = Array.from({ length: 21 }, (_, i) => letters.find(print, fingerprint(`${time} to ${i}`)));
    expect(found).toEqual(found.map((_, i) => (i < (entry?.marks.length ?? 0) ? time : undefined)));
  }
});

test('a flood pushes out its own oldest letters, and none from elsewhere', () => {
  const letters = createAcceptedLetters(5_000, 16_384);
  // Every letter gets time 1, so only the order of adding decides which one is oldest.
  const add = (network: string, name: string) => letters.add(network, fingerprint(name), [fingerprint(name)], 1);
  const has = (name: string) => letters.find(fingerprint(name), fingerprint(name)) !== undefined;
  const count = (name: string, most: number) =>
    Array.from({ length: most }, (_, i) => has(`${name} ${i}`)).filter(Boolean).length;
  for (let i = 0; i < 1_000; i++) add('honest', `honest ${i}`);
  // One address alone reaches its own limit, and many together that of the table.
  for (let i = 0; i < 20_000; i++) add('flood', `flood ${i}`);
  expect([count('honest', 1_000), count('flood', 20_000), has('flood 19999'), has('flood 0')]).toEqual([
    1_000,
    5_000,
    true,
    false,
  ]);
  // Five networks send 8,000 letters each. At 5,000 each they could keep 25,000, so the limit of
  // 16,384 is reached first.
  for (let i = 0; i < 40_000; i++) add(`flood ${i % 5}`, `other ${i}`);
  expect([count('honest', 1_000), has('other 39999')]).toEqual([1_000, true]);
});
