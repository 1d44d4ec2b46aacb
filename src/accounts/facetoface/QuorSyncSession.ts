/**
 * The connection of one device to the other one while an account moves. It is direct, and encrypted by the secret in the QR code. The
 * signals that set it up may get lost, so each device repeats them until the other one answers.
 */
import { sha256Hex } from '../../foundation/bytes';
import { createQueue } from '../../foundation/queues';
import { parseFields, readOneOf, readText } from '../../foundation/readers';
import type { TextKey } from '../../foundation/texts/catalogs';
import type { TextParams } from '../../foundation/translate';
import { remoteFingerprint, sdpFingerprint } from '../../gateway/certificates';
import { createPeerConnection, createRemoteEnd, requireDirectConnections } from '../../gateway/peerConnection';
import { type CodeAgreement, createCodeAgreement } from './codeAgreement';
import { decryptSyncText, encryptSyncText, type QuorSyncPairingInfo } from './pairing';
import type { QuorSyncChunk, QuorSyncMetaOffer } from './QuorSyncBundle';
import { type QuorSyncSignal, readSignal, type SignalPort } from './signals';

const ACCOUNT_TRANSFER_DATA_CHANNEL_NAME = 'quorsync_stream';
const ACCOUNT_TRANSFER_SIGNAL_REPEAT_INTERVAL_MS = 1_500;
const ACCOUNT_TRANSFER_CONNECT_TIMEOUT_AFTER_QR_CODE_SCAN_MS = 25_000;
/** The QR code expires if no other device has answered it within this time. */
const FACE_TO_FACE_TRANSFER_QR_CODE_LIFETIME_MS = 600_000;
/** If more bytes than this wait to be sent, the transfer pauses until at most `RESUME_ACCOUNT_TRANSFER_BELOW_UNSENT_BYTES` are left. */
const PAUSE_ACCOUNT_TRANSFER_ABOVE_UNSENT_BYTES = 128 * 1_024;
const RESUME_ACCOUNT_TRANSFER_BELOW_UNSENT_BYTES = 32 * 1_024;

export type QuorSyncPhase =
  'idle' | 'pairing' | 'handshaking' | 'exporting' | 'streaming' | 'restoring' | 'done' | 'error';

/** A text for the user. It is stored as a key of the translated texts, so that it follows the language of the app. */
export type StatusText = { key: TextKey; params?: TextParams };

export type QuorSyncProgress = {
  phase: QuorSyncPhase;
  transferredBytes: number;
  totalBytes: number;
  percent: number;
  speedKbps: number;
  currentChunk: number;
  totalChunks: number;
  statusText: StatusText;
};

const ACCOUNT_TRANSFER_MESSAGE_TYPES = ['CODE_NUMBER', 'META_OFFER', 'CHUNK_DATA', 'TRANSFER_FINISH'] as const;
export type QuorSyncEnvelopeType = (typeof ACCOUNT_TRANSFER_MESSAGE_TYPES)[number];
/** A decrypted message from the other device. `payload` is JSON text that was not validated yet. */
export type QuorSyncEnvelope = { type: QuorSyncEnvelopeType; payload: string };

export type QuorSyncSessionOptions = {
  /** True on the old device, which sends the account. */
  isInitiator: boolean;
  pairingInfo: QuorSyncPairingInfo;
  /** Only on the old device: its certificate. The new device accepts no other one, because the QR code contains the certificate's hash. */
  certificate?: RTCCertificate;
  signals: readonly SignalPort[];
  getIceServers(): Promise<readonly RTCIceServer[]>;
  onProgress(progress: QuorSyncProgress): void;
  /** Called when the other device has connected. If both devices show the six digits in `code`, nobody intercepts the connection. */
  onOpen(code: string): void;
  /**
   * Called for each message from the other device, in the order in which they were sent. The next message waits until the returned promise
   * is settled.
   */
  onEnvelope(envelope: QuorSyncEnvelope): void | Promise<void>;
  /** Called when the other device has disconnected, after its last message was handled. */
  onClosed(): void;
  /**
   * Called if the QR code has expired before the two devices found each other: nobody has scanned it, or the old device does not answer.
   */
  onExpired(): void;
};

/** The error message when something is sent while the two devices that move an account are not connected. */
export const OTHER_DEVICE_NOT_CONNECTED_ERROR = 'DataChannel is not open';

export type QuorSyncSession = ReturnType<typeof createQuorSyncSession>;

export function createQuorSyncSession(options: QuorSyncSessionOptions) {
  const { isInitiator, pairingInfo, signals, onProgress } = options;
  const { pairId, sessionSecret, certificateHash } = pairingInfo;
  const [nextSignal, nextEnvelope] = [createQueue(), createQueue()];
  const startedAt = Date.now();
  let startTime = startedAt;
  let transferredBytes = 0;
  let totalBytes = 0;
  let lastReport: QuorSyncProgress | undefined;
  let isClosed = false;
  /** True once the six digits are shown. From then on no other device can connect, because the user is comparing them. */
  let isCodeShown = false;
  let pc: RTCPeerConnection | undefined;
  let channel: RTCDataChannel | undefined;
  let remoteEnd: ReturnType<typeof createRemoteEnd> | undefined;
  let repeat: ReturnType<typeof setInterval> | undefined;
  let handshakeLimit: ReturnType<typeof setTimeout> | undefined;

  function notifyProgress(
    phase: QuorSyncPhase,
    key: TextKey,
    extra: Partial<QuorSyncProgress> & { params?: TextParams } = {},
  ) {
    const { params, ...rest } = extra;
    const seconds = Math.max(0.1, (Date.now() - startTime) / 1_000);
    lastReport = {
      phase,
      transferredBytes,
      totalBytes,
      percent: totalBytes ? Math.min(100, Math.round((100 * transferredBytes) / totalBytes)) : 0,
      speedKbps: Math.round(transferredBytes / 1_024 / seconds),
      currentChunk: 0,
      totalChunks: 0,
      statusText: { key, params },
      ...rest,
    };
    onProgress(lastReport);
  }

  const isOpen = () => channel?.readyState === 'open';
  const broadcastSignal = (signal: QuorSyncSignal) => {
    if (!isClosed) for (const port of signals) port.post(signal);
  };
  /**
   * Sends the current connection description. It includes all connection candidates found so far, because signals with single candidates
   * may have been lost.
   */
  function sendDescription() {
    const { type, sdp } = pc?.localDescription ?? {};
    if (sdp && (type === 'offer' || type === 'answer')) broadcastSignal({ type, sdp: { type, sdp }, pairId });
  }

  function clearSignalingTimers() {
    clearInterval(repeat);
    clearTimeout(handshakeLimit);
    repeat = handshakeLimit = undefined;
  }

  /** Starts the handshake timeout. The old device starts it at the first signal of the new one, because waiting for a scan is no error. */
  function limitHandshake() {
    handshakeLimit ??= setTimeout(() => {
      handshakeLimit = undefined;
      if (!isOpen()) notifyProgress('error', 'quorSync.handshakeTimeout');
    }, ACCOUNT_TRANSFER_CONNECT_TIMEOUT_AFTER_QR_CODE_SCAN_MS);
  }

  function repeatSignals() {
    if (!handshakeLimit && Date.now() - startedAt > FACE_TO_FACE_TRANSFER_QR_CODE_LIFETIME_MS)
      return options.onExpired();
    if (isInitiator || pc?.remoteDescription) sendDescription();
    else broadcastSignal({ type: 'receiver_ready', pairId });
  }

  function attachChannelEvents(opened: RTCDataChannel) {
    let agreement: CodeAgreement | undefined;
    channel = opened;
    opened.binaryType = 'arraybuffer';
    const agreeOnCode = async () => {
      // Wait until all queued signals are handled: on a busy device, the data channel can open before the page has handled the last
      // connection description.
      const ends = await nextSignal(
        async () => pc && [sdpFingerprint(pc.localDescription?.sdp), remoteFingerprint(pc)],
      );
      const [local, remote] = ends ?? [];
      if (!local || !remote || channel !== opened) return;
      agreement = createCodeAgreement({
        isOldDevice: isInitiator,
        local,
        remote,
        say: (said) => void sendEnvelope('CODE_NUMBER', seal(said)).catch(() => 'whoever has left hears nothing'),
        onCode(code) {
          if (isClosed || channel !== opened) return;
          isCodeShown = true;
          options.onOpen(code);
        },
      });
    };
    opened.onopen = () => {
      clearSignalingTimers();
      notifyProgress('handshaking', 'quorSync.connected');
      void nextEnvelope(agreeOnCode);
    };
    opened.onmessage = ({ data }: MessageEvent<string | ArrayBuffer>) =>
      void nextEnvelope(async () => {
        if (isClosed) return;
        const fields = parseFields(typeof data === 'string' ? data : new TextDecoder().decode(data));
        const type = readOneOf(fields?.type, ACCOUNT_TRANSFER_MESSAGE_TYPES);
        if (!type) return;
        const payload = await decryptSyncText(readText(fields?.payload) ?? '', sessionSecret);
        if (type === 'CODE_NUMBER') await agreement?.hear(payload);
        else if (!isClosed) await options.onEnvelope({ type, payload });
      }).catch((error) => console.warn('[QuorSync] Failed to parse/decrypt incoming envelope:', error));
    opened.onclose = () => void nextEnvelope(async () => void (isClosed || options.onClosed()));
  }

  function leaveConnection() {
    if (channel) channel.onopen = channel.onmessage = channel.onclose = null;
    if (pc) pc.onicecandidate = pc.oniceconnectionstatechange = pc.ondatachannel = null;
    pc?.close();
    pc = channel = remoteEnd = undefined;
  }

  async function openConnection() {
    leaveConnection();
    const iceServers = await options.getIceServers();
    if (isClosed) return;
    const opened = createPeerConnection(iceServers, options.certificate && [options.certificate]);
    pc = opened;
    remoteEnd = createRemoteEnd(opened, isInitiator ? undefined : (one) => sha256Hex(one) === certificateHash);
    opened.onicecandidate = ({ candidate }) => {
      if (candidate) broadcastSignal({ type: 'candidate', candidate: candidate.toJSON(), pairId });
    };
    opened.oniceconnectionstatechange = () => {
      const { iceConnectionState: state } = opened;
      if (state === 'failed' || state === 'disconnected')
        notifyProgress('error', 'quorSync.linkState', { params: { state } });
      // The direct connection has recovered, so replace the error message that was shown for its loss.
      else if (state === 'connected' && lastReport?.phase === 'error' && isOpen())
        notifyProgress('handshaking', 'quorSync.connected');
    };
    if (!isInitiator) {
      opened.ondatachannel = ({ channel: given }) => attachChannelEvents(given);
      return;
    }
    attachChannelEvents(opened.createDataChannel(ACCOUNT_TRANSFER_DATA_CHANNEL_NAME, { ordered: true }));
    await opened.setLocalDescription(await opened.createOffer());
    sendDescription();
  }

  /**
   * Adds the ICE candidates in a repeated WebRTC offer or answer. Each of them was also sent in a signal of its own, which may have been
   * lost.
   */
  async function takeCandidatesOf({ sdp = '' }: RTCSessionDescriptionInit) {
    for (const [, candidate] of sdp.matchAll(/^a=(candidate:.*?)\r?$/gm))
      await remoteEnd?.addCandidate({ candidate, sdpMLineIndex: 0 });
  }

  async function applySignal(signal: QuorSyncSignal) {
    if (!pc) return;
    if (isInitiator) limitHandshake();
    if (signal.type === 'receiver_ready' && isInitiator) {
      // The new device has started over, for example after a reload, so the connection that it answered before is useless. Begin a new one.
      if (pc.remoteDescription && !isOpen() && !isCodeShown) await openConnection();
      else if (!pc.remoteDescription) sendDescription();
    } else if (signal.type === 'offer' && !isInitiator) {
      if (!pc.remoteDescription) {
        await remoteEnd?.describe(signal.sdp);
        await pc.setLocalDescription(await pc.createAnswer());
      } else await takeCandidatesOf(signal.sdp);
      // The other device repeats its connection offer, because our answer may have been lost. So answer again.
      if (!isOpen()) sendDescription();
    } else if (signal.type === 'answer' && isInitiator) {
      if (pc.signalingState === 'have-local-offer') await remoteEnd?.describe(signal.sdp);
      else await takeCandidatesOf(signal.sdp);
    } else if (signal.type === 'candidate') {
      await remoteEnd?.addCandidate(signal.candidate);
    }
  }

  /** Handles a signal from the other device. Never throws, and ignores anything invalid. */
  const handleIncomingSignal = (message: unknown): Promise<void> =>
    nextSignal(async () => {
      const signal = readSignal(message);
      if (!isClosed && signal?.pairId === pairId) await applySignal(signal);
    }).catch((error) => console.warn('[QuorSync] Signal processing error:', error));

  /** Waits until at most `bytes` are left to send. Uses events, because browsers slow down the timers of hidden pages. */
  const untilUnsentBelow = (bytes: number, dataChannel: RTCDataChannel): Promise<void> =>
    new Promise((resolve) => {
      dataChannel.bufferedAmountLowThreshold = bytes;
      if (dataChannel.bufferedAmount <= bytes || dataChannel.readyState !== 'open') return resolve();
      const settle = () => {
        dataChannel.removeEventListener('bufferedamountlow', settle);
        dataChannel.removeEventListener('close', settle);
        resolve();
      };
      dataChannel.addEventListener('bufferedamountlow', settle);
      dataChannel.addEventListener('close', settle);
    });

  function openChannel(): RTCDataChannel {
    if (channel?.readyState !== 'open') throw new Error(OTHER_DEVICE_NOT_CONNECTED_ERROR);
    return channel;
  }

  const seal = (body: unknown) => encryptSyncText(JSON.stringify(body), sessionSecret);

  async function sendEnvelope(type: QuorSyncEnvelopeType, sealed: Promise<string>): Promise<void> {
    const payload = await sealed;
    const dataChannel = openChannel();
    const text = JSON.stringify({ type, pairId, seq: Date.now(), payload });
    if (dataChannel.bufferedAmount > PAUSE_ACCOUNT_TRANSFER_ABOVE_UNSENT_BYTES)
      await untilUnsentBelow(RESUME_ACCOUNT_TRANSFER_BELOW_UNSENT_BYTES, dataChannel);
    openChannel().send(text);
    transferredBytes += text.length;
  }

  /**
   * Tells the other device that this one has finished. The old device calls this after it has sent the whole account, and the new one after
   * it has stored it. Resolves when the message was sent.
   */
  async function sendFinish(checksum: string): Promise<void> {
    await sendEnvelope('TRANSFER_FINISH', seal({ ok: true, checksum }));
    await untilUnsentBelow(0, openChannel());
    openChannel();
  }

  return {
    /** Starts connecting to the other device. Throws if this browser has no direct connections (WebRTC). */
    async setupConnection(): Promise<void> {
      notifyProgress('pairing', 'quorSync.pairing');
      requireDirectConnections();
      for (const port of signals) port.onMessage(handleIncomingSignal);
      if (!isInitiator) limitHandshake();
      repeat = setInterval(repeatSignals, ACCOUNT_TRANSFER_SIGNAL_REPEAT_INTERVAL_MS);
      await nextSignal(openConnection);
      if (!isInitiator) repeatSignals();
    },

    /**
     * Sends the account, and resolves when all of it was sent. `beforeFinish` is called after the last chunk: from then on, the new device
     * may have the whole account.
     */
    async streamChunks(
      metaOffer: QuorSyncMetaOffer,
      chunks: readonly QuorSyncChunk[],
      beforeFinish = () => {},
    ): Promise<void> {
      const { totalContacts: c, totalMessages: m, checksum } = metaOffer;
      const n = chunks.length;
      totalBytes = metaOffer.totalBytes;
      transferredBytes = 0;
      startTime = Date.now();
      notifyProgress('exporting', 'quorSync.exporting', { percent: 0, totalChunks: n });
      await sendEnvelope('META_OFFER', seal(metaOffer));
      let next = seal(chunks[0]);
      for (let i = 1; i <= n; i++) {
        const sealed = next;
        // Begin to encrypt the next chunk of the account already while this one is being sent.
        if (i < n) next = seal(chunks[i]);
        await sendEnvelope('CHUNK_DATA', sealed);
        const percent = Math.min(99, Math.round((100 * i) / n));
        const params = { i: String(i), n: String(n), c: String(c), m: String(m) };
        notifyProgress('streaming', 'quorSync.streaming', { percent, currentChunk: i, totalChunks: n, params });
      }
      beforeFinish();
      await sendFinish(checksum);
      notifyProgress('done', 'quorSync.sent', { percent: 100, currentChunk: n, totalChunks: n });
    },

    sendFinish,
    handleIncomingSignal,

    /** Closes the connection for good, without telling the other device. */
    close(): void {
      isClosed = true;
      clearSignalingTimers();
      for (const port of signals) port.close();
      leaveConnection();
    },
  };
}
