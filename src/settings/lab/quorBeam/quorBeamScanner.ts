/** The list of devices nearby, the nearest first. */
import type { Did } from '../../../foundation/records';

const FORGET_UNSEEN_NEARBY_DEVICE_AFTER_MS = 15_000;
/** How strong a device's radio signal is at a distance of one metre, in dBm, and how quickly it gets weaker with the distance. */
const RADIO_SIGNAL_STRENGTH_AT_ONE_METRE_DBM = -55;
const RADIO_PATH_LOSS_EXPONENT = 2.2;
const MIN_SHOWN_DISTANCE_TO_DEVICE_METRES = 0.2;

type Discovery = { did: Did; name: string; rssi: number; isReady: boolean };
export type QuorBeamPeer = Discovery & { distanceMeters: number; lastSeen: number };
export type QuorBeamInvitation = { senderName: string; fileName: string; fileSize: number };

const distanceOf = (rssi: number) => {
  const metres = 10 ** ((RADIO_SIGNAL_STRENGTH_AT_ONE_METRE_DBM - rssi) / (10 * RADIO_PATH_LOSS_EXPONENT));
  return Math.max(MIN_SHOWN_DISTANCE_TO_DEVICE_METRES, Math.round(metres * 10) / 10);
};

type Options = {
  onPeersUpdated?(peers: readonly QuorBeamPeer[]): void;
  onInvitationReceived?(invitation: QuorBeamInvitation): void;
  now?(): number;
};

export function createQuorBeamScanner({ onPeersUpdated, onInvitationReceived, now = Date.now }: Options) {
  const peers = new Map<Did, QuorBeamPeer>();
  let isScanning = false;

  function getPeers(): QuorBeamPeer[] {
    for (const [did, { lastSeen }] of peers)
      if (now() - lastSeen > FORGET_UNSEEN_NEARBY_DEVICE_AFTER_MS) peers.delete(did);
    return [...peers.values()].sort((a, b) => a.distanceMeters - b.distanceMeters);
  }
  const notifyPeers = () => onPeersUpdated?.(getPeers());

  return {
    startScan(): void {
      isScanning = true;
      notifyPeers();
    },
    /** Stops looking for devices. Those found so far stay in the list until they expire. */
    stopScan(): void {
      isScanning = false;
    },
    discoverPeer(peer: Discovery): void {
      if (!isScanning) return;
      peers.set(peer.did, { ...peer, distanceMeters: distanceOf(peer.rssi), lastSeen: now() });
      notifyPeers();
    },
    removePeer(did: Did): void {
      peers.delete(did);
      notifyPeers();
    },
    getPeers,
    dispatchInvitation: (invitation: QuorBeamInvitation): void => onInvitationReceived?.(invitation),
    notifyPeers,
  };
}
