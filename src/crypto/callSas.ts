/**
 * The six digits that both people of a direct connection compare. They are only equal if each device has the
 * certificate that the other one uses, which means that nobody intercepts the connection.
 */
import { utf8 } from '../foundation/bytes';

const CALL_VERIFICATION_CODE_HASH_PREFIX = 'halvex/call-sas/1:';
const NUMBER_OF_POSSIBLE_CALL_VERIFICATION_CODES = 1_000_000;

const joinSorted = (a: string, b: string) => [a, b].sort().join('|');

function formatDigits(number: number): string {
  const digits = String(number).padStart(6, '0');
  return `${digits.slice(0, 3)} ${digits.slice(3)}`;
}

/** Computes the six digits from the fingerprints of both certificates, which can be given in any order. */
export async function computeCallSas(fingerprintA: string, fingerprintB: string): Promise<string> {
  const { subtle } = globalThis.crypto ?? {};
  if (!subtle) return computeCallSasFallback(fingerprintA, fingerprintB);
  const digest = await subtle.digest(
    'SHA-256',
    utf8(CALL_VERIFICATION_CODE_HASH_PREFIX + joinSorted(fingerprintA, fingerprintB)),
  );
  return formatDigits(new DataView(digest).getUint32(0) % NUMBER_OF_POSSIBLE_CALL_VERIFICATION_CODES);
}

/**
 * A simple hash for browsers without SHA-256. It gives other digits than SHA-256, so the two people see different
 * digits if only one of their browsers lacks SHA-256.
 */
export function computeCallSasFallback(fingerprintA: string, fingerprintB: string): string {
  let hash = 2_166_136_261;
  for (const unit of joinSorted(fingerprintA, fingerprintB).split(''))
    hash = Math.imul(hash ^ unit.charCodeAt(0), 16_777_619);
  return formatDigits(Math.abs(hash | 0) % NUMBER_OF_POSSIBLE_CALL_VERIFICATION_CODES);
}
