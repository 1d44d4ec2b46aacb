/*
 * Recomputes beacon ids and digits by hand and compares them with what the module returns.
 */
import { expect, test } from 'vitest';
import { sha256Hex } from '../../../foundation/bytes';
import { deriveSas, generateBeacon } from './proximityBeacon';

test('when two people who stand together add each other, both phones show the same four digits, and each time new ones', () => {
  const [a, b] = [generateBeacon('aa'), generateBeacon('bb')];
  expect(a.beaconId).toBe(sha256Hex(`aa:${a.proximityNonce}`).slice(0, 16));
  expect([a.expiresAt - a.timestamp, a.rssiEstimate]).toEqual([60_000, -45]);
  // Here b initiates: the keys are sorted, but the nonces keep the order of initiator and
  // responder.
  const hash = sha256Hex(`aa:bb:${b.proximityNonce}:${a.proximityNonce}`);
  // For example, 00002715 is 10005, which leaves 5 and shows as "0005".
  const digits = String(Number.parseInt(hash.slice(0, 8), 16) % 10_000).padStart(4, '0');
  expect(deriveSas(b, a)).toMatchObject({ sasCode: digits, initiatorPubKeyHex: 'bb', responderPubKeyHex: 'aa' });
  const codes = new Set(Array.from({ length: 20 }, () => deriveSas(generateBeacon('aa'), b).sasCode));
  expect(codes.size).toBeGreaterThan(10);
});
