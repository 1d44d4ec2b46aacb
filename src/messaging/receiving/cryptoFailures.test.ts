/**
 * Produces each error of the real crypto core in the leading tab, passes it on to a second tab as the app does, and tests what the app then
 * does with the envelope.
 */

import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type CryptoCode, codeOf } from '../../crypto/CryptoError';
import { generateWrapKey } from '../../crypto/recordCipher';
import { createBrowser, createWorld } from '../../crypto/testing/simulatedTabs';
import { unsavedMessageName } from '../../crypto/unsavedMessageName';
import { stubPage } from '../../device/testing/stubPage';
import type { CipherEnvelope, PrekeyBundle } from '../../foundation/records';
import { keepQuiet } from '../../gateway/testing/quiet';
import { BEA, person, T } from '../testing/fixtures';
import { createInboundHarness } from '../testing/inboundHarness';

keepQuiet();
beforeEach(() => {
  stubPage();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'], now: T });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** Ann can write to Bob, who has two tabs open. The second tab has its envelopes decrypted by the first one, which is the leading tab. */
async function annWritesBob() {
  const world = createWorld(1);
  const bundles = new Map<string, PrekeyBundle>();
  const fetch = async (_url: string, request?: RequestInit) => {
    const { dids } = JSON.parse(String(request?.body)) as { dids: string[] };
    return Response.json({ results: dids.map((did) => ({ did, found: bundles.has(did), bundle: bundles.get(did) })) });
  };
  const [annsBrowser, bobsBrowser] = [createBrowser(world, fetch), createBrowser(world, fetch)];
  const [ann, leader, bob] = [annsBrowser.openTab(), bobsBrowser.openTab(), bobsBrowser.openTab()];
  const dids: string[] = [];
  for (const tab of [ann, leader, bob]) {
    const start = { httpBase: 'https://gw', requireStored: false, locale: 'en', nativeShell: false } as const;
    const { identity, bundle } = await world.value(tab.ask('INIT', start));
    bundles.set(identity.did, bundle);
    dids.push(identity.did);
  }
  const [annDid, bobDid] = dids as [string, string];
  const write = (plaintext: string): Promise<CipherEnvelope> =>
    world.value(ann.ask('ENCRYPT', { peerDid: bobDid, plaintext }));
  const read = (envelope: CipherEnvelope) => world.value(bob.ask('DECRYPT', { envelope }));
  const forget = async ({ id, sender_did }: CipherEnvelope) =>
    world.value(bob.ask('CONFIRM_SAVED', { names: [unsavedMessageName(id, sender_did)] }));
  return { world, leader, bob, annDid, bobsBrowser, write, read, forget };
}
type Scene = Awaited<ReturnType<typeof annWritesBob>>;

const spoilt = async ({ write }: Scene, field: string, value: unknown) => ({ ...(await write('hi')), [field]: value });

type Row = [
  what: string,
  arrives: (scene: Scene) => Promise<CipherEnvelope>,
  code: CryptoCode | undefined,
  text: string,
  becomes: 'dropped' | 'asked for again by a new session' | 'tried again',
];
const rows: Row[] = [
  [
    'a message that was decrypted before',
    async ({ write, read, forget }) => {
      const envelope = await write('hi');
      await read(envelope);
      await forget(envelope);
      return envelope;
    },
    'repeat',
    'duplicate message rejected',
    'dropped',
  ],
  [
    'a message for a session that does not exist here',
    (scene) => spoilt(scene, 'hs', undefined),
    'no session',
    'session not established',
    'asked for again by a new session',
  ],
  [
    'a message that was changed on its way',
    (scene) => spoilt(scene, 'ct', 'A'.repeat(40)),
    'unreadable',
    'decryption failure or authentication tag mismatch',
    'asked for again by a new session',
  ],
  [
    'a message that was cut off',
    (scene) => spoilt(scene, 'ct', undefined),
    'unreadable',
    'serialization failure',
    'asked for again by a new session',
  ],
  [
    'a message of another protocol',
    (scene) => spoilt(scene, 'suite', 'halvex/0'),
    'unreadable',
    'handshake rejected: suite mismatch, no downgrade',
    'asked for again by a new session',
  ],
  [
    'a message whose number is too far ahead',
    async (scene) => {
      const envelope = await scene.write('hi');
      return { ...envelope, h: { ...(envelope.h as object), n: 30_000 } };
    },
    'unreadable',
    'skipped-key window exceeded',
    'asked for again by a new session',
  ],
  [
    'any message while the disk is full',
    async ({ write, bobsBrowser }) => {
      const envelope = await write('hi');
      bobsBrowser.failStorage(true);
      return envelope;
    },
    undefined,
    'the disk is full',
    'tried again',
  ],
  [
    'any message while the own keys cannot be read',
    async ({ world, write, leader, bob, bobsBrowser }) => {
      const envelope = await write('hi');
      await bobsBrowser.kv.put('storage_wrap_key', await generateWrapKey(crypto.subtle));
      leader.close();
      await world.until(bob.isLeader, 'the second tab leads');
      return envelope;
    },
    'locked',
    'CRYPTO_STORAGE_CORRUPTED',
    'tried again',
  ],
];

test.each(rows)(
  'the app drops, retries or requests again what it cannot decrypt: %s',
  async (_what, arrives, code, text, becomes) => {
    const scene = await annWritesBob();
    const envelope = await arrives(scene);
    const error = await scene.read(envelope).catch((failure: Error) => failure);
    expect([codeOf(error), (error as Error).message]).toEqual([code, text]);

    const tabs = createInboundHarness({ contacts: [person(scene.annDid, 'Ann')] });
    const decrypt = vi.fn(() => Promise.reject(error));
    tabs.world.decrypt = decrypt;
    void tabs.receive(tabs.delivery(scene.annDid, envelope));
    await tabs.settle();
    await vi.advanceTimersByTimeAsync(2_000);
    tabs.saveToDisk();
    await tabs.settle();
    const outcome = {
      tries: decrypt.mock.calls.length > 1 ? 'several' : 'one',
      isOver: tabs.confirmed.length > 0,
      left: tabs.relayed.map(({ type }) => type),
    };
    expect(outcome).toEqual(
      {
        dropped: { tries: 'one', isOver: true, left: [] },
        'asked for again by a new session': { tries: 'one', isOver: true, left: ['SESSION_RESET'] },
        'tried again': { tries: 'several', isOver: false, left: [] },
      }[becomes],
    );
    tabs.stop();
  },
);

test('a new session that cannot begin because keys are missing begins a minute later, even if no other message arrives', async () => {
  const tabs = createInboundHarness({ contacts: [person(BEA, 'Bea')] });
  const { crypto } = tabs.services.session!;
  const resetSession = vi.spyOn(crypto, 'resetSession').mockRejectedValueOnce(new Error('PEER_NO_KEYS'));
  void tabs.receive(tabs.delivery(BEA, { fails: 'no session' }));
  await tabs.settle();
  expect([resetSession.mock.calls.length, tabs.relayed.length]).toEqual([1, 0]);
  await vi.advanceTimersByTimeAsync(300_000);
  await tabs.settle();
  expect(tabs.relayed).toMatchObject([{ type: 'SESSION_RESET', recipient_did: BEA }]);
  tabs.stop();
});
