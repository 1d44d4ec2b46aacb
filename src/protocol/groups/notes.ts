/**
 * What a log notes of people, of whom thousands may have come and gone. Nothing in it ever changes: whoever tries something out goes on
 * from what there was. A new note copies only the latest of them, and all of them now and then.
 */
import type { Did } from '../../foundation/records';

/** As it is stored. */
export type Plain<V> = Readonly<Record<string, V>>;
export type Notes<V> = {
  readonly all: Plain<V>;
  /** They count before what stands in `all`; nothing, where a note was struck out. */
  readonly latest: ReadonlyMap<string, V | undefined>;
};

/** When there are more of the latest, all are copied: where thousands came and went, neither costs more than the other. */
const MOST_LATEST = 250;

export const toNotes = <V>(all: Plain<V> = {}): Notes<V> => ({ all, latest: new Map() });

export function toPlain<V>({ all, latest }: Notes<V>): Plain<V> {
  if (!latest.size) return all;
  const next: Record<string, V> = { ...all };
  for (const [name, note] of latest)
    if (note === undefined) delete next[name];
    else next[name] = note;
  return next;
}

export function noteOf<V>({ all, latest }: Notes<V>, name: Did): V | undefined {
  if (latest.has(name)) return latest.get(name);
  return Object.hasOwn(all, name) ? all[name] : undefined;
}

/** The same when there is nothing new. */
export function withNotes<V>(
  notes: Notes<V>,
  changes: Iterable<readonly [name: string, note: V | undefined]>,
): Notes<V> {
  const news = [...changes];
  if (!news.length) return notes;
  const latest = new Map(notes.latest);
  for (const [name, note] of news) latest.set(name, note);
  const next = { all: notes.all, latest };
  return latest.size > MOST_LATEST ? toNotes(toPlain(next)) : next;
}
