/** The gateway's own key, the proof that a client owns its DID, and the tokens for requests outside the socket. */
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
import { normalizeDid, PERSON_DID, QUOR_DID_PREFIX } from '../src/foundation/did';
import { readFields } from '../src/foundation/readers';
import type { Did } from '../src/foundation/records';
import { one, type Store } from './store/store';

const TOKEN_DAYS = 30;

export const DID_LENGTH = QUOR_DID_PREFIX.length + 32;

/** A person's DID in its one form, or undefined for anything else. */
export function personDid(value: unknown): Did | undefined {
  if (typeof value !== 'string' || value.length > 100) return undefined;
  if (PERSON_DID.test(value)) return value;
  const did = normalizeDid(value);
  return PERSON_DID.test(did) ? did : undefined;
}

export const sha256 = (data: string | Uint8Array) => createHash('sha256').update(data);

/**
 * Short texts that are only to be recognised are kept like this: a million of them lie in memory. No two are the same
 * by chance.
 */
export const fingerprint = (text: string): string => hash('sha256', text, 'base64').slice(0, 12);

/** The same for all gateways on one database, whichever of them made it. */
export async function secretFrom({ query }: Store, name: string, make: () => string): Promise<string> {
  const find = () => one(query<{ value: string }>('SELECT value FROM secrets WHERE name = ?', name));
  const known = await find();
  if (known) return known.value;
  await query('INSERT INTO secrets VALUES (?, ?) ON CONFLICT (name) DO NOTHING', name, make());
  return (await find())!.value;
}

const didOfKey = (key: Uint8Array): Did => QUOR_DID_PREFIX + sha256(key).digest('hex').slice(0, 32);

/** Each field with its length before it, so that no two lists of fields give the same bytes. */
function frame(...fields: string[]): Buffer {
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

/** Who made this change of a group, if anybody did; key and signature as a commit has them. */
export function makerOf(text: string, keyHex: string, signatureHex: string): Did | undefined {
  const key = Buffer.from(keyHex, 'hex');
  try {
    return isSigned(key, frame('halvex/group-commit/1', text), signatureHex) ? didOfKey(key) : undefined;
  } catch {
    return undefined;
  }
}

/** The DID and key that an answer to the challenge proves, or why it proves nothing. */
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
    const signed = frame('halvex/auth/1', asked.challenge, asked.gateway_did, String(asked.ts));
    if (!isSigned(key, signed, signature)) return { reason: 'wrong signature' };
  } catch {
    return { reason: 'unusable key' };
  }
  return { did, identityKey: keyHex.toLowerCase() };
}

/** Made from a key of its own, so that clients can know the gateway again. */
export async function gatewayDid(store: Store): Promise<Did> {
  const key = await secretFrom(store, 'gateway-key', () => {
    // Not as key objects: Node 20 can hang for ever while it exports a new one as JWK.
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
 * A token names its DID and its end, sealed with the gateway's secret. Nothing is stored, so a phone that reconnects
 * all day neither fills a table nor pushes out the token that its background service still holds.
 */
export async function createTokens(store: Store, now: () => number) {
  const secret = Buffer.from(await secretFrom(store, 'token-secret', () => randomBytes(32).toString('hex')), 'hex');
  const seal = (text: string) => createHmac('sha256', secret).update(text).digest();
  return {
    issue(did: Did): string {
      const claim = `${did.slice(QUOR_DID_PREFIX.length)}${(now() + TOKEN_DAYS * 86_400_000).toString(16).padStart(12, '0')}`;
      return claim + seal(claim).toString('hex');
    },
    /** The DID that an Authorization header proves. */
    read(header: string | undefined): Did | undefined {
      const [, claim = '', given = ''] = /^Bearer ([0-9a-f]{44})([0-9a-f]{64})$/.exec(header ?? '') ?? [];
      if (!claim || !timingSafeEqual(seal(claim), Buffer.from(given, 'hex'))) return undefined;
      return Number.parseInt(claim.slice(32), 16) > now() ? QUOR_DID_PREFIX + claim.slice(0, 32) : undefined;
    },
  };
}
export type Tokens = Awaited<ReturnType<typeof createTokens>>;
