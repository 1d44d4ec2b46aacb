/** Direct links to friends, for the files that the user shares with them. */
import type { Services, Store } from '../../foundation/app';
import type { Did } from '../../foundation/records';
import { createLanMeshDiscovery, type LanMeshDiscovery } from '../../gateway/direct/LanMeshDiscovery';
import { createP2pDirectMesh, type P2pDirectMesh } from '../../gateway/direct/P2pDirectMesh';
import type { getIceServers } from '../../gateway/iceServers';
import { createPeerConnection } from '../../gateway/peerConnection';
import { isBlocked } from '../contacts/blocklist';
import { isConfirmedPeer } from '../contacts/isConfirmedPeer';

declare module '../../foundation/app' {
  interface Services {
    p2pDirectMesh: P2pDirectMesh;
    lanMeshDiscovery: LanMeshDiscovery;
  }
}

type Deps = {
  store: Store;
  services: Pick<Services, 'sendControl'> & { fileTransfers: { isSharedWith(did: Did): boolean } };
  getIceServers: typeof getIceServers;
};

export function createFileLinks({ store, services, getIceServers }: Deps) {
  /** Only the leading tab hears what the other devices say. */
  function mayHaveLink(did: Did): boolean {
    const state = store.get();
    return state.isCryptoLeader && isConfirmedPeer(state, did) && !isBlocked(state.blockedPeers, did);
  }

  const lanMeshDiscovery = createLanMeshDiscovery({ now: Date.now });
  const p2pDirectMesh = createP2pDirectMesh({
    sendSignal: async (did, text) => (await services.sendControl(did, text)).outcome === 'sent',
    getIceServers: () => getIceServers(),
    createPeerConnection,
    isLinkWanted: (did) => mayHaveLink(did) && services.fileTransfers.isSharedWith(did),
    lan: lanMeshDiscovery,
    now: Date.now,
  });
  // Whoever is blocked or no friend any more stays no longer connected.
  store.subscribe(() => p2pDirectMesh.closeUnless(mayHaveLink));
  return { p2pDirectMesh, lanMeshDiscovery };
}
