/** One link to one person's device, from the first signal to its end. It never opens a second time. */
import { utf8 } from '../../foundation/bytes';
import type { Did } from '../../foundation/records';
import type { DirectSignal } from '../../protocol/controlMessage';
import { createRemoteEnd } from '../peerConnection';

export const P2P_MESH_CHANNEL_LABEL = 'quor_p2p_mesh_v1';
export const P2P_MAX_BUFFERED_BYTES = 1_048_576;
/** Whoever waits for room goes on here, so that the line never runs dry meanwhile. */
const ROOM_BYTES = P2P_MAX_BUFFERED_BYTES / 2;
/** What a channel tells when the other side has closed it together with its connection (RFC 4960, 3.3.10.12). */
const CLOSED_BY_USER = 12;

/** "disconnected": neither sent over nor pinged, and soon closed. */
export type DirectStatus = 'connecting' | 'connected' | 'disconnected' | 'closed';

type Options = {
  peerDid: Did;
  sessionId: string;
  /** This side makes the offer. */
  isInitiator: boolean;
  now(): number;
  connect(): Promise<RTCPeerConnection>;
  signal(action: DirectSignal['action'], fields?: Pick<DirectSignal, 'sdp' | 'candidate'>): Promise<boolean>;
  onStatus(status: DirectStatus, before: DirectStatus): void;
  onText(text: string): void;
};

export type DirectSession = ReturnType<typeof createDirectSession>;

export function createDirectSession(options: Options) {
  const { peerDid, sessionId, isInitiator, now, signal } = options;
  let status: DirectStatus = 'connecting';
  let lastSeen = now();
  let usedAt = now();
  let pc: RTCPeerConnection | undefined;
  let channel: RTCDataChannel | undefined;
  /** They wait for room on the line, and hear too when there will be none. */
  const waiting: (() => void)[] = [];
  const wake = () => {
    for (const go of waiting.splice(0)) go();
  };

  let end = () => {};
  const ended = new Promise<void>((resolve) => {
    end = resolve;
  });

  function setStatus(next: DirectStatus) {
    const before = status;
    if (before === next || before === 'closed') return;
    status = next;
    wake();
    if (next === 'closed') end();
    options.onStatus(next, before);
  }

  const opening = options.connect().then((opened) => {
    pc = opened;
    const remoteEnd = createRemoteEnd(opened);
    if (status === 'closed') {
      leave();
      throw new Error('closed meanwhile');
    }
    opened.onicecandidate = ({ candidate }) => candidate && void signal('ice', { candidate: candidate.toJSON() });
    opened.onconnectionstatechange = () => {
      if (opened.connectionState === 'failed' || opened.connectionState === 'closed') close();
      else if (opened.connectionState === 'disconnected' && status === 'connected') setStatus('disconnected');
    };
    opened.ondatachannel = (event) => attach(event.channel);
    if (isInitiator) attach(opened.createDataChannel(P2P_MESH_CHANNEL_LABEL, { ordered: true }));
    return { pc: opened, remoteEnd };
  });
  opening.catch(() => 'met by whoever needs it');

  function attach(opened: RTCDataChannel) {
    if (channel || status === 'closed') return opened.close();
    channel = opened;
    channel.onopen = () => {
      lastSeen = usedAt = now();
      setStatus('connected');
    };
    channel.onmessage = ({ data }) => {
      lastSeen = usedAt = now();
      if (typeof data === 'string') options.onText(data);
    };
    channel.bufferedAmountLowThreshold = ROOM_BYTES;
    channel.onbufferedamountlow = wake;
    channel.onclose = close;
    channel.onerror = ({ error }) => {
      if (error.sctpCauseCode !== CLOSED_BY_USER)
        console.warn(`[P2pDirectMesh] DataChannel error with ${peerDid}`, error);
      close();
    };
  }

  function leave() {
    if (channel) channel.onopen = channel.onmessage = channel.onclose = channel.onerror = null;
    if (pc) pc.onicecandidate = pc.onconnectionstatechange = pc.ondatachannel = null;
    channel?.close();
    pc?.close();
  }

  function close(): void {
    leave();
    setStatus('closed');
  }

  /** Without this step there is no link; one that answers false has failed. */
  async function step(name: string, run: (ends: Awaited<typeof opening>) => Promise<unknown>) {
    try {
      // Browsers never answer what they were asked on a connection that was closed meanwhile.
      if ((await Promise.race([run(await opening), ended])) === false) close();
    } catch (error) {
      if (status !== 'closed') console.warn(`[P2pDirectMesh] Failed to ${name} ${peerDid}`, error);
      close();
    }
  }

  const isOpen = () => status === 'connected' && channel?.readyState === 'open';

  /** Not every browser takes as much at once as this one would send. */
  const isTooLong = (text: string) => {
    const most = pc?.sctp?.maxMessageSize ?? Number.POSITIVE_INFINITY;
    return text.length * 3 > most && utf8(text).length > most;
  };

  function send(text: string): boolean {
    if (!channel || !isOpen() || isTooLong(text)) return false;
    if (channel.bufferedAmount > P2P_MAX_BUFFERED_BYTES) {
      console.warn(`[P2pDirectMesh] Backpressure saturated for ${peerDid}, fallback to relay`);
      return false;
    }
    try {
      channel.send(text);
      usedAt = now();
      return true;
    } catch (error) {
      console.warn(`[P2pDirectMesh] Direct send failed for ${peerDid}`, error);
      return false;
    }
  }

  return {
    peerDid,
    sessionId,
    isInitiator,
    status: () => status,
    isOpen,
    /** The last sign of life of the other side. */
    lastSeen: () => lastSeen,
    /** When something last went or came over the link. */
    usedAt: () => usedAt,
    noteLife: () => {
      lastSeen = now();
    },

    offer: () =>
      step('create offer for', async ({ pc }) => {
        await pc.setLocalDescription();
        return signal('offer', { sdp: pc.localDescription?.sdp });
      }),
    answer: (sdp: string) =>
      step('handle offer from', async ({ pc, remoteEnd }) => {
        await remoteEnd.describe({ type: 'offer', sdp });
        await pc.setLocalDescription();
        return signal('answer', { sdp: pc.localDescription?.sdp });
      }),
    takeAnswer: (sdp: string) =>
      step('set answer from', ({ remoteEnd }) => remoteEnd.describe({ type: 'answer', sdp })),
    addCandidate: (candidate: RTCIceCandidateInit) =>
      opening.then(
        ({ remoteEnd }) => remoteEnd.addCandidate(candidate),
        () => undefined,
      ),

    signal,
    send,
    async sendWhenRoom(text: string): Promise<boolean> {
      while (channel && isOpen() && channel.bufferedAmount > P2P_MAX_BUFFERED_BYTES)
        await new Promise<void>((resolve) => waiting.push(resolve));
      return send(text);
    },

    close,
  };
}
