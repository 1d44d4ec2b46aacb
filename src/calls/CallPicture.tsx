import { useEffect, useRef, useState } from 'react';
import { hardCleanMediaElement, play } from './mediaElements';

/** Wider than any camera's: a shared screen, of which nothing may be cut off. */
const SCREEN_RATIO = 1.45;
const LOOK_EVERY_MS = 1_000;
/** Colours go up to 255, and even a dark room is lighter than this. */
const BLACK = 5;

/** A camera that is switched off goes on sending, and nothing else tells it from one that is on. */
function isBlack(video: HTMLVideoElement): boolean {
  const [width, height] = [8, 6];
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  const pen = canvas.getContext('2d', { willReadFrequently: true });
  if (!pen) return false;
  pen.drawImage(video, 0, 0, width, height);
  return pen.getImageData(0, 0, width, height).data.every((value, at) => at % 4 === 3 || value <= BLACK);
}

/** What a stream shows, without its sound. */
export function CallPicture({ stream, className }: { stream: MediaStream | null; className: string }) {
  const ref = useRef<HTMLVideoElement>(null);
  const [isWide, setIsWide] = useState(false);
  const [isDark, setIsDark] = useState(false);
  const picture = stream?.getVideoTracks()[0];

  useEffect(() => {
    const element = ref.current;
    if (!element || !picture) return;
    element.srcObject = new MediaStream([picture]);
    void play(element);
    const looking = setInterval(() => setIsDark(isBlack(element)), LOOK_EVERY_MS);
    return () => {
      clearInterval(looking);
      hardCleanMediaElement(element);
    };
  }, [picture]);

  return (
    <video
      ref={ref}
      className={className}
      data-wide={isWide || undefined}
      data-dark={isDark || undefined}
      hidden={!picture}
      autoPlay
      muted
      playsInline
      onResize={({ currentTarget: { videoWidth, videoHeight } }) => setIsWide(videoWidth > videoHeight * SCREEN_RATIO)}
    />
  );
}
