import { utf8 } from '../../foundation/bytes';
import type { Did } from '../../foundation/records';
import { concat, sha512 } from './primitives';

type Person = { did: Did; identityKey: Uint8Array };

/** The hash is computed so many times to make it expensive to search for another key with a similar safety number. */
const SAFETY_NUMBER_HASH_ROUNDS = 5_200;

/**
 * The sixty digits by which two people check each other's keys: thirty for each person. The two halves are sorted, so
 * both people see the same number.
 */
export const safetyNumber = (a: Person, b: Person): string => [halfOf(a), halfOf(b)].sort().join(' ');

function halfOf({ did, identityKey }: Person): string {
  let hash = concat(Uint8Array.of(0, 0), identityKey, utf8(did));
  for (let round = 0; round < SAFETY_NUMBER_HASH_ROUNDS; round++) hash = sha512(concat(hash, identityKey));
  const view = new DataView(hash.buffer, hash.byteOffset);
  const groups = Array.from({ length: 6 }, (_, i) => view.getUint8(5 * i) * 2 ** 32 + view.getUint32(5 * i + 1));
  return groups.map((group) => String(group % 100_000).padStart(5, '0')).join(' ');
}
