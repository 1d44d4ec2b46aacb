/** A single direct connection to another person's device, from the first signal until it closes. It cannot be opened again. */
import { utf8 } from '../../foundation/bytes';
import type { Did } from '../../foundation/records';
import type { DirectSignal } from '../../protocol/controlMessage';
import { createRemoteEnd } from '../peerConnection';

export const P2P_MESH_CHANNEL_LABEL = 'quor_p2p_mesh_v1';
/** While more bytes than this wait to be sent over a direct connection, it accepts no more. */
export const P2P_MAX_BUFFERED_BYTES = 1_048_576;
/**
 * When the send buffer holds less than this, waiting texts are sent, so that the buffer does not run empty while there
 * is more to send.
 */
const RESUME_SENDING_BELOW_BUFFERED_BYTES = P2P_MAX_BUFFERED_BYTES / 2;
/** The error code of a connection that the other side has closed normally (RFC 4960, 3.3.10.12). */
const SCTP_NORMAL_CLOSE_ERROR_CODE = 12;

/** "disconnected": the network is interrupted. Nothing can be sent any more, and the connection closes soon. */
export type DirectStatus = 'connecting' | 'connected' | 'disconnected' | 'closed';

type Options = {
  peerDid: Did;
  sessionId: string;
  /** Whether this device made the offer for the connection. */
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
  /** The callbacks of texts that wait for space in the send buffer. They are called when there is space, or when the connection ends. */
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
    channel.bufferedAmountLowThreshold = RESUME_SENDING_BELOW_BUFFERED_BYTES;
    channel.onbufferedamountlow = wake;
    channel.onclose = close;
    channel.onerror = ({ error }) => {
      if (error.sctpCauseCode !== SCTP_NORMAL_CLOSE_ERROR_CODE)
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

  /** Runs one step of the connection's setup. If the step throws or returns false, the connection is closed. */
  async function step(name: string, run: (ends: Awaited<typeof opening>) => Promise<unknown>) {
    try {
      // Stop waiting when the connection ends, because browsers never answer a request on a closed connection.
      if ((await Promise.race([run(await opening), ended])) === false) close();
    } catch (error) {
      if (status !== 'closed') console.warn(`[P2pDirectMesh] Failed to ${name} ${peerDid}`, error);
      close();
    }
  }

  const isOpen = () => status === 'connected' && channel?.readyState === 'open';

  /** Whether the text is longer than the browser on the other device accepts. */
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
    /** When the other device last sent a text or a heartbeat, in milliseconds. */
    lastSeen: () => lastSeen,
    /** When a text was last sent or received over this connection, in milliseconds. */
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
