import { CallOverlay } from './CallOverlay';
import { CallSound } from './CallSound';
import { CallWindow } from './CallWindow';
import { useCallController } from './useCallController';
import { useOpensByItself } from './useOpensByItself';

/** The call on the screen. `CallSound` stays mounted when the window changes its size, so the other person's voice is not interrupted. */
export function CallScreen() {
  const { callUi, callMinimized } = useCallController();
  const opensByItself = useOpensByItself(callMinimized);
  if (!callUi) return null;
  return (
    <>
      <CallSound stream={callUi.remoteStream} speakerOn={callUi.speakerOn} />
      {callMinimized ? (
        <CallWindow call={callUi} />
      ) : (
        <CallOverlay call={callUi} unasked={opensByItself && callUi.phase === 'incoming'} />
      )}
    </>
  );
}
