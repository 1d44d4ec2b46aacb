import { useEffect, useRef, useState } from 'react';
import { hardCleanMediaElement, play } from './mediaElements';

/**
 * A video whose width, divided by its height, is greater than this counts as a shared screen and not as a camera. It is shown without
 * cropping.
 */
const MIN_ASPECT_RATIO_COUNTED_AS_SHARED_SCREEN = 1.45;
const CHECK_FOR_BLACK_VIDEO_INTERVAL_MS = 1_000;
/** The highest color value (of 255) that counts as black. Even a dark room is brighter than this. */
const MAX_PIXEL_VALUE_THAT_COUNTS_AS_BLACK = 5;

/** Whether the picture is black. A camera that was switched off goes on sending black frames, and the browser reports no event for that. */
function isBlack(video: HTMLVideoElement): boolean {
  const [width, height] = [8, 6];
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  const pen = canvas.getContext('2d', { willReadFrequently: true });
  if (!pen) return false;
  pen.drawImage(video, 0, 0, width, height);
  return pen
    .getImageData(0, 0, width, height)
    .data.every((value, at) => at % 4 === 3 || value <= MAX_PIXEL_VALUE_THAT_COUNTS_AS_BLACK);
}

/** Plays the video of a stream without its sound. */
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
    const looking = setInterval(() => setIsDark(isBlack(element)), CHECK_FOR_BLACK_VIDEO_INTERVAL_MS);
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
      onResize={({ currentTarget: { videoWidth, videoHeight } }) =>
        setIsWide(videoWidth > videoHeight * MIN_ASPECT_RATIO_COUNTED_AS_SHARED_SCREEN)
      }
    />
  );
}
