/** What this side lets be heard and seen: the microphone, and the camera or in its place the screen. Released when `signal` is aborted. */
import type { CallMode } from '../../protocol/controls/localNotices';
import { acquireCallMedia, acquireScreen, stopStream } from './capture';

type Options = {
  signal: AbortSignal;
  /** Shows everybody who sees this side another picture, or none. */
  sendPicture(picture: MediaStreamTrack | null): Promise<void>;
  /** What the user's own picture shows: the camera, or the screen while it is shared. */
  onLocalStream(stream: MediaStream): void;
  /** The user has ended it by the browser's own button. */
  onScreenShareEnded(): void;
};

export function createLocalMedia({ signal, sendPicture, onLocalStream, onScreenShareEnded }: Options) {
  let local: MediaStream | null = null;
  let screen: Awaited<ReturnType<typeof acquireScreen>> | null = null;
  let choosing: Promise<void> | null = null;
  /** As the buttons say it. They hold for whatever is captured later, too. */
  const wishes = { muted: false, camOff: false };

  function applyWishes() {
    for (const track of local?.getAudioTracks() ?? []) track.enabled = !wishes.muted;
    for (const track of local?.getVideoTracks() ?? []) track.enabled = !wishes.camOff;
  }

  /** As others get it. */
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
      applyWishes();
      return local;
    },

    outgoing,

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
  };
}
