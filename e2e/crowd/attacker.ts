/**
 * Tries to use up one resource of the gateway, with many accounts from one IP address. Runs in a process of its own: `attacker.js ORIGIN
 * KIND`.
 */
import { createECDH, randomBytes } from 'node:crypto';
import { connectTestClient, createTestIdentity, type TestClient, testEnvelope } from '../../server/testing/testClient';
import type { Did } from '../../src/foundation/records';

export const SIMULATED_ATTACKER_IP_ADDRESS = '203.0.113.66';
const headers = { 'X-Forwarded-For': SIMULATED_ATTACKER_IP_ADDRESS };
const [origin = '', kind = ''] = process.argv.slice(2);
const SIMULATED_ATTACKING_ACCOUNTS_ONLINE_AT_ONCE = 40;
/** The highest number of readers that an envelope may have. */
const RECIPIENTS_PER_ATTACK_MESSAGE = 250;
const SIMULATED_PHONES_PER_RECIPIENT = 10;
const PARALLEL_UPLOADS_PER_ATTACKING_ACCOUNT = 8;

const enter = (identity = createTestIdentity()) => connectTestClient(origin, { identity, headers });

function sendToAll(from: TestClient, recipients: Did[], fields: Record<string, unknown>) {
  const envelope = testEnvelope(from.did, recipients[0]!, fields);
  from.send({ action: 'RelayFanout', data: { envelope, recipients, notify: fields.notify !== false } });
}

/** Each attacking account repeats the attack until the gateway disconnects it. A new account then takes its place. */
async function repeat(work: (client: TestClient) => Promise<unknown>) {
  const go = async () => {
    for (;;)
      try {
        const client = await enter();
        while (client.socket.readyState === 1) {
          await Promise.race([work(client), client.closed]);
          client.events.length = 0;
        }
      } catch {
        await new Promise((resolve) => setTimeout(resolve, 500));
      }
  };
  await Promise.all(Array.from({ length: SIMULATED_ATTACKING_ACCOUNTS_ONLINE_AT_ONCE }, go));
}
/**
 * Waits for an answer of the gateway. The client's own `next` cannot be used, because it counts recorded events, and this program deletes
 * them to save memory.
 */
const heard = (client: TestClient, isAnswer: (text: string) => boolean, times = 1) =>
  new Promise<void>((resolve) => {
    let left = times;
    const hear = (data: Buffer) => {
      if (!isAnswer(data.toString()) || --left) return;
      client.socket.off('message', hear);
      resolve();
    };
    client.socket.on('message', hear);
  });
/** Confirms all deliveries, so that the client and the gateway can forget them. */
async function receipt(client: TestClient) {
  const saved = client.mail().map(({ delivery_id }) => delivery_id!);
  client.send({ action: 'Heartbeat', data: { client_timestamp: 1, saved } });
  await heard(client, (text) => text.includes('HEARTBEAT_PONG'));
}

const attacks: Record<string, () => Promise<unknown>> = {
  async files() {
    await repeat(async (client) => {
      for (let i = 0; i < PARALLEL_UPLOADS_PER_ATTACKING_ACCOUNT; i++)
        client.send({ action: 'PutBlob', data: { data_b64: randomBytes(12).toString('base64') } });
      await heard(client, (text) => /BLOB|RATE/.test(text), PARALLEL_UPLOADS_PER_ATTACKING_ACCOUNT);
    });
  },

  /**
   * Sends envelopes that use no mailbox space: their readers are online and confirm them immediately, or don't exist. The gateway still
   * remembers each envelope, to recognise duplicates.
   */
  async marks() {
    const here = new Set<Did>();
    await repeat(async (client) => {
      here.add(client.did);
      const invented = Array.from(
        { length: RECIPIENTS_PER_ATTACK_MESSAGE },
        () => `did:quor:${randomBytes(16).toString('hex')}`,
      );
      for (let i = 0; i < 4; i++) {
        sendToAll(client, invented, { notify: false, fleeting: true });
        sendToAll(client, [...here].slice(-RECIPIENTS_PER_ATTACK_MESSAGE), { notify: false });
      }
      await receipt(client);
    });
  },

  /** Sends messages to 250 accounts with ten phones each, whose push services don't exist. */
  async pushes() {
    const senders = Array.from({ length: 200 }, () => createTestIdentity());
    const ecdh = createECDH('prime256v1');
    ecdh.generateKeys();
    const keys = { p256dh: ecdh.getPublicKey('base64url'), auth: randomBytes(16).toString('base64url') };
    const readers: Did[] = [];
    for (let i = 0; i < RECIPIENTS_PER_ATTACK_MESSAGE; i++) {
      const reader = await enter();
      await reader.befriend(...senders.map(({ did }) => did));
      for (let phone = 0; phone < SIMULATED_PHONES_PER_RECIPIENT; phone++) {
        const host = `p${phone}.${'a'.repeat(60)}.${'b'.repeat(60)}.${'c'.repeat(60)}.${'d'.repeat(50)}.invalid`;
        const subscription = { endpoint: `https://${host}/${reader.did}`, keys };
        await reader.post('/push/subscribe', { did: reader.did, subscription }, headers);
      }
      readers.push(reader.did);
      await reader.close();
    }
    process.send?.('ready');
    for (;;)
      for (const identity of senders) {
        const sender = await enter(identity).catch(() => undefined);
        if (!sender) continue;
        sendToAll(sender, readers, {});
        await Promise.race([receipt(sender), sender.closed]);
        sender.socket.terminate();
      }
  },
};
if (kind !== 'pushes') process.send?.('ready');
process.on('disconnect', () => process.exit());
await attacks[kind]?.();
