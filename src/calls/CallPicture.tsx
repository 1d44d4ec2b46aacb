import { useEffect, useRef, useState } from 'react';
import { hardCleanMediaElement, play } from './mediaElements';

/** Wider than any camera's: a shared screen, of which nothing may be cut off. */
const SCREEN_RATIO = 1.45;

/** What a stream shows, without its sound. */
export function CallPicture({ stream, className }: { stream: MediaStream | null; className: string }) {
  const ref = useRef<HTMLVideoElement>(null);
  const [isWide, setIsWide] = useState(false);
  const picture = stream?.getVideoTracks()[0];

  useEffect(() => {
    const element = ref.current;
    if (!element || !picture) return;
    element.srcObject = new MediaStream([picture]);
    void play(element);
    return () => hardCleanMediaElement(element);
  }, [picture]);

  return (
    <video
      ref={ref}
      className={className}
      data-wide={isWide || undefined}
      hidden={!picture}
      autoPlay
      muted
      playsInline
      onResize={({ currentTarget: { videoWidth, videoHeight } }) => setIsWide(videoWidth > videoHeight * SCREEN_RATIO)}
    />
  );
}
