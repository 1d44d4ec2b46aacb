/**
 * Direct links to other people's devices, one for each. It knows nothing of what travels over them. Offers, answers and candidates
 * take another way, which is handed in, and so do the pings that hold a link while it is used.
 *
 * Whoever gets an answer learns this device's network address: an offer counts only from somebody with whom a link is wanted.
 */
import { randomHex } from '../../foundation/bytes';
import { normalizeDid } from '../../foundation/did';
import type { Did } from '../../foundation/records';
import { type DirectSignal, encodeP2pDirectControl, parseControlMessage } from '../../protocol/controlMessage';
import type { createPeerConnection } from '../peerConnection';
import type { DirectLinks, IsLinkWanted } from './directLink';
import { createDirectSession, type DirectSession } from './directSession';
import type { LanMeshDiscovery } from './LanMeshDiscovery';

export const P2P_HEARTBEAT_INTERVAL_MS = 15_000;
export const P2P_SESSION_IDLE_MS = 45_000;
/** Each link costs the gateway two signals a heartbeat: one that carries nothing is closed. */
const UNUSED_MS = 60_000;
/** Where no way leads from device to device, the next attempt fails too. */
const RETRY_MS = 30_000;

type Deps = {
  /** False when the text did not leave. Texts that are handed over one after the other arrive in that order. */
  sendSignal(did: Did, text: string): Promise<boolean>;
  getIceServers(): Promise<readonly RTCIceServer[]>;
  createPeerConnection: typeof createPeerConnection;
  isLinkWanted: IsLinkWanted;
  lan: Pick<LanMeshDiscovery, 'isPeerDiscovered' | 'sendLanSignal' | 'onSignalReceived'>;
  now(): number;
};

export type P2pDirectMesh = DirectLinks & {
  /** Those that connect too. */
  readonly sessions: ReadonlyMap<Did, DirectSession>;
  /** Takes what the other device says of the link. Returns at once: nothing else of that person has to wait for it. */
  handleSignal(did: Did, signal: DirectSignal): void;
  /** Ends the links with those of whom it answers false. */
  closeUnless(mayStay: (did: Did) => boolean): void;
  /** Ends all connections for good. */
  closeAll(): void;
};

export function createP2pDirectMesh(deps: Deps): P2pDirectMesh {
  const { now, lan, isLinkWanted } = deps;
  const sessions = new Map<Did, DirectSession>();
  const triedAt = new Map<Did, number>();
  const textHandlers = new Set<(did: Did, text: string) => void>();
  const linkHandlers = new Set<(did: Did, isOpen: boolean) => void>();
  let heartbeat: ReturnType<typeof setInterval> | undefined;

  async function dispatchSignal(did: Did, text: string): Promise<boolean> {
    const hasLeft = await deps.sendSignal(did, text).catch(() => false);
    return hasLeft || (lan.isPeerDiscovered(did) && lan.sendLanSignal(did, text));
  }

  function startSession(peerDid: Did, sessionId: string, isInitiator: boolean): DirectSession {
    sessions.get(peerDid)?.close();
    const session = createDirectSession({
      ...{ peerDid, sessionId, isInitiator, now },
      connect: async () => deps.createPeerConnection(await deps.getIceServers()),
      signal: (action, fields) => {
        // The other side ignores the time; candidates go without.
        const timestamp = action === 'ice' ? undefined : now();
        return dispatchSignal(peerDid, encodeP2pDirectControl({ action, sessionId, timestamp, ...fields }));
      },
      onText: (text) => {
        for (const handle of [...textHandlers]) handle(peerDid, text);
      },
      onStatus(status, before) {
        // A later link with the same person stays.
        if (status === 'closed' && sessions.get(peerDid) === session) sessions.delete(peerDid);
        if (!sessions.size) stopHeartbeat();
        if (status === 'connected' || before === 'connected')
          for (const handle of [...linkHandlers]) handle(peerDid, status === 'connected');
      },
    });
    sessions.set(peerDid, session);
    heartbeat ??= setInterval(beat, P2P_HEARTBEAT_INTERVAL_MS);
    return session;
  }

  function beat() {
    for (const session of [...sessions.values()]) {
      const isSilent = now() - session.lastSeen() > P2P_SESSION_IDLE_MS;
      if (isSilent || now() - session.usedAt() > UNUSED_MS) session.close();
      else if (session.status() === 'connected') void session.signal('ping');
    }
  }
  function stopHeartbeat() {
    clearInterval(heartbeat);
    heartbeat = undefined;
  }

  function handleOffer(did: Did, { sessionId, sdp }: DirectSignal) {
    if (!sdp || !isLinkWanted(did)) return;
    const own = sessions.get(did);
    // When two offers cross, the same one counts at both ends.
    if (own?.isInitiator && own.status() === 'connecting' && own.sessionId > sessionId) return;
    void startSession(did, sessionId, false).answer(sdp);
  }

  function handleSignal(from: Did, signal: DirectSignal): void {
    const did = normalizeDid(from);
    const session = sessions.get(did);
    if (signal.action === 'offer') handleOffer(did, signal);
    else if (session?.sessionId !== signal.sessionId) return;
    else if (signal.action === 'answer') void (signal.sdp && session.takeAnswer(signal.sdp));
    else if (signal.action === 'ice') void (signal.candidate && session.addCandidate(signal.candidate));
    else if (signal.action === 'close') session.close();
    else {
      session.noteLife();
      if (signal.action === 'ping') void session.signal('pong');
    }
  }

  const stopLan = lan.onSignalReceived((sourceDid, text) => {
    const signal = parseControlMessage(text);
    if (signal?.kind === 'p2p_direct') handleSignal(sourceDid, signal);
  });

  const sessionWith = (did: Did) => sessions.get(normalizeDid(did));

  return {
    sessions,

    async ensureDirectConnection(peerDid) {
      const did = normalizeDid(peerDid);
      const status = sessions.get(did)?.status();
      if (status === 'connecting' || status === 'connected' || !isLinkWanted(did)) return;
      if (now() - (triedAt.get(did) ?? Number.NEGATIVE_INFINITY) < RETRY_MS) return;
      triedAt.set(did, now());
      await startSession(did, `p2p_${now()}_${randomHex(6)}`, true).offer();
    },
    isDirectConnected: (did) => sessionWith(did)?.isOpen() ?? false,
    sendDirect: (did, text) => sessionWith(did)?.send(text) ?? false,
    sendWhenRoom: async (did, text) => sessionWith(did)?.sendWhenRoom(text) ?? false,

    onInboundMessage(handler) {
      textHandlers.add(handler);
      return () => void textHandlers.delete(handler);
    },
    onLinkChange(handler) {
      linkHandlers.add(handler);
      return () => void linkHandlers.delete(handler);
    },

    handleSignal,
    closeUnless(mayStay) {
      for (const [did, session] of [...sessions]) if (!mayStay(did)) session.close();
    },
    closeAll() {
      stopLan();
      for (const session of [...sessions.values()]) session.close();
    },
  };
}
