/**
 * An immutable map for what a group's log knows about people. Thousands of people may have joined and left, so a change
 * must not copy all entries: it copies only the latest ones, and all of them once in a while.
 */
import type { Did } from '../../foundation/records';

/** An immutable map in the form in which it is stored. */
export type StoredMap<V> = Readonly<Record<string, V>>;
export type ImmutableMap<V> = {
  readonly all: StoredMap<V>;
  /** The latest changes of an immutable map, which replace entries of `all`. An undefined value means that the entry was deleted. */
  readonly latest: ReadonlyMap<string, V | undefined>;
};

/**
 * An immutable map keeps its latest changes apart from its other entries, so that each new change copies only these. If there are more than
 * this, they are merged into the other entries.
 */
const MAX_CHANGES_BEFORE_IMMUTABLE_MAP_IS_COPIED = 250;

export const toImmutableMap = <V>(all: StoredMap<V> = {}): ImmutableMap<V> => ({ all, latest: new Map() });

export function toPlainObject<V>({ all, latest }: ImmutableMap<V>): StoredMap<V> {
  if (!latest.size) return all;
  const next: Record<string, V> = { ...all };
  for (const [name, note] of latest)
    if (note === undefined) delete next[name];
    else next[name] = note;
  return next;
}

export function getEntry<V>({ all, latest }: ImmutableMap<V>, name: Did): V | undefined {
  if (latest.has(name)) return latest.get(name);
  return Object.hasOwn(all, name) ? all[name] : undefined;
}

/** Returns a copy of the map with these changes, or the map itself if the list of changes is empty. */
export function withEntries<V>(
  notes: ImmutableMap<V>,
  changes: Iterable<readonly [name: string, note: V | undefined]>,
): ImmutableMap<V> {
  const news = [...changes];
  if (!news.length) return notes;
  const latest = new Map(notes.latest);
  for (const [name, note] of news) latest.set(name, note);
  const next = { all: notes.all, latest };
  return latest.size > MAX_CHANGES_BEFORE_IMMUTABLE_MAP_IS_COPIED ? toImmutableMap(toPlainObject(next)) : next;
}
