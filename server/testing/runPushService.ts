/**
 * Imitates the push service of a browser. It checks who sends a push, as real ones do. It also decrypts the push, which only a browser
 * could do, because it has the keys of the subscriptions.
 */
import { createECDH, createPublicKey, randomBytes, verify } from 'node:crypto';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';

/**
 * `key` is the public key that signed the push: browsers accept only the one that was given when they subscribed. `topic` is the only thing
 * that the push service can read about the content.
 */
type Push = { to: string; text: string; body: Record<string, unknown>; key: string; topic: string | undefined };

/** The bytes before a P-256 public key in its usual form (SPKI). */
const SPKI_PREFIX = Buffer.from('3059301306072a8648ce3d020106082a8648ce3d030107034200', 'hex');

/** Returns the public key that has signed a push (RFC 8292), or null if the signature is wrong. */
function signer(authorization: string | undefined, origin: string): string | null {
  const [, token = '', key = ''] = /^vapid t=([\w.-]+), ?k=([\w-]+)$/.exec(authorization ?? '') ?? [];
  const [head, claims = '', signature = ''] = token.split('.');
  const der = Buffer.concat([SPKI_PREFIX, Buffer.from(key, 'base64url')]);
  if (der.length !== SPKI_PREFIX.length + 65) return null;
  const publicKey = createPublicKey({ key: der, format: 'der', type: 'spki' });
  const proof = { key: publicKey, dsaEncoding: 'ieee-p1363' } as const;
  const isSigned = verify('sha256', Buffer.from(`${head}.${claims}`), proof, Buffer.from(signature, 'base64url'));
  const { aud, exp } = JSON.parse(Buffer.from(claims, 'base64url').toString());
  return isSigned && aud === origin && exp * 1_000 > Date.now() ? key : null;
}

export async function runPushService(onPush: (push: Push) => void = () => {}) {
  // @ts-expect-error: the package brings no types
  const { default: ece } = await import('http_ece');
  const keys = createECDH('prime256v1');
  const auth = randomBytes(16);
  keys.generateKeys();
  const pushes: Push[] = [];
  /** Endpoints whose browsers have unsubscribed. */
  const gone = new Set<string>();
  const state = { isAway: false, refused: 0 };
  const server = createServer(async (request, response) => {
    const sealed = Buffer.concat(await request.toArray());
    const key = signer(request.headers.authorization, origin);
    if (!key) return void response.writeHead(403).end();
    const text = ece.decrypt(sealed, { version: 'aes128gcm', privateKey: keys, authSecret: auth }).toString();
    const topic = [request.headers.topic].flat()[0];
    if (state.isAway) {
      state.refused++;
      return void response.writeHead(503).end();
    }
    const push = { to: request.url!.slice(1), text, body: JSON.parse(text), key, topic };
    pushes.push(push);
    response.writeHead(gone.has(push.to) ? 410 : 201).end();
    onPush(push);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    /** While `isAway` is true, the service refuses every push, as real ones sometimes do. */
    state,
    gone,
    pushes,
    subscription: (name: string) => ({
      endpoint: `${origin}/${name}`,
      expirationTime: null,
      keys: { p256dh: keys.getPublicKey('base64url'), auth: auth.toString('base64url') },
    }),
    stop: () => void server.close(),
  };
}
