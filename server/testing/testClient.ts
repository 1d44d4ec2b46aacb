/** A client for tests without a browser. It has a new key pair and a real WebSocket, and tests can wait for events of the gateway. */
import { createHash, createPrivateKey, createPublicKey, type KeyObject, randomBytes, sign } from 'node:crypto';
import { type ClientOptions, WebSocket } from 'ws';
import type { CipherEnvelope, Did } from '../../src/foundation/records';
import type { GatewayAction, GatewayEvent } from '../../src/gateway/wire';

export type TestIdentity = { did: Did; identityKey: string; privateKey: KeyObject };
export type EventOf<E extends GatewayEvent['event']> = Extract<GatewayEvent, { event: E }>;

const GATEWAY_EVENT_TIMEOUT_IN_TESTS_MS = 120_000;

/** The bytes that come before an Ed25519 private key in the format PKCS #8. */
const ED25519_PRIVATE_KEY_PKCS8_PREFIX = Buffer.from('302e020100300506032b657004220420', 'hex');

/** Creates the key pair and DID of a person. The same seed always gives the same ones. */
export function createTestIdentity(seed = randomBytes(32)): TestIdentity {
  const privateKey = createPrivateKey({
    key: Buffer.concat([ED25519_PRIVATE_KEY_PKCS8_PREFIX, seed]),
    format: 'der',
    type: 'pkcs8',
  });
  // The key is not exported as JWK, because Node 20 sometimes hangs forever when it does so.
  const key = createPublicKey(privateKey).export({ type: 'spki', format: 'der' }).subarray(-32);
  return {
    did: `did:quor:${createHash('sha256').update(key).digest('hex').slice(0, 32)}`,
    identityKey: key.toString('hex'),
    privateKey,
  };
}

/** Signs a login challenge of the gateway. Returns the data by which the client logs in. */
export function proofFor(identity: TestIdentity, { challenge, gateway_did, ts }: EventOf<'AUTH_CHALLENGE'>) {
  const fields = ['halvex/auth/1', challenge, gateway_did, String(ts)].flatMap((field) => {
    const length = Buffer.alloc(4);
    length.writeUInt32BE(Buffer.byteLength(field));
    return [length, Buffer.from(field)];
  });
  const signature = sign(null, Buffer.concat(fields), identity.privateKey).toString('hex');
  return { did: identity.did, identity_key: identity.identityKey, signature, ts };
}

/** Creates an envelope to one person, with the fields that the gateway reads. */
export const testEnvelope = (from: Did, to: Did, fields: Record<string, unknown> = {}): CipherEnvelope => ({
  type: 'MESSAGE',
  sender_did: from,
  recipient_did: to,
  id: randomBytes(16).toString('base64url'),
  notify: true,
  ...fields,
});

/** Opens a WebSocket to a gateway, without logging in. */
export function openTestSocket(origin: string, options: ClientOptions = {}) {
  const socket = new WebSocket(`${origin.replace(/^http/, 'ws')}/ws`, options);
  /** All events that the client has received, in order. */
  const events: GatewayEvent[] = [];
  const waiting = new Set<() => void>();
  /** For each kind of event, the index in `events` from which `next` will continue to search. */
  const taken = new Map<string, number>();
  const closed = new Promise<number>((resolve) => socket.on('close', resolve));
  socket.on('error', () => {});
  socket.on('message', (text) => {
    events.push(JSON.parse(text.toString()));
    for (const look of waiting) look();
  });

  return {
    socket,
    events,
    closed,
    send: (frame: GatewayAction) => socket.send(JSON.stringify(frame)),
    /**
     * Resolves with the next event of this kind for which `fits` returns true. It may have arrived before this call. Earlier events of this
     * kind that did not fit are not returned by later calls.
     */
    next<E extends GatewayEvent['event']>(kind: E, fits: (event: EventOf<E>) => boolean = () => true) {
      return new Promise<EventOf<E>>((resolve, reject) => {
        const look = () => {
          const from = taken.get(kind) ?? 0;
          const at = events.findIndex((one, i) => i >= from && one.event === kind && fits(one as EventOf<E>));
          if (at < 0) return;
          taken.set(kind, at + 1);
          waiting.delete(look);
          clearTimeout(timer);
          resolve(events[at] as EventOf<E>);
        };
        const timer = setTimeout(() => {
          waiting.delete(look);
          reject(new Error(`no ${kind} came; got ${events.map((one) => one.event).join(', ')}`));
        }, GATEWAY_EVENT_TIMEOUT_IN_TESTS_MS);
        waiting.add(look);
        look();
      });
    },
  };
}

type LoginOptions = {
  identity?: TestIdentity;
  /** Whether the client answers WebSocket pings, as every browser does. True by default. */
  autoPong?: boolean;
  /** The id of the client's browser. All tabs of one browser have the same. */
  device?: string;
  /**
   * The address from which the client connects. This machine has many, such as 127.0.0.2, so tests can simulate clients in different
   * networks.
   */
  localAddress?: string;
  headers?: Record<string, string>;
};

/** Connects to a gateway and logs in. If no identity is given, logs in as a new person. */
export async function connectTestClient(
  origin: string,
  { identity = createTestIdentity(), device, ...rest }: LoginOptions = {},
) {
  const connection = openTestSocket(origin, rest);
  const cutOff = connection.closed.then(() => Promise.reject(new Error('cut off before the login')));
  cutOff.catch(() => {});
  const challenge = await Promise.race([connection.next('AUTH_CHALLENGE'), cutOff]);
  connection.send({ action: 'Auth', data: { ...proofFor(identity, challenge), device } });
  const { daemon_token: token = '' } = await Promise.race([connection.next('AUTH_OK'), cutOff]);
  const { did } = identity;
  const mailIn = (events: readonly GatewayEvent[]) =>
    events.flatMap((one) => (one.event === 'INCOMING_MESSAGE' ? [one.data] : []));
  let named = 0;
  /** Returns the delivery ids of all messages that have arrived since the last call. */
  function newDeliveries() {
    const news = mailIn(connection.events.slice(named));
    named = connection.events.length;
    return news.map(({ delivery_id }) => delivery_id!);
  }
  /**
   * Sends a heartbeat. Resolves when everything that the client has sent before is stored or delivered, with the ids of the envelopes that
   * were refused. `saved` are the ids of deliveries that the client confirms. By default, these are all that have arrived since the last
   * call, as in an app.
   */
  async function receipt(saved = newDeliveries()) {
    const client_timestamp = Math.random();
    connection.send({ action: 'Heartbeat', data: { client_timestamp, saved } });
    return (await connection.next('HEARTBEAT_PONG', (pong) => pong.client_timestamp === client_timestamp)).refused;
  }

  return {
    ...connection,
    did,
    identity,
    token,
    relay: (envelope: CipherEnvelope) =>
      connection.send({ action: 'Relay', data: { envelope, notify: envelope.notify !== false } }),
    receipt,
    /** Sets who may see whether this person is online: only the given people. For the gateway, these are the person's friends. */
    async befriend(...allow: Did[]) {
      connection.send({ action: 'Presence', data: { mode: 'mutual', allow, friends: [] } });
      await receipt();
    },
    mail: () => mailIn(connection.events),
    async close() {
      connection.socket.close();
      await connection.closed;
    },
    post: (path: string, body: unknown, headers: Record<string, string> = {}) =>
      fetch(origin + path, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}`, ...headers },
        body: typeof body === 'string' ? body : JSON.stringify(body),
      }),
  };
}
export type TestClient = Awaited<ReturnType<typeof connectTestClient>>;
