import { useEffect, useEffectEvent } from 'react';
import { CallSound } from '../CallSound';
import type { MeetingParticipant } from './meetingState';
import { createSpeakingDetector } from './SpeakingDetector';

type Props = {
  participant: MeetingParticipant;
  isSelf: boolean;
  /** The user has muted themselves: nobody hears them. */
  muted: boolean;
  speakerOn: boolean;
  onSpeakingChange(speaking: boolean): void;
};

/** What is heard of one participant. It stays in its place whatever the screen shows. */
export function MeetingVoice({ participant: { stream }, isSelf, muted, speakerOn, onSpeakingChange }: Props) {
  // The same one in every new stream object.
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
