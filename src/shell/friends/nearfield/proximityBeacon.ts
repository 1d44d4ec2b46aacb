/** What two devices that are close together send each other, and the digits that both show, so that people can compare them. */
import { randomHex, sha256Hex } from '../../../foundation/bytes';

/** A device introduces itself to nearby devices by a beacon, which is valid for this long. */
export const BEACON_TTL_MS = 60_000;

export type ProximityBeacon = {
  beaconId: string;
  proximityNonce: string;
  timestamp: number;
  expiresAt: number;
  ephemeralPublicKeyHex: string;
  rssiEstimate: number;
};

export function generateBeacon(publicKeyHex: string, rssiEstimate = -45): ProximityBeacon {
  const proximityNonce = randomHex(8);
  const timestamp = Date.now();
  return {
    beaconId: sha256Hex(`${publicKeyHex}:${proximityNonce}`).slice(0, 16),
    proximityNonce,
    timestamp,
    expiresAt: timestamp + BEACON_TTL_MS,
    ephemeralPublicKeyHex: publicKeyHex,
    rssiEstimate,
  };
}

/** Computes the four digits that people compare. Both devices get the same ones, and each pairing gets new ones. */
export function deriveSas(initiator: ProximityBeacon, responder: ProximityBeacon) {
  const [initiatorPubKeyHex, responderPubKeyHex] = [initiator.ephemeralPublicKeyHex, responder.ephemeralPublicKeyHex];
  const keys = [initiatorPubKeyHex, responderPubKeyHex].sort();
  const hash = sha256Hex([...keys, initiator.proximityNonce, responder.proximityNonce].join(':'));
  const sasCode = String(Number.parseInt(hash.slice(0, 8), 16) % 10_000).padStart(4, '0');
  return { sasCode, initiatorPubKeyHex, responderPubKeyHex, establishedAt: Date.now() };
}
