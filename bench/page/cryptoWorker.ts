/** Runs in a browser page: creates a crypto worker that has sessions with many people, and lets it decrypt a large number of messages. */
import { CryptoWorkerClient } from '../../src/crypto/CryptoWorkerClient';
import { type CryptoEngine, createCryptoEngine } from '../../src/crypto/core/CryptoEngine';
import { randomBytes } from '../../src/foundation/bytes';
import type { CipherEnvelope, Did } from '../../src/foundation/records';
import '../../src/crypto/core/testing/ready';

const client = new CryptoWorkerClient();
const newEngine = () => createCryptoEngine({ random: randomBytes, now: Date.now });
const didOf = (engine: CryptoEngine): Did => JSON.parse(engine.public_identity()).did;
let own: Did;
let peers: CryptoEngine[] = [];

const page = {
  /** Starts sessions with `count` people, and exchanges a message with each of them. */
  async fill(count: number) {
    const { bundle, identity } = await client.init('http://127.0.0.1:9');
    own = identity.did;
    peers = Array.from({ length: count }, () => {
      const engine = newEngine();
      engine.generate_identity('Peer');
      return engine;
    });
    for (const peer of peers) {
      await client.decrypt(JSON.parse(peer.encrypt(own, JSON.stringify(bundle), 'Good evening')));
      peer.decrypt(JSON.stringify(await client.encrypt(didOf(peer), 'Good night')));
    }
  },

  /**
   * Has the crypto worker decrypt messages, and encrypt others at the same time. Returns the milliseconds until all are decrypted and
   * stored, and the longest time that it took to encrypt a message.
   */
  async morning(writers: number, messages: number): Promise<{ allMs: number; writtenMs: number }> {
    const mail = Array.from(
      { length: messages },
      (_, i) =>
        JSON.parse(peers[i % writers]!.encrypt(own, '', `A message of the usual length, ${i}`)) as CipherEnvelope,
    );
    const friend = didOf(peers.at(-1)!);
    const began = performance.now();
    let reading = true;
    const all = Promise.all(mail.map((envelope) => client.decrypt(envelope))).finally(() => {
      reading = false;
    });
    let writtenMs = 0;
    while (reading) {
      const asked = performance.now();
      await client.encrypt(friend, 'Good morning');
      writtenMs = Math.max(writtenMs, performance.now() - asked);
      await new Promise((next) => setTimeout(next, 50));
    }
    await all;
    return { allMs: performance.now() - began, writtenMs };
  },
};
export type CryptoWorkerBenchPage = typeof page;
Object.assign(globalThis, { cryptoWorkerBench: page });
