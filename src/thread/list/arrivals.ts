import type { ChatMessage } from '../../foundation/records';

/** The messages in `now` that are not in `before`. Older messages that were only loaded again do not count. */
export function arrivals(before: readonly ChatMessage[], now: readonly ChatMessage[]): readonly ChatMessage[] {
  if (before === now) return [];
  const known = new Set(before.map(({ id }) => id));
  const oldestId = before[0]?.id ?? 0;
  return now.filter(({ id }) => id > oldestId && !known.has(id));
}
