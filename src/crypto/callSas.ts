/**
 * The six digits that both sides of a direct connection read out to each other: the same only if each has the certificate that
 * the other one uses.
 */
import { utf8 } from '../foundation/bytes';

const DOMAIN = 'halvex/call-sas/1:';
const MOST = 1_000_000;

const inOrder = (a: string, b: string) => [a, b].sort().join('|');

function inGroups(number: number): string {
  const digits = String(number).padStart(6, '0');
  return `${digits.slice(0, 3)} ${digits.slice(3)}`;
}

/** In whichever order the two fingerprints come. */
export async function computeCallSas(fingerprintA: string, fingerprintB: string): Promise<string> {
  const { subtle } = globalThis.crypto ?? {};
  if (!subtle) return computeCallSasFallback(fingerprintA, fingerprintB);
  const digest = await subtle.digest('SHA-256', utf8(DOMAIN + inOrder(fingerprintA, fingerprintB)));
  return inGroups(new DataView(digest).getUint32(0) % MOST);
}

/** Where the platform has no digest. Differs from what the others show. */
export function computeCallSasFallback(fingerprintA: string, fingerprintB: string): string {
  let hash = 2_166_136_261;
  for (const unit of inOrder(fingerprintA, fingerprintB).split(''))
    hash = Math.imul(hash ^ unit.charCodeAt(0), 16_777_619);
  return inGroups(Math.abs(hash | 0) % MOST);
}
