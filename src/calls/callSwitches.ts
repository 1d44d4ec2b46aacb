/** Actions of the buttons in a running call. */
import type { Store } from '../foundation/app';
import { translate } from '../foundation/translate';
import type { CallSession } from './callSession';
import type { CallUiState } from './callState';
import { isScreenShareSupported } from './link/capture';

type Deps = {
  store: Store;
  session(): CallSession | undefined;
  change(changes: Partial<CallUiState>): void;
  routeSound(speaker: boolean): void;
  refuse(text: string): void;
  fail(text: string): void;
};

/** The names of errors that browsers report when the user cancels the choice of a screen to share. */
const SCREEN_SHARING_CANCELLED_ERROR_NAMES = ['NotAllowedError', 'AbortError'];

export function createCallSwitches({ store, session, change, routeSound, refuse, fail }: Deps) {
  const ui = () => store.get().callUi;

  return {
    /** Mutes or unmutes the user's microphone, even if it is still being opened. */
    toggleMute(): void {
      // A missing flag counts as not muted, so the first press gives true.
      const muted = !ui()?.muted;
      change({ muted });
      // While the microphone is still being opened there may be no session. The flag in the state
      // is then enough, because connectCall reads it and passes it to the new session.
      session()?.setMuted(muted);
    },

    toggleCam(): void {
      const state = ui();
      if (state?.mode !== 'video') return;
      change({ camOff: !state.camOff });
      // Uses the state read before the change, so the screen and the camera get the same new
      // value.
      session()?.setCamOff(!state.camOff);
    },

    toggleSpeaker(): void {
      const speakerOn = !ui()?.speakerOn;
      change({ speakerOn });
      routeSound(speakerOn);
    },

    async toggleScreenShare(): Promise<void> {
      // The session is kept in a variable, because a different call may be running once the
      // awaited steps below are done.
      const [state, sharing] = [ui(), session()];
      if (!sharing || state?.phase !== 'connected') return;
      if (state.mode !== 'video') return refuse(translate('screenShareVideoOnly'));
      if (!isScreenShareSupported()) return refuse(translate('screenShareMobileUnsupported'));
      if (state.isScreenSharing) {
        await sharing.stopScreenShare();
        return change({ isScreenSharing: false });
      }
      try {
        await sharing.startScreenShare();
        // The user can take long to choose a screen. If the call ended meanwhile, the flag must
        // not land on the call that followed it.
        if (session() === sharing) change({ isScreenSharing: true });
      } catch (error) {
        const name = error instanceof Error ? error.name : '';
        // A cancelled choice is no failure, and an error from a call that is over concerns nobody,
        // so both stay silent.
        if (session() !== sharing || SCREEN_SHARING_CANCELLED_ERROR_NAMES.includes(name)) return;
        if (name === 'NotSupportedError') return refuse(translate('screenShareMobileUnsupported'));
        fail(translate('screenShareErr'));
      }
    },

    toggleCallMinimized: (): void => store.set('callMinimized', (old) => !old),
  };
}
