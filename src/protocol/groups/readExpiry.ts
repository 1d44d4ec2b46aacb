import { MAX_VALID_TIMESTAMP_MS, readNumber } from '../../foundation/readers';
import type { Time } from '../../foundation/records';

/** Reads the time until which a mute or link lasts. 0 means without an end, and a negative number that it has ended. */
export function readExpiry(value: unknown): Time | undefined {
  const end = readNumber(value);
  return end === undefined ? undefined : Math.max(-1, Math.min(end, MAX_VALID_TIMESTAMP_MS));
}
