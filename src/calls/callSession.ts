/** What one call needs besides its connection: microphone, camera, the shared screen, and proof that nobody listens. */
import { computeCallSas } from '../crypto/callSas';
import type { CallMode } from '../protocol/controls/localNotices';
import { acquireCallMedia, acquireScreen, stopStream } from './link/capture';
import { createPeerLink, type PeerLinkOptions } from './link/PeerLink';
import { fingerprintText } from './link/sessionDescription';

export type CallSecurityMetrics = {
  /** Empty where the browser does not tell. */
  dtlsCipher: string;
  srtpCipher: string;
  localFingerprint: string;
  remoteFingerprint: string;
  /** "123 456", the same at both ends. */
  shortVerificationCode: string;
};

const NO_CODE = '------';

type Options = PeerLinkOptions & {
  /** The end of the call: everything is released then. */
  signal: AbortSignal;
  /** What the user's own picture shows: the camera, or the screen while it is shared. */
  onLocalStream(stream: MediaStream): void;
  /** By the browser's own button. */
  onScreenShareEnded(): void;
};

export type CallSession = ReturnType<typeof createCallSession>;

export function createCallSession({ signal, onLocalStream, onScreenShareEnded, ...options }: Options) {
  const link = createPeerLink(options);
  let local: MediaStream | null = null;
  let screen: Awaited<ReturnType<typeof acquireScreen>> | null = null;
  let choosing: Promise<void> | null = null;
  /** As the buttons say it. They hold for whatever is captured later, too. */
  const wishes = { muted: false, camOff: false };

  function applyWishes() {
    for (const track of local?.getAudioTracks() ?? []) track.enabled = !wishes.muted;
    for (const track of local?.getVideoTracks() ?? []) track.enabled = !wishes.camOff;
  }

  const showScreen = (picture: MediaStreamTrack) =>
    onLocalStream(new MediaStream([...(local?.getAudioTracks() ?? []), picture]));

  async function stopScreenShare(): Promise<void> {
    if (!screen) return;
    stopStream(screen.stream);
    screen = null;
    if (signal.aborted) return;
    await link.sendPicture(local?.getVideoTracks()[0] ?? null).catch(() => undefined);
    if (local) onLocalStream(new MediaStream(local.getTracks()));
  }

  async function shareScreen(): Promise<void> {
    const chosen = await acquireScreen(signal);
    try {
      await link.sendPicture(chosen.picture);
      signal.throwIfAborted();
    } catch (error) {
      stopStream(chosen.stream);
      throw error;
    }
    screen = chosen;
    showScreen(chosen.picture);
    chosen.picture.onended = () => {
      if (screen === chosen) void stopScreenShare().then(onScreenShareEnded);
    };
  }

  signal.addEventListener('abort', () => {
    stopStream(screen?.stream);
    stopStream(local);
    link.close();
  });

  return {
    link,

    async startLocal(mode: CallMode): Promise<MediaStream> {
      local = await acquireCallMedia(mode, { signal });
      applyWishes();
      link.addStream(local);
      return local;
    },

    setMuted(muted: boolean): void {
      wishes.muted = muted;
      applyWishes();
    },

    /** Rules the camera, wherever its picture is kept meanwhile, and never the screen. */
    setCamOff(off: boolean): void {
      wishes.camOff = off;
      applyWishes();
    },

    /** A second wish while the user still chooses is the same one. */
    startScreenShare(): Promise<void> {
      if (screen) return Promise.resolve();
      choosing ??= shareScreen().finally(() => {
        choosing = null;
      });
      return choosing;
    },
    stopScreenShare,

    async getSecurityMetrics(): Promise<CallSecurityMetrics> {
      const { local, remote } = link.fingerprints();
      const metrics = {
        dtlsCipher: '',
        srtpCipher: '',
        localFingerprint: local ?? '',
        remoteFingerprint: remote ?? '',
      };
      const report = await link.getStats().catch(() => null);
      report?.forEach((entry) => {
        if (entry.type === 'transport') {
          metrics.dtlsCipher = entry.dtlsCipher || metrics.dtlsCipher;
          metrics.srtpCipher = entry.srtpCipher || metrics.srtpCipher;
        }
        if (entry.type !== 'certificate' || !entry.fingerprint || !entry.fingerprintAlgorithm) return;
        const text = fingerprintText(entry.fingerprintAlgorithm, entry.fingerprint);
        if (!metrics.localFingerprint) metrics.localFingerprint = text;
        else if (!metrics.remoteFingerprint && text !== metrics.localFingerprint) metrics.remoteFingerprint = text;
      });
      const { localFingerprint, remoteFingerprint } = metrics;
      const isWhole = localFingerprint && remoteFingerprint;
      const code = isWhole ? await computeCallSas(localFingerprint, remoteFingerprint) : NO_CODE;
      return { ...metrics, shortVerificationCode: code };
    },
  };
}
