/**
 * Creates and checks proofs of identity: the gateway's own key, the signature by which a client proves that it owns a DID, and the access
 * tokens for https requests.
 */
import {
  createHash,
  createHmac,
  createPublicKey,
  generateKeyPairSync,
  hash,
  randomBytes,
  timingSafeEqual,
  verify,
} from 'node:crypto';
import { normalizeDid, PERSON_DID_PATTERN, QUOR_DID_PREFIX } from '../src/foundation/did';
import { readFields } from '../src/foundation/readers';
import type { Did } from '../src/foundation/records';
import { one, type Store } from './store/store';

const ACCESS_TOKEN_LIFETIME_DAYS = 30;

export const DID_LENGTH = QUOR_DID_PREFIX.length + 32;

/** Brings a person's DID into its normal form. Undefined if the value is not the DID of a person. */
export function personDid(value: unknown): Did | undefined {
  if (typeof value !== 'string' || value.length > 100) return undefined;
  if (PERSON_DID_PATTERN.test(value)) return value;
  const did = normalizeDid(value);
  return PERSON_DID_PATTERN.test(did) ? did : undefined;
}

export const sha256 = (data: string | Uint8Array) => createHash('sha256').update(data);

/**
 * Shortens a text to a hash by which it can be recognised. It is short because millions of hashes are stored, but long enough that no two
 * texts get the same one by chance.
 */
export const fingerprint = (text: string): string => hash('sha256', text, 'base64').slice(0, 12);

/**
 * Reads a secret from the database, so that all gateways with the same database use the same secret. The first gateway that needs it
 * creates it.
 */
export async function secretFrom({ query }: Store, name: string, make: () => string): Promise<string> {
  const find = () => one(query<{ value: string }>('SELECT value FROM secrets WHERE name = ?', name));
  const known = await find();
  if (known) return known.value;
  await query('INSERT INTO secrets VALUES (?, ?) ON CONFLICT (name) DO NOTHING', name, make());
  return (await find())!.value;
}

const didOfKey = (key: Uint8Array): Did => QUOR_DID_PREFIX + sha256(key).digest('hex').slice(0, 32);

/**
 * Joins fields into one sequence of bytes for a signature. The length of each field comes before it. Without that, "ab" and "c" would give
 * the same bytes as "a" and "bc".
 */
function joinFields(...fields: string[]): Buffer {
  return Buffer.concat(
    fields.flatMap((field) => {
      const bytes = Buffer.from(field);
      const length = Buffer.alloc(4);
      length.writeUInt32BE(bytes.length);
      return [length, bytes];
    }),
  );
}

export type Challenge = { challenge: string; gateway_did: Did; ts: number };

function isSigned(key: Uint8Array, signed: Uint8Array, signatureHex: string): boolean {
  const publicKey = createPublicKey({
    key: { kty: 'OKP', crv: 'Ed25519', x: Buffer.from(key).toString('base64url') },
    format: 'jwk',
  });
  return verify(null, signed, publicKey, Buffer.from(signatureHex, 'hex'));
}

/** Returns the DID of the person who has signed a change of a group, or undefined if the signature is wrong. */
export function signerOf(text: string, keyHex: string, signatureHex: string): Did | undefined {
  const key = Buffer.from(keyHex, 'hex');
  try {
    return isSigned(key, joinFields('halvex/group-commit/1', text), signatureHex) ? didOfKey(key) : undefined;
  } catch {
    return undefined;
  }
}

/** Checks the answer to a login challenge. Returns the DID and key that it proves, or the reason why it is refused. */
export function checkProof(asked: Challenge, data: unknown): { did: Did; identityKey: string } | { reason: string } {
  const proof = readFields(data) ?? {};
  const did = personDid(proof.did);
  const { identity_key: keyHex, signature, ts } = proof;
  if (!did || typeof keyHex !== 'string' || !/^[0-9a-f]{64}$/i.test(keyHex)) return { reason: 'malformed proof' };
  if (typeof signature !== 'string' || !/^[0-9a-f]{128}$/i.test(signature)) return { reason: 'malformed signature' };
  if (ts !== asked.ts) return { reason: 'answer to another challenge' };
  const key = Buffer.from(keyHex, 'hex');
  if (didOfKey(key) !== did) return { reason: 'the key belongs to another DID' };
  try {
    const signed = joinFields('halvex/auth/1', asked.challenge, asked.gateway_did, String(asked.ts));
    if (!isSigned(key, signed, signature)) return { reason: 'wrong signature' };
  } catch {
    return { reason: 'unusable key' };
  }
  return { did, identityKey: keyHex.toLowerCase() };
}

/**
 * The gateway's own DID, by which clients recognise the gateway. It is made from a key that the gateway stores, so it stays the same after
 * a restart.
 */
export async function gatewayDid(store: Store): Promise<Did> {
  const key = await secretFrom(store, 'gateway-key', () => {
    // Gets the new key in the format DER, because Node 20 can hang forever when it exports a new key as JWK.
    const { publicKey, privateKey } = generateKeyPairSync('ed25519', {
      publicKeyEncoding: { type: 'spki', format: 'der' },
      privateKeyEncoding: { type: 'pkcs8', format: 'der' },
    });
    const [x, d] = [publicKey, privateKey].map((der) => der.subarray(-32).toString('base64url'));
    return JSON.stringify({ kty: 'OKP', crv: 'Ed25519', x, d });
  });
  return didOfKey(Buffer.from(JSON.parse(key).x, 'base64url'));
}

/**
 * Creates an access token for https requests. It contains a DID and an expiry time, signed with the gateway's secret, so the gateway need
 * not store it. A phone that reconnects all day gets many tokens, and the older ones, such as that of its background service, stay valid.
 */
export async function createTokens(store: Store, now: () => number) {
  const secret = Buffer.from(await secretFrom(store, 'token-secret', () => randomBytes(32).toString('hex')), 'hex');
  const seal = (text: string) => createHmac('sha256', secret).update(text).digest();
  return {
    issue(did: Did): string {
      const claim = `${did.slice(QUOR_DID_PREFIX.length)}${(now() + ACCESS_TOKEN_LIFETIME_DAYS * 86_400_000).toString(16).padStart(12, '0')}`;
      return claim + seal(claim).toString('hex');
    },
    /**
     * Returns the account to which the access token in an Authorization header belongs. Undefined if the token is invalid or has expired.
     */
    read(header: string | undefined): Did | undefined {
      const [, claim = '', given = ''] = /^Bearer ([0-9a-f]{44})([0-9a-f]{64})$/.exec(header ?? '') ?? [];
      if (!claim || !timingSafeEqual(seal(claim), Buffer.from(given, 'hex'))) return undefined;
      return Number.parseInt(claim.slice(32), 16) > now() ? QUOR_DID_PREFIX + claim.slice(0, 32) : undefined;
    },
  };
}
export type Tokens = Awaited<ReturnType<typeof createTokens>>;
