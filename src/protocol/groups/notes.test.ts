/*
 * Uses a mutable Map as the model for the notes, and compares stored versions with it at the end.
 */
import { expect, test } from 'vitest';
import { noteOf, toNotes, toPlain, withEntries } from './notes';

test('changing an immutable map leaves all earlier versions unchanged', () => {
  const plain = new Map<string, number>();
  let notes = toNotes<number>();
  const former: [typeof notes, object][] = [];
  for (let i = 0; i < 2_000; i++) {
    const name = `did:${(i * 7) % 600}`;
    if (i % 5) plain.set(name, i);
    else plain.delete(name);
    notes = withEntries(notes, [[name, i % 5 ? i : undefined]]);
    expect(noteOf(notes, name)).toBe(plain.get(name));
    // The Map is copied since it goes on changing; the notes are kept as they are, to show later
    // changes.
    if (i % 100 === 0) former.push([notes, Object.fromEntries(plain)]);
  }
  for (const [then, expected] of former) expect(toPlain(then)).toEqual(expected);
});
