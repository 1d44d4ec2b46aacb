import { utf8 } from '../../foundation/bytes';
import type { Did } from '../../foundation/records';
import { concat, sha512 } from './primitives';

type Person = { did: Did; identityKey: Uint8Array };

/** Makes it slow to search for a key whose digits look alike. */
const ROUNDS = 5_200;

/** Sixty digits that two people compare. Both halves are sorted, so both see the same. */
export const safetyNumber = (a: Person, b: Person): string => [halfOf(a), halfOf(b)].sort().join(' ');

function halfOf({ did, identityKey }: Person): string {
  let hash = concat(Uint8Array.of(0, 0), identityKey, utf8(did));
  for (let round = 0; round < ROUNDS; round++) hash = sha512(concat(hash, identityKey));
  const view = new DataView(hash.buffer, hash.byteOffset);
  const groups = Array.from({ length: 6 }, (_, i) => view.getUint8(5 * i) * 2 ** 32 + view.getUint32(5 * i + 1));
  return groups.map((group) => String(group % 100_000).padStart(5, '0')).join(' ');
}
