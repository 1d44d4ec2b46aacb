import type { ChatMessage } from '../../foundation/records';

/**
 * The messages that have arrived: those in `now` that are not in `before`. Messages that are older than all in `before` do not count,
 * because they were only loaded from storage.
 */
export function arrivals(before: readonly ChatMessage[], now: readonly ChatMessage[]): readonly ChatMessage[] {
  if (before === now) return [];
  const known = new Set(before.map(({ id }) => id));
  const oldestId = before[0]?.id ?? 0;
  return now.filter(({ id }) => id > oldestId && !known.has(id));
}
