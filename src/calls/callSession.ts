/** The connection of a call. Also holds its microphone, camera, shared screen and verification code. */
import { computeCallSas } from '../crypto/callSas';
import type { CallMode } from '../protocol/controls/localNotices';
import { VOICE_PROCESSING } from './link/capture';
import { createLocalMedia } from './link/localMedia';
import { createPeerLink, type PeerLinkOptions } from './link/PeerLink';

export type CallSecurityMetrics = {
  /** The names of the ciphers that encrypt the call. Empty if the browser does not report them. */
  dtlsCipher: string;
  srtpCipher: string;
  localFingerprint: string;
  remoteFingerprint: string;
  /** The verification code, such as "123 456". Both people see the same one unless somebody intercepts the call. */
  shortVerificationCode: string;
};

const CALL_VERIFICATION_CODE_PLACEHOLDER = '------';

type Options = PeerLinkOptions & Omit<Parameters<typeof createLocalMedia>[0], 'sendPicture'>;

export type CallSession = ReturnType<typeof createCallSession>;

/** Opens the connection, microphone and camera of a call. They are closed when `signal` is aborted, because the call has ended then. */
export function createCallSession({ signal, onLocalStream, onScreenShareEnded, ...options }: Options) {
  const link = createPeerLink(options);
  const media = createLocalMedia({ signal, onLocalStream, onScreenShareEnded, sendPicture: link.sendPicture });
  signal.addEventListener('abort', link.close);

  return {
    ...media,
    link,

    async startLocal(mode: CallMode): Promise<MediaStream> {
      const local = await media.startLocal(mode);
      // Some devices ignore the settings for echo and noise when the microphone is opened, so they are applied again.
      for (const voice of local.getAudioTracks()) voice.applyConstraints(VOICE_PROCESSING).catch(() => undefined);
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
        shortVerificationCode:
          local && remote ? await computeCallSas(local, remote) : CALL_VERIFICATION_CODE_PLACEHOLDER,
      };
    },
  };
}
