/** Direct connections to friends, for files that the user shares with them. */
import type { Services, Store } from '../../foundation/app';
import { sharedNow } from '../../foundation/clock';
import { sameDid } from '../../foundation/did';
import { parseFields } from '../../foundation/readers';
import type { Did } from '../../foundation/records';
import { createLanMeshDiscovery, type LanMeshDiscovery } from '../../gateway/direct/LanMeshDiscovery';
import { createP2pDirectMesh, type P2pDirectMesh } from '../../gateway/direct/P2pDirectMesh';
import type { getIceServers } from '../../gateway/iceServers';
import { createPeerConnection } from '../../gateway/peerConnection';
import { readDelivery } from '../../gateway/readDelivery';
import { isBlocked } from '../contacts/blocklist';
import { isConfirmedPeer } from '../contacts/isConfirmedPeer';
import type { Session } from '../session';
import type { FileTransfers } from './fileTransfers';

declare module '../../foundation/app' {
  interface Services {
    p2pDirectMesh: P2pDirectMesh;
    lanMeshDiscovery: LanMeshDiscovery;
  }
}

type Deps = {
  store: Store;
  services: Pick<Services, 'sendControl'> & {
    session: { gateway: Pick<Session['gateway'], 'injectIncoming'> } | null;
    fileTransfers: Pick<FileTransfers, 'isSharedWith' | 'takeText'>;
  };
  getIceServers: typeof getIceServers;
};

export function createFileLinks({ store, services, getIceServers }: Deps) {
  /** Only the leading tab may have direct connections, because only it receives signals. */
  function mayHaveLink(did: Did): boolean {
    const state = store.get();
    return (
      services.session !== null &&
      state.isCryptoLeader &&
      isConfirmedPeer(state, did) &&
      !isBlocked(state.blockedPeers, did)
    );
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
  // Disconnect from people who are blocked or no friends any more.
  store.subscribe(() => p2pDirectMesh.closeUnless(mayHaveLink));
  p2pDirectMesh.onInboundMessage(async (did, text) => {
    if (await services.fileTransfers.takeText(text, did)) return;
    // Messages may also arrive over a direct connection. Accept only those that were written by the person at its other end.
    const delivery = readDelivery({ envelope: parseFields(text) }, sharedNow());
    if (sameDid(delivery?.envelope.sender_did, did)) services.session?.gateway.injectIncoming(delivery!);
  });
  return { p2pDirectMesh, lanMeshDiscovery };
}
