/** A tab that has only encryption, connection and a database, without the messenger built on them. */
import { codeOf } from '../../src/crypto/CryptoError';
import { CryptoWorkerClient } from '../../src/crypto/CryptoWorkerClient';
import { createStores, sharedIdb } from '../../src/device/idb';
import { createKv } from '../../src/device/kv';
import { resolveHttpBase, resolveWsUrl } from '../../src/foundation/origin';
import type { CipherEnvelope, Did } from '../../src/foundation/records';
import { GatewayClient } from '../../src/gateway/GatewayClient';

const kv = createKv<`${'row' | 'sent'}:${string}`>(sharedIdb('halvex-app-v1', 1, createStores('kv')));
const crypto = new CryptoWorkerClient();
const gateway = new GatewayClient(resolveWsUrl(), 'follower');
const refused: string[] = [];
const types: string[] = [];

gateway.setAuthSigner(crypto.signAuth);
gateway.onAuthOk(() => void crypto.publicBundle().then(({ bundle }) => gateway.publishBundle(bundle)));
gateway.onIncomingMessage(async ({ envelope, delivery_id }) => {
  const message = envelope as CipherEnvelope;
  try {
    const { text, msgType } = await crypto.decrypt(message);
    types.push(msgType);
    await kv.put(`row:${text}`, message.sender_did);
    await crypto.confirmSaved([message.id]);
  } catch (error) {
    const isRepeat = codeOf(error) === 'repeat';
    if (!isRepeat && !/terminated/.test(String(error))) refused.push(String(error));
    if (!isRepeat) return;
  }
  gateway.confirmSaved([delivery_id!]);
});

function shuffled<T>(items: readonly T[]): T[] {
  const rest = [...items];
  return items.map(() => rest.splice(Math.floor(Math.random() * rest.length), 1)[0]!);
}

/** Sends the envelope again until the gateway has accepted it. */
async function deliver(envelope: CipherEnvelope): Promise<void> {
  while (!(await gateway.sendEnvelopeAndWait(envelope))) await gateway.waitForAuth();
}

const tab = {
  did: '',
  async start(): Promise<Did> {
    const { identity, isLeader } = await crypto.init(resolveHttpBase(), 'Somebody');
    crypto.onLeadershipChange((leads) => (leads ? gateway.promoteToLeader() : gateway.demoteToFollower()));
    if (isLeader) gateway.promoteToLeader();
    else gateway.connect();
    tab.did = identity.did;
    return identity.did;
  },
  isLeader: () => crypto.isLeader,
  isReady: () => gateway.isReady(),
  refused: () => refused,
  types: () => types,
  async send(to: Did, text: string): Promise<string> {
    const envelope = await crypto.encrypt(to, text);
    await deliver(envelope);
    return envelope.type;
  },
  /**
   * Sends the texts that were not sent before the page was reloaded. Shuffles fifty of them at a time, so that they arrive out of order.
   */
  async sendAll(to: Did, texts: readonly string[]): Promise<void> {
    const sent = await kv.getMany({ prefix: 'sent:' });
    const rest = texts.filter((text) => !sent.has(`sent:${text}`));
    for (let i = 0; i < rest.length; i += 50) {
      const sealed = await Promise.all(
        rest.slice(i, i + 50).map(async (text) => [text, await crypto.encrypt(to, text)] as const),
      );
      await Promise.all(
        shuffled(sealed).map(async ([text, envelope]) => {
          await deliver(envelope);
          await kv.put(`sent:${text}`, 1);
        }),
      );
    }
  },
  rows: async (): Promise<string[]> =>
    [...(await kv.getMany({ prefix: 'row:' })).keys()].map((key) => key.slice('row:'.length)),
};
export type CryptoTab = typeof tab;
Object.assign(globalThis, { tab });
