/** Actions of the buttons in a running meeting. */
import type { Store } from '../../foundation/app';
import { translate } from '../../foundation/translate';
import { isScreenShareSupported } from '../link/capture';
import type { Meeting } from './meeting';
import { type MeetingUi, withoutScreenOf } from './meetingState';

/** The names of errors that browsers report when the user cancels the choice of a screen to share. */
const SCREEN_SHARING_CANCELLED_ERROR_NAMES = ['NotAllowedError', 'AbortError'];

type Deps = {
  store: Store;
  current(): Meeting | null;
  change(meeting: Meeting, next: (ui: MeetingUi) => Partial<MeetingUi>): void;
  refuse(text: string): void;
};

export function createMeetingSwitches({ store, current, change, refuse }: Deps) {
  const ui = () => store.get().meetingUi;

  /** Shows on this device, and tells the other participants, whether the user shares their screen. */
  function tellScreen(meeting: Meeting, isSharingScreen: boolean): void {
    if (meeting !== current()) return;
    const me = store.get().myIdentity?.did ?? '';
    change(meeting, (old) => ({
      isScreenSharing: isSharingScreen,
      ...(isSharingScreen ? { screenSharingDid: me } : withoutScreenOf(old, me)),
    }));
    void meeting.tellGroup('screen_share', { isSharingScreen });
  }

  return {
    tellScreen,

    toggleMute(): void {
      const [meeting, state] = [current(), ui()];
      if (!meeting || !state) return;
      meeting.session?.setMuted(!state.muted);
      change(meeting, () => ({ muted: !state.muted }));
    },

    toggleCam(): void {
      const [meeting, state] = [current(), ui()];
      if (!meeting || state?.mode !== 'video') return;
      meeting.session?.setCamOff(!state.camOff);
      change(meeting, () => ({ camOff: !state.camOff }));
    },

    toggleSpeaker(): void {
      const meeting = current();
      if (meeting) change(meeting, ({ speakerOn }) => ({ speakerOn: !speakerOn }));
    },

    async toggleScreenShare(): Promise<void> {
      const meeting = current();
      const session = meeting?.session;
      if (!session || !ui()) return;
      if (!isScreenShareSupported()) return refuse(translate('screenShareMobileUnsupported'));
      if (ui()?.isScreenSharing) {
        await session.stopScreenShare();
        return tellScreen(meeting, false);
      }
      try {
        await session.startScreenShare();
        // After a double click on the button, this code runs twice. The first run has already told the other participants that the screen
        // is shared.
        if (!ui()?.isScreenSharing) tellScreen(meeting, true);
      } catch (error) {
        const { name, message } = error instanceof Error ? error : { name: '', message: String(error) };
        if (meeting.signal.aborted || SCREEN_SHARING_CANCELLED_ERROR_NAMES.includes(name)) return;
        if (name === 'NotSupportedError') return refuse(translate('screenShareMobileUnsupported'));
        refuse(`${translate('screenShareErr')}: ${message}`);
      }
    },
  };
}
