import { useEffect, useRef } from 'react';
import { applyCallAudioOutput, hardCleanMediaElement, MEETING_MARK, play } from './mediaElements';

type Props = { stream: MediaStream | null; speakerOn: boolean; inMeeting?: boolean };

/** The other side's voice. */
export function CallSound({ stream, speakerOn, inMeeting }: Props) {
  const ref = useRef<HTMLAudioElement>(null);
  // The same one in every new stream object: a picture that comes later does not interrupt it.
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
    // Phones also stop it for a call of their own.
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

  return <audio ref={ref} autoPlay playsInline {...(inMeeting && { [MEETING_MARK]: '' })} />;
}
