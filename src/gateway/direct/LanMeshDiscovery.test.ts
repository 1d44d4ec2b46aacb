/*
 * Runs several discoveries in one process, which reach each other through a real
 * `BroadcastChannel`. Packet ages and silence depend on the variable `time`, while beacons and
 * clean-up depend on fake intervals, so a test moves the two separately. Messages arrive
 * asynchronously, which is why results are polled.
 */
import { ed25519 } from '@noble/curves/ed25519.js';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { toHex, utf8 } from '../../foundation/bytes';
import { didFromIdentityKey } from '../../foundation/did';
import { createLanMeshDiscovery, LAN_MESH_CHANNEL } from './LanMeshDiscovery';

/**
 * The key is 32 equal bytes, so each person has the same DID in every run. The DID is derived from
 * the public key, as the signature check demands.
 */
const person = (fill: number) => {
  const key = new Uint8Array(32).fill(fill);
  const publicKey = ed25519.getPublicKey(key);
  return { key, keyHex: toHex(key), pubKeyHex: toHex(publicKey), did: didFromIdentityKey(publicKey) };
};
const [ada, ben, eve] = [person(1), person(2), person(3)];

let time = 0;
beforeEach(() => {
  time = 1_000_000_000;
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
});
afterEach(() => void vi.useRealTimers());

async function open({ did, keyHex }: { did: string; keyHex?: string }, name = 'Somebody') {
  const lan = createLanMeshDiscovery({ now: () => time });
  onTestFinished(lan.shutdown);
  // The upper-case DID must be normalized, or it would not match the one derived from the key.
  await lan.initialize(did.toUpperCase(), name, keyHex);
  const signals: string[] = [];
  lan.onSignalReceived((source, payload) => void signals.push(`${source} ${payload}`));
  return { lan, signals };
}

test('two pages find each other by beacons, exchange signals, and forget a page that has gone silent', async () => {
  const idle = createLanMeshDiscovery({ now: () => time });
  expect([idle.sendLanSignal(ben.did, 'x'), idle.isPeerDiscovered(ben.did)]).toEqual([false, false]);

  const a = await open({ ...ada, keyHex: `0X${ada.keyHex}` }, 'Ada');
  const b = await open(ben, 'Ben');
  const onPeers = vi.fn();
  b.lan.onPeersChanged(onPeers);
  // The listener has been called once, with an empty list: Ada sent her first beacon before Ben's
  // channel existed. Her next one follows after 5,000 ms.
  expect(onPeers.mock.calls).toEqual([[[]]]);
  vi.advanceTimersByTime(5_000);
  await expect.poll(() => onPeers.mock.lastCall?.[0]).toMatchObject([{ did: ada.did, nickname: 'Ada' }]);
  await expect.poll(() => a.lan.isPeerDiscovered(ben.did.toUpperCase())).toBe(true);

  expect(a.lan.sendLanSignal(ben.did.toUpperCase(), 'hello')).toBe(true);
  // True only means that the signal was posted. Ben receives it too, but drops it because it names
  // another target.
  expect(a.lan.sendLanSignal(eve.did, 'not for Ben')).toBe(true);
  // This later signal shows that the one for Eve was already handled when the list is compared.
  expect(a.lan.sendLanSignal(ben.did, 'again')).toBe(true);
  await expect.poll(() => b.signals).toEqual([`${ada.did} hello`, `${ada.did} again`]);

  a.lan.shutdown();
  // A page is removed only after more than 15,000 ms of silence, so this is the shortest
  // sufficient step. The clean-up itself runs when the interval fires.
  time += 15_001;
  vi.advanceTimersByTime(5_000);
  expect(onPeers.mock.lastCall).toEqual([[]]);
});

test('a page without the private key of its DID sees other devices in the local network, but they do not see that page', async () => {
  // Eve's key does not yield Ada's DID, so this page has nothing to sign with and posts neither
  // beacons nor signals.
  const a = await open({ did: ada.did, keyHex: eve.keyHex });
  const b = await open(ben);
  vi.advanceTimersByTime(5_000);
  await expect.poll(() => a.lan.isPeerDiscovered(ben.did)).toBe(true);
  expect([a.lan.sendLanSignal(ben.did, 'x'), b.lan.isPeerDiscovered(ada.did)]).toEqual([false, false]);
});

test("a beacon is ignored unless it is recent and signed with the sender's own key", async () => {
  const { lan } = await open(ben);
  const channel = new BroadcastChannel(LAN_MESH_CHANNEL);
  onTestFinished(() => channel.close());
  const beacon = (signer = ada, { did = ada.did, age = 0, transport = 'lan_broadcast', sent = '' } = {}) => {
    const timestamp = time - age;
    // The signed text must equal the one the receiver rebuilds from the packet. `sent` replaces
    // the transport only after signing, so the two texts then differ.
    const signatureHex = toHex(ed25519.sign(utf8(`LAN_BEACON|${did}|${timestamp}|${transport}`), signer.key));
    return {
      type: 'LAN_BEACON',
      did,
      timestamp,
      transport: sent || transport,
      pubKeyHex: signer.pubKeyHex,
      signatureHex,
    };
  };
  // Ben's own beacon is correctly signed, but a page skips its own DID. An age of 120,001 ms is
  // one too many in either direction.
  const refused = [
    beacon(eve),
    beacon(ada, { age: 120_001 }),
    beacon(ada, { age: -120_001 }),
    beacon(ada, { sent: 'another' }),
    beacon(ben, { did: ben.did }),
    { ...beacon(), signatureHex: '' },
    { ...beacon(), pubKeyHex: 'zz' },
    { ...beacon(), timestamp: Number.NaN },
    null,
    'LAN_BEACON',
  ];
  for (const packet of refused) channel.postMessage(packet);
  // The valid beacon goes last, so once Eve is found, all refused packets have been handled. Its
  // age of 120,000 ms is just within the limit.
  channel.postMessage(beacon(eve, { did: eve.did, age: 120_000 }));
  await expect.poll(() => lan.isPeerDiscovered(eve.did)).toBe(true);
  // `lastSeen` is the time of arrival, not the beacon's older timestamp. The name is the fallback
  // for a beacon without a nickname.
  expect(lan.getDiscoveredPeers()).toEqual([
    { did: eve.did, nickname: 'LAN Peer', lastSeen: time, transport: 'lan_broadcast', directAvailable: true },
  ]);
});
