/**
 * Simulates the push service of a browser. Like a real one, it checks which gateway sends a push notification. Unlike a real one, it also
 * decrypts the push, so that tests can check the content.
 */
import { createECDH, createPublicKey, randomBytes, verify } from 'node:crypto';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';

/**
 * A push notification that has arrived. `to` is the name of the phone. `key` is the public key of the gateway that has signed the push.
 * Browsers accept only the key that they were given when they subscribed. `topic` is not encrypted, so a push service can read it.
 */
type Push = { to: string; text: string; body: Record<string, unknown>; key: string; topic: string | undefined };

/** The bytes that come before a P-256 public key in the format SPKI. */
const P256_PUBLIC_KEY_SPKI_PREFIX = Buffer.from('3059301306072a8648ce3d020106082a8648ce3d030107034200', 'hex');

/** Returns the public key of the gateway that has signed a push notification (RFC 8292), or null if the signature is wrong. */
function signer(authorization: string | undefined, origin: string): string | null {
  const [, token = '', key = ''] = /^vapid t=([\w.-]+), ?k=([\w-]+)$/.exec(authorization ?? '') ?? [];
  const [head, claims = '', signature = ''] = token.split('.');
  const der = Buffer.concat([P256_PUBLIC_KEY_SPKI_PREFIX, Buffer.from(key, 'base64url')]);
  if (der.length !== P256_PUBLIC_KEY_SPKI_PREFIX.length + 65) return null;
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
  /** The names of phones whose subscription has ended. The push service refuses push notifications to them with the status 410. */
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
    /**
     * While `isAway` is true, the push service refuses every push notification, as real ones sometimes do. `refused` counts these pushes.
     */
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
