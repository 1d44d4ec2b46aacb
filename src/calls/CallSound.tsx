import { useEffect, useRef } from 'react';
import {
  applyCallAudioOutput,
  hardCleanMediaElement,
  KEEP_MEETING_AUDIO_WHEN_CALL_ENDS_ATTRIBUTE,
  play,
} from './mediaElements';

type Props = { stream: MediaStream | null; speakerOn: boolean; inMeeting?: boolean };

/** Plays the voice of the other person. */
export function CallSound({ stream, speakerOn, inMeeting }: Props) {
  const ref = useRef<HTMLAudioElement>(null);
  // The audio track stays the same when a video track is added, so the sound is not restarted.
  const voice = stream?.getAudioTracks()[0];

  useEffect(() => {
    const element = ref.current;
    if (!element || !voice) return;
    element.srcObject = new MediaStream([voice]);
    element.muted = false;
    const listening = new AbortController();
    void play(element).then((isPlaying) => {
      if (!isPlaying && !listening.signal.aborted)
        console.warn('[CallOverlay] remote audio play waiting for user gesture:');
    });
    // An ordinary phone call pauses the sound of this call. The user's next tap in the app resumes it.
    const goOn = () => element.paused && void play(element);
    for (const gesture of ['click', 'touchstart']) addEventListener(gesture, goOn, { signal: listening.signal });
    return () => {
      listening.abort();
      hardCleanMediaElement(element);
    };
  }, [voice]);

  useEffect(() => {
    if (voice) void applyCallAudioOutput(ref.current, speakerOn);
  }, [voice, speakerOn]);

  return (
    <audio ref={ref} autoPlay playsInline {...(inMeeting && { [KEEP_MEETING_AUDIO_WHEN_CALL_ENDS_ATTRIBUTE]: '' })} />
  );
}
