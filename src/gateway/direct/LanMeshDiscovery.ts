/**
 * Finds other devices in the same network by signed beacons, and exchanges signals with them without a gateway. So far, beacons only reach
 * other pages of the same browser. Does nothing before `initialize` is called.
 */
import { fromHex, toHex, utf8 } from '../../foundation/bytes';
import { didFromIdentityKey, normalizeDid, sameDid } from '../../foundation/did';
import { type Fields, readDid, readFields, readFilledText, readText, readTime } from '../../foundation/readers';
import type { Did } from '../../foundation/records';

/** The name of the broadcast channel for beacons. They only reach other pages of the same browser. */
export const LAN_MESH_CHANNEL = 'quor_lan_mesh_beacon_v1';
export const LAN_BEACON_INTERVAL_MS = 5_000;
/** A device that has sent no beacon for this long is removed from the list of nearby devices. */
export const LAN_PEER_TTL_MS = 15_000;
/** A message from a nearby device is ignored if its time differs from this device's clock by more than this. */
export const LAN_PACKET_MAX_SKEW_MS = 120_000;
const LAN_PEER_CLEANUP_INTERVAL_MS = 5_000;
const LAN_TRANSPORT_NAME = 'lan_broadcast';

export type LanPeer = { did: Did; nickname: string; lastSeen: number; transport: string; directAvailable: true };

type Identified = { timestamp: number; pubKeyHex: string; signatureHex: string };
export type LanMeshPacket =
  | ({ type: 'LAN_BEACON'; did: Did; nickname: string; transport: string } & Identified)
  | ({ type: 'LAN_SIGNAL'; sourceDid: Did; targetDid: Did; signalPayload: string } & Identified);

type Curve = typeof import('@noble/curves/ed25519.js')['ed25519'];

const decodeHex = (text: string, length: number) => {
  const bytes = fromHex(text.replace(/^0x/i, ''));
  return bytes?.length === length ? bytes : null;
};
const beaconText = (did: string, timestamp: number, transport: string) => `LAN_BEACON|${did}|${timestamp}|${transport}`;
const signalText = (source: string, target: string, timestamp: number, payload: string) =>
  `LAN_SIGNAL|${source}|${target}|${timestamp}|${payload}`;

export type LanMeshDiscovery = ReturnType<typeof createLanMeshDiscovery>;

export function createLanMeshDiscovery({ now }: { now(): number }) {
  const peers = new Map<Did, LanPeer>();
  const peersListeners = new Set<(peers: readonly LanPeer[]) => void>();
  const signalListeners = new Set<(sourceDid: Did, payload: string) => void>();
  let self = { did: '', nickname: '' };
  let curve: Curve | undefined;
  let signing: { key: Uint8Array; pubKeyHex: string } | null = null;
  let channel: BroadcastChannel | undefined;
  let timers: ReturnType<typeof setInterval>[] = [];
  /**
   * This number rises whenever the search for devices starts or stops. If it has changed while a start was loading the cryptography, that
   * start is outdated and opens no channel.
   */
  let run = 0;

  const getDiscoveredPeers = (): LanPeer[] => [...peers.values()];
  const tellPeers = () => {
    for (const listener of [...peersListeners]) listener(getDiscoveredPeers());
  };

  function identify(text: string, timestamp: number): Identified | null {
    if (!signing || !curve) return null;
    return { timestamp, pubKeyHex: signing.pubKeyHex, signatureHex: toHex(curve.sign(utf8(text), signing.key)) };
  }

  function broadcastBeacon() {
    const { did, nickname } = self;
    const timestamp = now();
    const proof = did && identify(beaconText(did, timestamp, LAN_TRANSPORT_NAME), timestamp);
    if (!channel || !proof) return;
    try {
      channel.postMessage({
        type: 'LAN_BEACON',
        did,
        nickname,
        transport: LAN_TRANSPORT_NAME,
        ...proof,
      } satisfies LanMeshPacket);
    } catch {
      // Ignore the error, because this device sends its next beacon in a few seconds.
    }
  }

  function prunePeers() {
    const before = peers.size;
    for (const [did, { lastSeen }] of peers) if (now() - lastSeen > LAN_PEER_TTL_MS) peers.delete(did);
    if (peers.size < before) tellPeers();
  }

  function verifyPacketSignature(packet: Fields, claimedDid: Did, textAt: (timestamp: number) => string): boolean {
    const timestamp = readTime(packet.timestamp);
    if (timestamp === undefined || !(Math.abs(now() - timestamp) <= LAN_PACKET_MAX_SKEW_MS)) return false;
    const key = decodeHex(readText(packet.pubKeyHex) ?? '', 32);
    const signature = decodeHex(readText(packet.signatureHex) ?? '', 64);
    if (!curve || !key || !signature || didFromIdentityKey(key) !== claimedDid) return false;
    try {
      return curve.verify(signature, utf8(textAt(timestamp)), key);
    } catch {
      return false;
    }
  }

  function takeBeacon(packet: Fields) {
    const did = normalizeDid(readDid(packet.did) ?? '');
    if (!did || did === self.did) return;
    const transport = readFilledText(packet.transport) ?? LAN_TRANSPORT_NAME;
    if (!verifyPacketSignature(packet, did, (timestamp) => beaconText(did, timestamp, transport))) return;
    const isNew = !peers.has(did);
    const nickname = readFilledText(packet.nickname) ?? 'LAN Peer';
    peers.set(did, { did, nickname, lastSeen: now(), transport, directAvailable: true });
    if (isNew) tellPeers();
  }

  function takeSignal(packet: Fields) {
    const source = normalizeDid(readDid(packet.sourceDid) ?? '');
    const target = normalizeDid(readDid(packet.targetDid) ?? '');
    const payload = readText(packet.signalPayload);
    if (!source || !sameDid(target, self.did) || payload === undefined) return;
    if (!verifyPacketSignature(packet, source, (timestamp) => signalText(source, target, timestamp, payload))) return;
    for (const listener of [...signalListeners]) listener(source, payload);
  }

  function handleIncomingPacket(data: unknown) {
    const packet = readFields(data);
    if (packet?.type === 'LAN_BEACON') takeBeacon(packet);
    else if (packet?.type === 'LAN_SIGNAL') takeSignal(packet);
  }

  function shutdown(): void {
    run++;
    timers.forEach(clearInterval);
    timers = [];
    channel?.close();
    channel = undefined;
    signing = null;
    peers.clear();
  }

  return {
    /**
     * Begins to send beacons to other devices and to listen to theirs. Without the private key that belongs to the DID, it only listens,
     * because beacons must be signed.
     */
    async initialize(did: Did, nickname: string, privateKeyHex = ''): Promise<void> {
      shutdown();
      const ownRun = run;
      self = { did: normalizeDid(did), nickname: nickname.trim() };
      const { ed25519 } = await import('@noble/curves/ed25519.js');
      if (run !== ownRun) return;
      curve = ed25519;
      const key = decodeHex(privateKeyHex, 32);
      const publicKey = key && ed25519.getPublicKey(key);
      if (key && publicKey && didFromIdentityKey(publicKey) === self.did)
        signing = { key, pubKeyHex: toHex(publicKey) };
      try {
        channel = new BroadcastChannel(LAN_MESH_CHANNEL);
        channel.onmessage = ({ data }) => handleIncomingPacket(data);
      } catch (error) {
        console.warn('[LanMeshDiscovery] no channel', error);
      }
      broadcastBeacon();
      timers = [
        setInterval(broadcastBeacon, LAN_BEACON_INTERVAL_MS),
        setInterval(prunePeers, LAN_PEER_CLEANUP_INTERVAL_MS),
      ];
    },

    /** Calls the listener at once with a list of the devices that were found so far, and again when this list changes. */
    onPeersChanged(listener: (peers: readonly LanPeer[]) => void): () => void {
      peersListeners.add(listener);
      listener(getDiscoveredPeers());
      return () => void peersListeners.delete(listener);
    },

    onSignalReceived(listener: (sourceDid: Did, payload: string) => void): () => void {
      signalListeners.add(listener);
      return () => void signalListeners.delete(listener);
    },

    getDiscoveredPeers,
    isPeerDiscovered: (did: Did): boolean => peers.has(normalizeDid(did)),

    /** Sends a signal to a device in the same network. Returns false if that is impossible. */
    sendLanSignal(did: Did, signalPayload: string): boolean {
      const targetDid = normalizeDid(did);
      const timestamp = now();
      const proof = identify(signalText(self.did, targetDid, timestamp, signalPayload), timestamp);
      if (!channel || !proof) return false;
      try {
        const packet = { type: 'LAN_SIGNAL', sourceDid: self.did, targetDid, signalPayload, ...proof } as const;
        channel.postMessage(packet satisfies LanMeshPacket);
        return true;
      } catch (error) {
        console.warn(`[LanMeshDiscovery] Failed to broadcast signal to ${targetDid}`, error);
        return false;
      }
    },

    /** Stops sending beacons and listening to them, and forgets all devices that were found. */
    shutdown,
  };
}
