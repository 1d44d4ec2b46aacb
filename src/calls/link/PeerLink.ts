/**
 * A connection between two devices, for calls and meetings. It does not send anything to the gateway itself. The code that creates it has
 * to send the descriptions and network addresses (candidates) to the other device, in the order in which this file passes them to the
 * callbacks.
 */
import { createQueue } from '../../foundation/queues';
import { remoteFingerprint, sdpFingerprint } from '../../gateway/certificates';
import { createPeerConnection, createRemoteEnd } from '../../gateway/peerConnection';
import { createAdaptiveVideoController, type QualitySample, type VideoLimits } from './AdaptiveVideoController';
import { mungeOpusSdp, setMungedLocalDescription } from './sessionDescription';

/**
 * "unstable": the browser's `iceConnectionState` is "disconnected", which often passes quickly. "disconnected": its `connectionState` is.
 */
export type LinkState = 'connected' | 'unstable' | 'disconnected' | 'failed';

export type PeerLinkOptions = {
  iceServers: readonly RTCIceServer[];
  /**
   * If both sides of a call send an offer at the same moment, the side with this flag withdraws its offer. Exactly one side of a call has
   * the flag. Meetings do not need it.
   */
  withdrawsCrossingOffer: boolean;
  /** Adds a video track to the first offer, so that the user can turn on the camera later without a new offer. */
  sendsVideo?: boolean;
  videoLimits?: VideoLimits;
  onCandidate(candidate: RTCIceCandidateInit): void;
  /** Called each time the other side adds a track, with a new stream that contains all of its tracks. */
  onRemoteStream(stream: MediaStream): void;
  onState(state: LinkState): void;
  /** Called when the other side closes the connection or its page. This is noticed before any signal arrives. */
  onClosed?(): void;
  onQuality?(sample: QualitySample): void;
  /** Called when the other side opens a data channel. */
  onChannel?(channel: RTCDataChannel): void;
};

/**
 * Sends the session description (SDP) of this device to the other device. This device's network addresses (candidates) are sent after it.
 */
type SendDescription = (sdp: string) => void;

export type PeerLink = ReturnType<typeof createPeerLink>;

export function createPeerLink(options: PeerLinkOptions) {
  const { withdrawsCrossingOffer, sendsVideo = false, onCandidate, onRemoteStream, onState } = options;
  const pc = createPeerConnection(options.iceServers);
  const remoteEnd = createRemoteEnd(pc);
  const video = createAdaptiveVideoController({ ...options.videoLimits, onQualityChange: options.onQuality });
  const queue = createQueue();
  let end = () => {};
  const closed = new Promise<void>((done) => {
    end = done;
  });
  /**
   * Runs the steps of the connection's setup one after the other. Once the connection is closed, browsers never settle the promise of an
   * unfinished step, so the step resolves to `ifClosed` instead.
   */
  const enqueue = <T>(job: () => Promise<T>, ifClosed: T): Promise<T> =>
    queue(() => Promise.race([job(), closed.then(() => ifClosed)]));
  const remoteTracks: MediaStreamTrack[] = [];
  /** Network addresses (candidates) of this device. They wait until the session description to which they belong was sent. */
  let waitingCandidates: RTCIceCandidateInit[] | null = [];
  let isSilenced = false;

  pc.onicecandidate = ({ candidate }) => {
    if (!candidate) return;
    if (waitingCandidates) waitingCandidates.push(candidate.toJSON());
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
    // Packets arrive again after some were lost. If `connectionState` did not change meanwhile, the browser sends only
    // `iceconnectionstatechange`.
    else if (/^(connected|completed)$/.test(pc.iceConnectionState) && pc.connectionState === 'connected')
      onState('connected');
  };

  const videoTransceivers = () => pc.getTransceivers().filter(({ receiver }) => receiver.track.kind === 'video');

  async function sendLocalDescription(create: () => Promise<RTCSessionDescriptionInit>, send: SendDescription) {
    waitingCandidates ??= [];
    try {
      send(await setMungedLocalDescription(pc, await create(), mungeOpusSdp));
    } finally {
      const ready = waitingCandidates ?? [];
      waitingCandidates = null;
      ready.forEach(onCandidate);
    }
  }

  return {
    addStream(stream: MediaStream): void {
      for (const track of stream.getTracks()) pc.addTrack(track, stream);
    },

    /** Opens a data channel. Call this before the first offer, which then includes the channel. */
    openChannel: (label: string): RTCDataChannel => pc.createDataChannel(label, { ordered: true }),

    /** With `iceRestart`, the devices look for a new connection, for example after a change of network. */
    offer: (send: SendDescription, { iceRestart = false } = {}): Promise<void> =>
      enqueue(async () => {
        if (!videoTransceivers().length)
          pc.addTransceiver('video', { direction: sendsVideo ? 'sendrecv' : 'recvonly' });
        await sendLocalDescription(() => pc.createOffer({ iceRestart }), send);
      }, undefined),

    /** Answers an offer. Resolves to false if this side sent an offer at the same moment, and that one counts instead. */
    takeOffer: (sdp: string, send: SendDescription): Promise<boolean> =>
      enqueue(async () => {
        if (pc.signalingState === 'have-local-offer') {
          if (!withdrawsCrossingOffer) return false;
          await pc.setLocalDescription({ type: 'rollback' });
        }
        await remoteEnd.describe({ type: 'offer', sdp });
        if (sendsVideo) for (const line of videoTransceivers()) line.direction = 'sendrecv';
        await sendLocalDescription(() => pc.createAnswer(), send);
        return true;
      }, false),

    /** Handles the other side's answer to an offer. Resolves to false if this side was not waiting for an answer. */
    takeAnswer: (sdp: string): Promise<boolean> =>
      enqueue(async () => {
        if (pc.signalingState !== 'have-local-offer') return false;
        await remoteEnd.describe({ type: 'answer', sdp });
        return true;
      }, false),

    addCandidate: (candidate: RTCIceCandidateInit): Promise<void> =>
      enqueue(() => remoteEnd.addCandidate(candidate), undefined),

    /** Replaces the video that this side sends. Null stops it. */
    async sendPicture(track: MediaStreamTrack | null): Promise<void> {
      if (pc.signalingState !== 'closed') await videoTransceivers()[0]?.sender.replaceTrack(track);
    },

    /** Mutes the other side while the connection is disturbed, because chopped sound is worse than silence. */
    silence(isOn: boolean): void {
      isSilenced = isOn;
      for (const track of remoteTracks) if (track.kind === 'audio') track.enabled = !isOn;
    },

    isConnected: (): boolean => pc.connectionState === 'connected',
    /** The fingerprints of both certificates, once the connection is established. Null if it was closed. */
    fingerprints: () =>
      enqueue(async () => ({ local: sdpFingerprint(pc.localDescription?.sdp), remote: remoteFingerprint(pc) }), null),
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
