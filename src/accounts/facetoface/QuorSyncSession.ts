/**
 * One side of one transfer: a direct connection to the other device, and everything on it encrypted with the secret of the code.
 * Signals may get lost, so each side repeats its own until the other answers. It decides nothing: what arrives goes to its owner.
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

const CHANNEL_NAME = 'quorsync_stream';
const REPEAT_MS = 1_500;
const HANDSHAKE_MS = 25_000;
/** Whoever was not there by then does not mean to be. */
const CODE_MS = 600_000;
/** Bytes that wait to be sent. */
const MOST_WAITING = 128 * 1_024;
const FEW_WAITING = 32 * 1_024;

export type QuorSyncPhase =
  'idle' | 'pairing' | 'handshaking' | 'exporting' | 'streaming' | 'restoring' | 'done' | 'error';

/** As a key, so that it follows the language. */
export type StatusText = { key: TextKey; params?: TextParams };

export type QuorSyncProgress = {
  phase: QuorSyncPhase;
  transferredBytes: number;
  totalBytes: number;
  /** From 0 to 100. */
  percent: number;
  speedKbps: number;
  currentChunk: number;
  totalChunks: number;
  statusText: StatusText;
};

const ENVELOPE_TYPES = ['CODE_NUMBER', 'META_OFFER', 'CHUNK_DATA', 'TRANSFER_FINISH'] as const;
export type QuorSyncEnvelopeType = (typeof ENVELOPE_TYPES)[number];
/** With its body as the other device wrote it. */
export type QuorSyncEnvelope = { type: QuorSyncEnvelopeType; payload: string };

export type QuorSyncSessionOptions = {
  /** The old device, which sends. */
  isInitiator: boolean;
  pairingInfo: QuorSyncPairingInfo;
  /** The old device's certificate, which its code names. */
  certificate?: RTCCertificate;
  signals: readonly SignalPort[];
  getIceServers(): Promise<readonly RTCIceServer[]>;
  onProgress(progress: QuorSyncProgress): void;
  /** The two devices are connected, to each other only if both show these six digits. */
  onOpen(code: string): void;
  /** In the order in which they were sent: the next one waits for the promise. */
  onEnvelope(envelope: QuorSyncEnvelope): void | Promise<void>;
  /** The other device is gone. Comes after its last envelope. */
  onClosed(): void;
  /** Nobody has scanned the code, or the device that shows it is not there. */
  onExpired(): void;
};

/** The other device is gone, or has never been there. */
export const NOT_OPEN = 'DataChannel is not open';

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
  /** Its user compares them with those of the other device: from here on it is that one or none. */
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
  /** As it is now: with the candidates that were found since, should any of them have been lost. */
  function sendDescription() {
    const { type, sdp } = pc?.localDescription ?? {};
    if (sdp && (type === 'offer' || type === 'answer')) broadcastSignal({ type, sdp: { type, sdp }, pairId });
  }

  function clearSignalingTimers() {
    clearInterval(repeat);
    clearTimeout(handshakeLimit);
    repeat = handshakeLimit = undefined;
  }

  /** On the old device it begins with the first sign of the new one: a code that was not scanned yet is no error. */
  function limitHandshake() {
    handshakeLimit ??= setTimeout(() => {
      handshakeLimit = undefined;
      if (!isOpen()) notifyProgress('error', 'quorSync.handshakeTimeout');
    }, HANDSHAKE_MS);
  }

  function repeatSignals() {
    if (!handshakeLimit && Date.now() - startedAt > CODE_MS) return options.onExpired();
    if (isInitiator || pc?.remoteDescription) sendDescription();
    else broadcastSignal({ type: 'receiver_ready', pairId });
  }

  function attachChannelEvents(opened: RTCDataChannel) {
    let agreement: CodeAgreement | undefined;
    channel = opened;
    opened.binaryType = 'arraybuffer';
    const agreeOnCode = async () => {
      // On a busy device it opens before the page knows the descriptions that it was opened with.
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
        const type = readOneOf(fields?.type, ENVELOPE_TYPES);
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
      // Back again, before anybody gave up.
      else if (state === 'connected' && lastReport?.phase === 'error' && isOpen())
        notifyProgress('handshaking', 'quorSync.connected');
    };
    if (!isInitiator) {
      opened.ondatachannel = ({ channel: given }) => attachChannelEvents(given);
      return;
    }
    attachChannelEvents(opened.createDataChannel(CHANNEL_NAME, { ordered: true }));
    await opened.setLocalDescription(await opened.createOffer());
    sendDescription();
  }

  /** A description that is known already may hold some that were lost on their own way. */
  async function takeCandidatesOf({ sdp = '' }: RTCSessionDescriptionInit) {
    for (const [, candidate] of sdp.matchAll(/^a=(candidate:.*?)\r?$/gm))
      await remoteEnd?.addCandidate({ candidate, sdpMLineIndex: 0 });
  }

  async function applySignal(signal: QuorSyncSignal) {
    if (!pc) return;
    if (isInitiator) limitHandshake();
    if (signal.type === 'receiver_ready' && isInitiator) {
      // It has begun anew: the connection that it answered before leads nowhere.
      if (pc.remoteDescription && !isOpen() && !isCodeShown) await openConnection();
      else if (!pc.remoteDescription) sendDescription();
    } else if (signal.type === 'offer' && !isInitiator) {
      if (!pc.remoteDescription) {
        await remoteEnd?.describe(signal.sdp);
        await pc.setLocalDescription(await pc.createAnswer());
      } else await takeCandidatesOf(signal.sdp);
      // Once more, when the first one was lost.
      if (!isOpen()) sendDescription();
    } else if (signal.type === 'answer' && isInitiator) {
      if (pc.signalingState === 'have-local-offer') await remoteEnd?.describe(signal.sdp);
      else await takeCandidatesOf(signal.sdp);
    } else if (signal.type === 'candidate') {
      await remoteEnd?.addCandidate(signal.candidate);
    }
  }

  /** Takes anything, and never fails. */
  const handleIncomingSignal = (message: unknown): Promise<void> =>
    nextSignal(async () => {
      const signal = readSignal(message);
      if (!isClosed && signal?.pairId === pairId) await applySignal(signal);
    }).catch((error) => console.warn('[QuorSync] Signal processing error:', error));

  /** A hidden page's timers sleep, its events do not. */
  const waitingAtMost = (bytes: number, line: RTCDataChannel): Promise<void> =>
    new Promise((resolve) => {
      line.bufferedAmountLowThreshold = bytes;
      if (line.bufferedAmount <= bytes || line.readyState !== 'open') return resolve();
      const settle = () => {
        line.removeEventListener('bufferedamountlow', settle);
        line.removeEventListener('close', settle);
        resolve();
      };
      line.addEventListener('bufferedamountlow', settle);
      line.addEventListener('close', settle);
    });

  function openChannel(): RTCDataChannel {
    if (channel?.readyState !== 'open') throw new Error(NOT_OPEN);
    return channel;
  }

  const seal = (body: unknown) => encryptSyncText(JSON.stringify(body), sessionSecret);

  async function sendEnvelope(type: QuorSyncEnvelopeType, sealed: Promise<string>): Promise<void> {
    const payload = await sealed;
    const line = openChannel();
    const text = JSON.stringify({ type, pairId, seq: Date.now(), payload });
    if (line.bufferedAmount > MOST_WAITING) await waitingAtMost(FEW_WAITING, line);
    openChannel().send(text);
    transferredBytes += text.length;
  }

  /** Says that everything is stored, or sent. Resolves once it has left. */
  async function sendFinish(checksum: string): Promise<void> {
    await sendEnvelope('TRANSFER_FINISH', seal({ ok: true, checksum }));
    await waitingAtMost(0, openChannel());
    openChannel();
  }

  return {
    /** Fails where there are no direct connections. */
    async setupConnection(): Promise<void> {
      notifyProgress('pairing', 'quorSync.pairing');
      requireDirectConnections();
      for (const port of signals) port.onMessage(handleIncomingSignal);
      if (!isInitiator) limitHandshake();
      repeat = setInterval(repeatSignals, REPEAT_MS);
      await nextSignal(openConnection);
      if (!isInitiator) repeatSignals();
    },

    /** Resolves once everything has left this device. After `onLastWord` the other one may have all of it. */
    async streamChunks(
      metaOffer: QuorSyncMetaOffer,
      chunks: readonly QuorSyncChunk[],
      onLastWord = () => {},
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
        // While this one waits for its turn on the line.
        if (i < n) next = seal(chunks[i]);
        await sendEnvelope('CHUNK_DATA', sealed);
        const percent = Math.min(99, Math.round((100 * i) / n));
        const params = { i: String(i), n: String(n), c: String(c), m: String(m) };
        notifyProgress('streaming', 'quorSync.streaming', { percent, currentChunk: i, totalChunks: n, params });
      }
      onLastWord();
      await sendFinish(checksum);
      notifyProgress('done', 'quorSync.sent', { percent: 100, currentChunk: n, totalChunks: n });
    },

    sendFinish,
    handleIncomingSignal,

    /** Ends the session for good, and without a word. */
    close(): void {
      isClosed = true;
      clearSignalingTimers();
      for (const port of signals) port.close();
      leaveConnection();
    },
  };
}
