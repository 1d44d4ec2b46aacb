/**
 * One connection from device to device, for calls and meetings. It knows nothing of signals: descriptions and candidates go out by
 * what its owner hands in, and always in the order in which the other side can use them.
 */
import { createQueue } from '../../foundation/queues';
import { remoteFingerprint, sdpFingerprint } from '../../gateway/certificates';
import { createPeerConnection, createRemoteEnd } from '../../gateway/peerConnection';
import { createAdaptiveVideoController, type QualitySample, type VideoLimits } from './AdaptiveVideoController';
import { mungeOpusSdp, setMungedLocalDescription } from './sessionDescription';

/** "unstable": some packets fail to arrive; "disconnected": none does. */
export type LinkState = 'connected' | 'unstable' | 'disconnected' | 'failed';

export type PeerLinkOptions = {
  iceServers: readonly RTCIceServer[];
  /** When both sides make an offer in the same moment, one of them takes its own back. Different at the two ends. */
  yields: boolean;
  /** Room for a picture of this side from the start, so that one can be shown later without another offer. */
  sendsVideo?: boolean;
  videoLimits?: VideoLimits;
  onCandidate(candidate: RTCIceCandidateInit): void;
  /** All that the other side sends, as a new object whenever a track came. */
  onRemoteStream(stream: MediaStream): void;
  onState(state: LinkState): void;
  /** The other side has closed the connection, by its user's wish or with its page. Heard sooner than any signal of it. */
  onClosed?(): void;
  onQuality?(sample: QualitySample): void;
  /** One that the other side opened. */
  onChannel?(channel: RTCDataChannel): void;
};

/** Called once the description holds here. Candidates follow it. */
type SendDescription = (sdp: string) => void;

export type PeerLink = ReturnType<typeof createPeerLink>;

export function createPeerLink(options: PeerLinkOptions) {
  const { yields, sendsVideo = false, onCandidate, onRemoteStream, onState } = options;
  const pc = createPeerConnection(options.iceServers);
  const remoteEnd = createRemoteEnd(pc);
  const video = createAdaptiveVideoController({ ...options.videoLimits, onQualityChange: options.onQuality });
  const turn = createQueue();
  let end = () => {};
  const closed = new Promise<void>((done) => {
    end = done;
  });
  /** A closed connection leaves unanswered what it was asked before: nobody waits for that, and nothing behind it. */
  const next = <T>(job: () => Promise<T>, ifClosed: T): Promise<T> =>
    turn(() => Promise.race([job(), closed.then(() => ifClosed)]));
  const remoteTracks: MediaStreamTrack[] = [];
  /** Own ones, while the description that they belong to has yet to go out. */
  let held: RTCIceCandidateInit[] | null = [];
  let isSilenced = false;

  pc.onicecandidate = ({ candidate }) => {
    if (!candidate) return;
    if (held) held.push(candidate.toJSON());
    else onCandidate(candidate.toJSON());
  };
  pc.ontrack = ({ track }) => {
    track.enabled = !(isSilenced && track.kind === 'audio');
    if (!remoteTracks.includes(track)) remoteTracks.push(track);
    onRemoteStream(new MediaStream(remoteTracks));
  };
  pc.ondatachannel = ({ channel }) => options.onChannel?.(channel);
  function watchTransport() {
    const transport = pc.getSenders()[0]?.transport;
    if (!transport) return;
    transport.onstatechange = () => {
      if (transport.state === 'closed' && pc.signalingState !== 'closed') options.onClosed?.();
    };
  }
  pc.onconnectionstatechange = () => {
    const { connectionState: state } = pc;
    if (state === 'connected') watchTransport();
    if (state === 'connected') video.attach(pc);
    else if (state !== 'connecting') video.detach();
    if (state === 'connected' || state === 'disconnected' || state === 'failed') onState(state);
  };
  pc.oniceconnectionstatechange = () => {
    if (pc.iceConnectionState === 'disconnected') onState('unstable');
    // Back again, before anybody called it lost.
    else if (/^(connected|completed)$/.test(pc.iceConnectionState) && pc.connectionState === 'connected')
      onState('connected');
  };

  const pictureLines = () => pc.getTransceivers().filter(({ receiver }) => receiver.track.kind === 'video');

  async function describe(create: () => Promise<RTCSessionDescriptionInit>, send: SendDescription) {
    held ??= [];
    try {
      send(await setMungedLocalDescription(pc, await create(), mungeOpusSdp));
    } finally {
      const ready = held ?? [];
      held = null;
      ready.forEach(onCandidate);
    }
  }

  return {
    addStream(stream: MediaStream): void {
      for (const track of stream.getTracks()) pc.addTrack(track, stream);
    },

    /** Opens a line for data beside sound and picture. Before the first offer, which then has room for it. */
    openChannel: (label: string): RTCDataChannel => pc.createDataChannel(label, { ordered: true }),

    /** `iceRestart` looks for a new way, for example after a change of network. */
    offer: (send: SendDescription, { iceRestart = false } = {}): Promise<void> =>
      next(async () => {
        if (!pictureLines().length) pc.addTransceiver('video', { direction: sendsVideo ? 'sendrecv' : 'recvonly' });
        await describe(() => pc.createOffer({ iceRestart }), send);
      }, undefined),

    /** Answers it. False for one that crossed an offer of this side, which counts instead. */
    takeOffer: (sdp: string, send: SendDescription): Promise<boolean> =>
      next(async () => {
        if (pc.signalingState === 'have-local-offer') {
          if (!yields) return false;
          await pc.setLocalDescription({ type: 'rollback' });
        }
        await remoteEnd.describe({ type: 'offer', sdp });
        if (sendsVideo) for (const line of pictureLines()) line.direction = 'sendrecv';
        await describe(() => pc.createAnswer(), send);
        return true;
      }, false),

    /** False when nothing here waits for an answer. */
    takeAnswer: (sdp: string): Promise<boolean> =>
      next(async () => {
        if (pc.signalingState !== 'have-local-offer') return false;
        await remoteEnd.describe({ type: 'answer', sdp });
        return true;
      }, false),

    addCandidate: (candidate: RTCIceCandidateInit): Promise<void> =>
      next(() => remoteEnd.addCandidate(candidate), undefined),

    /** Another picture in the place of the one that goes out, or none. */
    async sendPicture(track: MediaStreamTrack | null): Promise<void> {
      if (pc.signalingState !== 'closed') await pictureLines()[0]?.sender.replaceTrack(track);
    },

    /** What arrives in pieces is worse than silence. */
    silence(isOn: boolean): void {
      isSilenced = isOn;
      for (const track of remoteTracks) if (track.kind === 'audio') track.enabled = !isOn;
    },

    isConnected: (): boolean => pc.connectionState === 'connected',
    /**
     * What the two certificates are known by, once the connection stands. On a busy device that is before the page
     * knows the descriptions.
     */
    fingerprints: () =>
      next(async () => ({ local: sdpFingerprint(pc.localDescription?.sdp), remote: remoteFingerprint(pc) }), null),
    getStats: (): Promise<RTCStatsReport> => pc.getStats(),

    close(): void {
      video.detach();
      pc.onicecandidate = pc.ontrack = pc.ondatachannel = null;
      pc.onconnectionstatechange = pc.oniceconnectionstatechange = null;
      pc.close();
      end();
    },
  };
}
