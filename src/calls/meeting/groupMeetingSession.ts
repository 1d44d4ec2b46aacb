/**
 * The connections of one meeting, one to each other participant. All of them carry the same sound and picture, and a data channel for the
 * whiteboard. They are closed when `signal` is aborted.
 *
 * Each offer begins a new connection, because the old one is useless after the other participant has reloaded the page.
 */
import { normalizeDid } from '../../foundation/did';
import type { Did } from '../../foundation/records';
import { createLocalMedia } from '../link/localMedia';
import { createPeerLink, type LinkState, type PeerLink } from '../link/PeerLink';
import type { WhiteboardSyncMessage } from './whiteboard/whiteboardMessage';

/** How many people a meeting can have besides the user. */
export const MAX_MEETING_REMOTE_PEERS = 4;
const WHITEBOARD_DATA_CHANNEL = 'halvex-whiteboard';
/** The video quality is lower than in a call, because the video is sent to each participant separately. */
const MEETING_VIDEO_BIT_RATES_BY_CONNECTION_QUALITY = { maxVideoKbps: 260, moderateVideoKbps: 150, poorVideoKbps: 80 };

export type GroupMeetingHandlers = {
  onPeerStream(did: Did, stream: MediaStream): void;
  onPeerState(did: Did, state: LinkState): void;
  /**
   * Called when a participant has closed the connection by leaving the meeting or closing the page. A closing page has no time to send a
   * "leave" signal.
   */
  onPeerClosed(did: Did): void;
  onLocalIce(did: Did, candidate: RTCIceCandidateInit): void;
  onLocalStream(stream: MediaStream): void;
  /** Called when the user stops sharing the screen by the browser's own button. */
  onScreenShareEnded(): void;
  /** Called when a participant can receive whiteboard messages. */
  onBoardOpen(did: Did): void;
  /** Called with each whiteboard message of a participant. */
  onBoardText(did: Did, text: string): void;
};

type Options = GroupMeetingHandlers & { signal: AbortSignal; iceServers: readonly RTCIceServer[]; myDid: Did };
type MeshPeer = { link: PeerLink; isOffering: boolean; dataChannel: RTCDataChannel | null };
type SendDescription = (sdp: string) => void;

export type GroupMeetingSession = ReturnType<typeof createGroupMeetingSession>;

export function createGroupMeetingSession({ signal, iceServers, myDid, ...handlers }: Options) {
  const { onPeerStream, onPeerState, onPeerClosed, onLocalIce, onLocalStream, onScreenShareEnded } = handlers;
  const peers = new Map<Did, MeshPeer>();

  const media = createLocalMedia({
    signal,
    onLocalStream,
    onScreenShareEnded,
    async sendPicture(picture) {
      await Promise.allSettled([...peers.values()].map(({ link }) => link.sendPicture(picture)));
    },
  });
  /** Sends the picture of the camera or screen that the user shows now. The user may have changed it while the connection was prepared. */
  const showPicture = ({ link }: MeshPeer) => link.sendPicture(media.outgoing().getVideoTracks()[0] ?? null);

  function removePeer(did: Did): void {
    peers.get(normalizeDid(did))?.link.close();
    peers.delete(normalizeDid(did));
  }

  function connect(did: Did): MeshPeer {
    signal.throwIfAborted();
    removePeer(did);
    if (peers.size >= MAX_MEETING_REMOTE_PEERS)
      throw new Error(`Exceeded maximum allowed remote peers (${MAX_MEETING_REMOTE_PEERS})`);
    const link = createPeerLink({
      iceServers,
      // Each offer gets a new connection, so it cannot happen that both sides have sent an offer on the same connection.
      withdrawsCrossingOffer: false,
      sendsVideo: true,
      videoLimits: MEETING_VIDEO_BIT_RATES_BY_CONNECTION_QUALITY,
      onCandidate: (candidate) => onLocalIce(did, candidate),
      onRemoteStream: (stream) => onPeerStream(did, stream),
      onState: (state) => onPeerState(did, state),
      onClosed: () => onPeerClosed(did),
      onChannel: (channel) => setupDataChannel(did, peer, channel),
    });
    const peer: MeshPeer = { link, isOffering: false, dataChannel: null };
    peers.set(normalizeDid(did), peer);
    link.addStream(new MediaStream(media.outgoing().getAudioTracks()));
    return peer;
  }

  function setupDataChannel(did: Did, peer: MeshPeer, channel: RTCDataChannel) {
    peer.dataChannel = channel;
    channel.onmessage = ({ data }) => {
      if (typeof data === 'string') handlers.onBoardText(did, data);
    };
    channel.onopen = () => handlers.onBoardOpen(did);
    channel.onerror = ({ error }) => {
      // Browsers also report an `sctp-failure` when a data channel is closed normally, so this error is not logged.
      if (error.errorDetail !== 'sctp-failure') console.warn('[DataChannel] error from', did, error);
    };
    channel.onclose = () => {
      if (peer.dataChannel === channel) peer.dataChannel = null;
    };
  }

  function tellBoard(did: Did, message: WhiteboardSyncMessage): void {
    const channel = peers.get(normalizeDid(did))?.dataChannel;
    if (channel?.readyState !== 'open') return;
    try {
      channel.send(JSON.stringify(message));
    } catch (error) {
      console.warn('[DataChannel] Failed to send to', did, error);
    }
  }

  signal.addEventListener('abort', () => [...peers.keys()].forEach(removePeer));

  return {
    ...media,

    async createOfferForPeer(did: Did, send: SendDescription): Promise<void> {
      const peer = connect(did);
      peer.isOffering = true;
      setupDataChannel(did, peer, peer.link.openChannel(WHITEBOARD_DATA_CHANNEL));
      await peer.link.offer(send);
      await showPicture(peer);
    },

    /** If two participants send each other an offer at the same moment, only the offer of the one with the smaller DID counts. */
    takesOfferFrom: (did: Did): boolean =>
      !peers.get(normalizeDid(did))?.isOffering || normalizeDid(myDid) > normalizeDid(did),

    async acceptOfferFromPeer(did: Did, sdp: string, send: SendDescription): Promise<void> {
      const peer = connect(did);
      await peer.link.takeOffer(sdp, send);
      await showPicture(peer);
    },

    async applyAnswerFromPeer(did: Did, sdp: string): Promise<void> {
      const peer = peers.get(normalizeDid(did));
      if (await peer?.link.takeAnswer(sdp)) peer!.isOffering = false;
    },

    async addIceForPeer(did: Did, candidate: RTCIceCandidateInit): Promise<void> {
      await peers.get(normalizeDid(did))?.link.addCandidate(candidate);
    },

    removePeer,

    tellBoard,
    /**
     * Sends a whiteboard message to all participants whose data channel is open. The others get the whole board when their channel opens.
     */
    broadcastWhiteboard(message: WhiteboardSyncMessage): void {
      for (const did of peers.keys()) tellBoard(did, message);
    },
  };
}
