/**
 * Joins records that several tabs hold and store. A tab never overwrites the changes of another one: it joins what it knew `before`, what
 * is stored now (`theirs`) and what it holds now (`mine`).
 */

/** How each field of a record is stored. Null: the field exists only while the app runs. */
export type StoredFields<T> = { readonly [F in keyof Required<T>]: ((value: T[F]) => T[F] | undefined) | null };

export const asIs = <V>(value: V): V => value;
export const whenTrue = (value: boolean | undefined): boolean | undefined => value || undefined;
export const whenFilled = <V extends { length: number } | undefined>(value: V): V | undefined =>
  value?.length ? value : undefined;

type Values = Record<string, unknown>;

/** Compares two stored values: texts, numbers and small plain objects. */
const isSame = (a: unknown, b: unknown): boolean =>
  a === b || (typeof a === 'object' && typeof b === 'object' && JSON.stringify(a) === JSON.stringify(b));

export type StoredRecords<T> = {
  /** Prepares a record for storing: its fields in the order of `fields`, and then those that this build does not know. */
  toStored(record: T): T;
  /** Adds the changes of other tabs to this tab's records. Returns the same list if there are none. A deletion wins over a change. */
  join(before: readonly T[], theirs: readonly T[], mine: readonly T[]): readonly T[];
  /** Whether two lists contain equal records, in any order. Compares only fields that are stored. */
  isAlike(a: readonly T[], b: readonly T[]): boolean;
};

export function storedRecords<T extends object>(
  fields: StoredFields<T>,
  keyOf: (record: T) => string | number,
  /**
   * Corrects the result after two tabs have changed the same record and both versions were joined. There is no `before` if both tabs have
   * added the record.
   */
  correct: (joined: T, mine: T, theirs: T, before?: T) => T = asIs,
): StoredRecords<T> {
  type Rule = (value: unknown) => unknown;
  const rules = Object.entries(fields).filter((entry): entry is [string, Rule] => entry[1] !== null);
  const newerIn = (record: T) => Object.keys(record).filter((name) => !Object.hasOwn(fields, name));
  const byKey = (records: readonly T[]) => new Map(records.map((record) => [keyOf(record), record]));

  const changedFields = (from: T, to: T): string[] => {
    if (from === to) return [];
    const changed: string[] = [];
    for (const [name, rule] of rules) {
      const [old, next] = [(from as Values)[name], (to as Values)[name]];
      if (old !== next && !isSame(rule(old), rule(next))) changed.push(name);
    }
    const newer = [...newerIn(to), ...newerIn(from).filter((name) => !Object.hasOwn(to, name))];
    return [...changed, ...newer.filter((name) => !isSame((from as Values)[name], (to as Values)[name]))];
  };
  /**
   * Whether two lists have equal records in the same order. This quick check comes first, because usually no other tab has changed
   * anything.
   */
  const isInStep = (a: readonly T[], b: readonly T[]) =>
    a.length === b.length && a.every((record, i) => !changedFields(record, b[i]!).length);

  return {
    toStored(record) {
      const stored: Values = {};
      for (const [name, rule] of rules) {
        const value = rule((record as Values)[name]);
        if (value !== undefined) stored[name] = value;
      }
      for (const name of newerIn(record)) stored[name] = (record as Values)[name];
      return stored as T;
    },

    join(before, theirs, mine) {
      if (theirs === before || isInStep(before, theirs)) return mine;
      const known = byKey(before);
      const joined = byKey(mine);
      let changed = false;
      for (const their of theirs) {
        const key = keyOf(their);
        const old = known.get(key);
        const my = joined.get(key);
        known.delete(key);
        if (!my) {
          if (old) continue;
          joined.set(key, their);
          changed = true;
          continue;
        }
        const names = changedFields(old ?? my, their);
        if (!names.length) continue;
        const news: Values = {};
        // If both tabs have added the same record, keep the fields that only this tab's record has. The other tab has not removed them, but
        // never had them.
        for (const name of names) if (old || name in their) news[name] = (their as Values)[name];
        const next = correct({ ...my, ...news }, my, their, old);
        if (!changedFields(my, next).length) continue;
        joined.set(key, next);
        changed = true;
      }
      // Only records that another tab has deleted are left in `known` now.
      for (const key of known.keys()) changed = joined.delete(key) || changed;
      return changed ? [...joined.values()] : mine;
    },

    isAlike(a, b) {
      if (a === b || a.length !== b.length) return a === b;
      const others = byKey(b);
      return a.every((record) => {
        const other = others.get(keyOf(record));
        return other !== undefined && !changedFields(record, other).length;
      });
    },
  };
}

/** Joins maps: returns `stored` with the entries that this tab has changed between `before` and `mine`. */
export function applyOwnChanges<V>(
  before: Readonly<Record<string, V>>,
  mine: Readonly<Record<string, V>>,
  stored: Readonly<Record<string, V>>,
): Record<string, V> {
  const next = { ...stored };
  for (const key of new Set([...Object.keys(before), ...Object.keys(mine)])) {
    const value = mine[key];
    if (isSame(before[key], value)) continue;
    if (value === undefined) delete next[key];
    else next[key] = value;
  }
  return next;
}
