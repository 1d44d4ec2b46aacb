import { LAST_DATE, readNumber } from '../../foundation/readers';
import type { Time } from '../../foundation/records';

/** Until when something holds: 0 means for good, and a negative number that it holds no longer. */
export function readEnd(value: unknown): Time | undefined {
  const end = readNumber(value);
  return end === undefined ? undefined : Math.max(-1, Math.min(end, LAST_DATE));
}
