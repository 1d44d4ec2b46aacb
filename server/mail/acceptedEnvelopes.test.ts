/*
 * Checks the list of accepted envelopes through its own methods. The first test runs random steps
 * beside a plain Map that holds the expected result; the second fills the list to its limits and
 * counts what each network keeps.
 */
import { randomInt } from 'node:crypto';
import { expect, test } from 'vitest';
import { fingerprint } from '../credentials';
import { createAcceptedEnvelopes } from './acceptedEnvelopes';

test('the gateway recognises a repeated envelope as long as it remembers the first one, however many others it has forgotten', () => {
  const accepted = createAcceptedEnvelopes(10_000);
  const list = new Map<number, string>();
  for (let time = 1; time <= 20_000; time++) {
    const entry = accepted.add(`192.0.2.${randomInt(5)}`, fingerprint(`letter ${time}`), time);
    if (randomInt(10)) list.set(time, fingerprint(`letter ${time}`));
    else accepted.undo(entry);
    // Undone entries keep their places, so 8,000 remembered ones take up about 8,900 of the
    // 10,000. Forgetting some by then prevents evictions, which the Map would not notice.
    if (randomInt(500) && list.size < 8_000) continue;
    const old = time - randomInt(2_000);
    accepted.dropUntil(old);
    for (const [one] of list) if (one <= old) list.delete(one);
  }
  // With an empty Map, the loop below would pass even if nothing could be found.
  expect(list.size).toBeGreaterThan(0);
  for (let time = 1; time <= 20_000; time++)
    expect(accepted.find(fingerprint(`letter ${time}`))).toBe(list.has(time) ? time : undefined);
});

test('an IP network that floods the gateway pushes out only its own oldest entries in the list of accepted envelopes', () => {
  const accepted = createAcceptedEnvelopes(10_000, 2_000);
  // Counting works because the envelopes are added with time 1: `find` returns undefined for a
  // time of 0.
  const count = (name: string, most: number) =>
    Array.from({ length: most }, (_, i) => accepted.find(fingerprint(`${name} ${i}`))).filter(Boolean).length;
  for (let i = 0; i < 1_000; i++) accepted.add('honest', fingerprint(`honest ${i}`), 1);
  for (let i = 0; i < 30_000; i++) accepted.add('flood', fingerprint(`flood ${i}`), 1);
  expect(count('honest', 1_000)).toBe(1_000);
  expect(count('flood', 30_000)).toBe(2_000);
  expect(accepted.find(fingerprint('flood 29999'))).toBe(1);
  // Five IP networks flood the gateway until its list of accepted envelopes is full. Then the gateway deletes their oldest entries from
  // this list, and none of the honest network.
  for (let i = 0; i < 30_000; i++) accepted.add(`flood ${i % 5}`, fingerprint(`other ${i}`), 1);
  // When the list is full, six flooding networks share 9,000 places, so the largest has at least
  // 1,500, more than the honest 1,000.
  expect([count('honest', 1_000), accepted.find(fingerprint('other 29999'))]).toEqual([1_000, 1]);
});
