/** What one call needs besides its connection: microphone, camera, the shared screen, and proof that nobody listens. */
import { computeCallSas } from '../crypto/callSas';
import type { CallMode } from '../protocol/controls/localNotices';
import { CLEAR_VOICE } from './link/capture';
import { createLocalMedia } from './link/localMedia';
import { createPeerLink, type PeerLinkOptions } from './link/PeerLink';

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

type Options = PeerLinkOptions & Omit<Parameters<typeof createLocalMedia>[0], 'sendPicture'>;

export type CallSession = ReturnType<typeof createCallSession>;

/** Everything is released when `signal` is aborted: the call is over. */
export function createCallSession({ signal, onLocalStream, onScreenShareEnded, ...options }: Options) {
  const link = createPeerLink(options);
  const media = createLocalMedia({ signal, onLocalStream, onScreenShareEnded, sendPicture: link.sendPicture });
  signal.addEventListener('abort', link.close);

  return {
    ...media,
    link,

    async startLocal(mode: CallMode): Promise<MediaStream> {
      const local = await media.startLocal(mode);
      // Some devices only granted the plain wish.
      for (const voice of local.getAudioTracks()) voice.applyConstraints(CLEAR_VOICE).catch(() => undefined);
      link.addStream(local);
      return local;
    },

    async getSecurityMetrics(): Promise<CallSecurityMetrics> {
      const { local, remote } = (await link.fingerprints()) ?? {};
      const ciphers = { dtlsCipher: '', srtpCipher: '' };
      const report = await link.getStats().catch(() => null);
      report?.forEach((entry) => {
        if (entry.type !== 'transport') return;
        ciphers.dtlsCipher = entry.dtlsCipher || ciphers.dtlsCipher;
        ciphers.srtpCipher = entry.srtpCipher || ciphers.srtpCipher;
      });
      return {
        ...ciphers,
        localFingerprint: local ?? '',
        remoteFingerprint: remote ?? '',
        shortVerificationCode: local && remote ? await computeCallSas(local, remote) : NO_CODE,
      };
    },
  };
}
