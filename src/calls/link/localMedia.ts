/** The user's microphone, camera and shared screen. All are closed when `signal` is aborted. */
import type { CallMode } from '../../protocol/controls/localNotices';
import { acquireCallMedia, acquireScreen, stopStream } from './capture';

type Options = {
  signal: AbortSignal;
  /** Replaces the video that the other participants see. Null stops it. */
  sendPicture(picture: MediaStreamTrack | null): Promise<void>;
  /** Called with the stream of the user's own picture, which shows the screen while it is shared. */
  onLocalStream(stream: MediaStream): void;
  /** Called when the user stops sharing the screen by the browser's own button. */
  onScreenShareEnded(): void;
};

export function createLocalMedia({ signal, sendPicture, onLocalStream, onScreenShareEnded }: Options) {
  let local: MediaStream | null = null;
  let screen: Awaited<ReturnType<typeof acquireScreen>> | null = null;
  let pendingScreenChoice: Promise<void> | null = null;
  /** Whether the user has muted the microphone and switched off the camera. Also applies to a microphone or camera that is opened later. */
  const userChoices = { muted: false, camOff: false };

  function applyUserChoices() {
    for (const track of local?.getAudioTracks() ?? []) track.enabled = !userChoices.muted;
    for (const track of local?.getVideoTracks() ?? []) track.enabled = !userChoices.camOff;
  }

  /** The stream that the other participants get: the microphone, and the shared screen or the camera. */
  const outgoing = () => {
    const pictures = screen ? [screen.picture] : (local?.getVideoTracks() ?? []);
    return new MediaStream([...(local?.getAudioTracks() ?? []), ...pictures]);
  };

  async function stopScreenShare(): Promise<void> {
    if (!screen) return;
    stopStream(screen.stream);
    screen = null;
    if (signal.aborted) return;
    await sendPicture(local?.getVideoTracks()[0] ?? null).catch(() => undefined);
    if (local) onLocalStream(outgoing());
  }

  async function shareScreen(): Promise<void> {
    const chosen = await acquireScreen(signal);
    try {
      await sendPicture(chosen.picture);
      signal.throwIfAborted();
    } catch (error) {
      stopStream(chosen.stream);
      throw error;
    }
    screen = chosen;
    onLocalStream(outgoing());
    chosen.picture.onended = () => {
      if (screen === chosen) void stopScreenShare().then(onScreenShareEnded);
    };
  }

  signal.addEventListener('abort', () => {
    stopStream(screen?.stream);
    stopStream(local);
  });

  return {
    async startLocal(mode: CallMode, options: { autoGainControl?: boolean } = {}): Promise<MediaStream> {
      local = await acquireCallMedia(mode, { ...options, signal });
      applyUserChoices();
      return local;
    },

    outgoing,

    setMuted(muted: boolean): void {
      userChoices.muted = muted;
      applyUserChoices();
    },

    /** Turns the camera off or on. A shared screen is not affected. */
    setCamOff(off: boolean): void {
      userChoices.camOff = off;
      applyUserChoices();
    },

    /** Starts to share the screen. If the browser is still asking the user which one, a second request has no effect. */
    startScreenShare(): Promise<void> {
      if (screen) return Promise.resolve();
      pendingScreenChoice ??= shareScreen().finally(() => {
        pendingScreenChoice = null;
      });
      return pendingScreenChoice;
    },
    stopScreenShare,
  };
}
