/*
 * Makes the same 2,000 changes to a mutable Map and to the immutable one, which must agree after
 * each.
 */
import { expect, test } from 'vitest';
import { getEntry, toImmutableMap, toPlainObject, withEntries } from './immutableMap';

test('changing an immutable map leaves all earlier versions unchanged', () => {
  const plain = new Map<string, number>();
  let notes = toImmutableMap<number>();
  const former: [typeof notes, object][] = [];
  for (let i = 0; i < 2_000; i++) {
    // The 600 names exceed the limit of 250 latest changes, so merges happen too, first at `i` =
    // 250.
    const name = `did:${(i * 7) % 600}`;
    if (i % 5) plain.set(name, i);
    else plain.delete(name);
    notes = withEntries(notes, [[name, i % 5 ? i : undefined]]);
    expect(getEntry(notes, name)).toBe(plain.get(name));
    if (i % 100 === 0) former.push([notes, Object.fromEntries(plain)]);
  }
  for (const [then, expected] of former) expect(toPlainObject(then)).toEqual(expected);
});
