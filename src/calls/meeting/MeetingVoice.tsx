import { useEffect, useEffectEvent } from 'react';
import { CallSound } from '../CallSound';
import type { MeetingParticipant } from './meetingState';
import { createSpeakingDetector } from './SpeakingDetector';

type Props = {
  participant: MeetingParticipant;
  isSelf: boolean;
  /** True if the user has muted their own microphone. Then the app does not detect whether the user is speaking. */
  muted: boolean;
  speakerOn: boolean;
  onSpeakingChange(speaking: boolean): void;
};

/**
 * Plays the voice of one participant and detects when they speak. It stays mounted when the view of the meeting changes, so the sound is
 * not interrupted.
 */
export function MeetingVoice({ participant: { stream }, isSelf, muted, speakerOn, onSpeakingChange }: Props) {
  // The audio track stays the same when the stream object is replaced, so the sound is not restarted.
  const voice = stream?.getAudioTracks()[0];
  const tell = useEffectEvent(onSpeakingChange);
  const isHeard = !(isSelf && muted);

  useEffect(() => {
    if (!voice || !isHeard) return;
    const detector = createSpeakingDetector((speaking) => tell(speaking));
    detector.attach(new MediaStream([voice]));
    return detector.detach;
  }, [voice, isHeard]);

  return isSelf ? null : <CallSound stream={stream} speakerOn={speakerOn} inMeeting />;
}
