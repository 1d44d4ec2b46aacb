import { LAST_DATE, readNumber } from '../../foundation/readers';
import type { Time } from '../../foundation/records';

/**
 * Until when something holds: 0 for good, and below it no longer. Whoever reads a log has to find the same, whatever their version, so
 * this refuses nothing that can be compared.
 */
export function readEnd(value: unknown): Time | undefined {
  const end = readNumber(value);
  return end === undefined ? undefined : Math.max(-1, Math.min(end, LAST_DATE));
}
