/**
 * Direct connections (WebRTC) to other people's devices, one for each person. This file does not know what is sent over them. The signals
 * that set up a connection and keep it open go through the gateway or, if that fails, through `lan`.
 *
 * An answer reveals this device's network address. So an offer is only answered if a connection with that person is wanted.
 */
import { randomHex } from '../../foundation/bytes';
import { normalizeDid } from '../../foundation/did';
import type { Did } from '../../foundation/records';
import { type DirectSignal, encodeP2pDirectControl, parseControlMessage } from '../../protocol/controlMessage';
import type { createPeerConnection } from '../peerConnection';
import type { DirectLinks, IsLinkWanted } from './directLink';
import { createDirectSession, type DirectSession } from './directSession';
import type { LanMeshDiscovery } from './LanMeshDiscovery';

/** How often two devices with a direct connection ping each other through the gateway. */
export const P2P_HEARTBEAT_INTERVAL_MS = 15_000;
/** A direct connection to a friend's device is closed if nothing was heard from that device for this long. */
export const P2P_SESSION_IDLE_MS = 45_000;
/**
 * A direct connection that carries nothing for this long is closed, because each one costs the gateway four signals in every
 * `P2P_HEARTBEAT_INTERVAL_MS`.
 */
const CLOSE_UNUSED_DIRECT_CONNECTION_AFTER_MS = 60_000;
/**
 * The shortest time between two attempts to connect to the same person. If their devices cannot reach each other directly, the next attempt
 * usually fails, too.
 */
const MIN_DIRECT_CONNECTION_RETRY_INTERVAL_PER_PERSON_MS = 30_000;

type Deps = {
  /** Sends a signal to this person. Returns false if that failed. Signals must arrive in the order in which this function was called. */
  sendSignal(did: Did, text: string): Promise<boolean>;
  getIceServers(): Promise<readonly RTCIceServer[]>;
  createPeerConnection: typeof createPeerConnection;
  isLinkWanted: IsLinkWanted;
  lan: Pick<LanMeshDiscovery, 'isPeerDiscovered' | 'sendLanSignal' | 'onSignalReceived'>;
  now(): number;
};

export type P2pDirectMesh = DirectLinks & {
  /** All direct connections, including those that are still being set up. */
  readonly sessions: ReadonlyMap<Did, DirectSession>;
  /** Handles the other device's signal about the direct connection. Returns at once, so that messages from that person do not wait. */
  handleSignal(did: Did, signal: DirectSignal): void;
  /** Closes the connections with all people for whom `mayStay` returns false. */
  closeUnless(mayStay: (did: Did) => boolean): void;
  /** Closes all direct connections, and ignores later signals from the local network. Only tests need this. */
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
        // Signals with ICE candidates are sent without a `timestamp`. All other signals have one, but the receiver ignores it.
        const timestamp = action === 'ice' ? undefined : now();
        return dispatchSignal(peerDid, encodeP2pDirectControl({ action, sessionId, timestamp, ...fields }));
      },
      onText: (text) => {
        for (const handle of [...textHandlers]) handle(peerDid, text);
      },
      onStatus(status, before) {
        // The connection that has ended may already have been replaced by a newer one with the same person, which must stay.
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
      if (isSilent || now() - session.usedAt() > CLOSE_UNUSED_DIRECT_CONNECTION_AFTER_MS) session.close();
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
    // If both devices send an offer at the same time, both keep the one with the higher session id.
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
      if (now() - (triedAt.get(did) ?? Number.NEGATIVE_INFINITY) < MIN_DIRECT_CONNECTION_RETRY_INTERVAL_PER_PERSON_MS)
        return;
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
