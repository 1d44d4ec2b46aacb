import { useCallback, useEffect, useEffectEvent, useRef, useState } from 'react';
import { decodePicture } from '../../device/decodePicture';
import { Haptics } from '../../device/haptics';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import { useT } from '../../foundation/LocaleProvider';
import { useBriefly } from '../useBriefly';
import { useIsCovered } from '../useIsCovered';
import { useOverlayContext } from '../useOverlayContext';
import { cameraErrorMessage, isCameraAvailable, openScanCamera } from './camera';
import { decodeQrFromImage, decodeQrFromVideo } from './decodeQr';

const SHOW_UNREADABLE_QR_PICTURE_ERROR_FOR_MS = 3_500;

type Options = {
  onScan(text: string): void;
  /** Returns whether this is a QR code that the scanner is looking for. The scanner ignores all others. */
  accepts?(text: string): boolean;
};

/** Reads QR codes from the camera, and from pictures that the user chooses. Stops after the first accepted code. */
export function useQrScanner({ onScan, accepts = () => true }: Options) {
  const t = useT();
  const { locked } = useOverlayContext();
  const isCovered = useIsCovered();
  const video = useRef<HTMLVideoElement>(null);
  /**
   * Whether the scanner is still looking for a code. False after it has accepted one or was closed. A code that is found after that is
   * ignored.
   */
  const isScanning = useRef(true);
  const camera = useRef<AbortController>(null);
  const torch = useTorch();
  const [cameraProblem, setCameraProblem] = useState<string | null>(null);
  const [pictureProblem, showPictureProblem] = useBriefly<string>(SHOW_UNREADABLE_QR_PICTURE_ERROR_FOR_MS);
  const [isReading, setReading] = useState(false);

  function handleDetectedCode(text: string | null): boolean {
    if (!isScanning.current || !text || !accepts(text)) return false;
    isScanning.current = false;
    camera.current?.abort();
    Haptics.trigger('success');
    onScan(text);
    return true;
  }

  const readFrame = useEffectEvent(async (seen: HTMLVideoElement, signal: AbortSignal) => {
    const text = await decodeQrFromVideo(seen);
    if (!signal.aborted) handleDetectedCode(text);
  });
  const fail = useEffectEvent((error: unknown) => setCameraProblem(cameraErrorMessage(error, t)));

  useEffect(() => {
    isScanning.current = true;
    return () => {
      isScanning.current = false;
    };
  }, []);

  // While the app is locked, the camera is off, so that a stranger who finds the phone cannot scan anything. It is also off while a call or
  // a question covers the scanner.
  const { offer } = torch;
  useEffect(() => {
    if (locked || isCovered || !isScanning.current || !isCameraAvailable()) return;
    const stopping = new AbortController();
    const { signal } = stopping;
    camera.current = stopping;
    const run = async () => {
      const stream = await openScanCamera(signal);
      const element = video.current;
      if (signal.aborted || !element) return;
      setCameraProblem(null);
      element.srcObject = stream;
      offer(stream.getVideoTracks()[0]);
      await element.play().catch(() => undefined);
      // Read one video frame after another, but none of them twice.
      for (let last = -1; !signal.aborted; await new Promise(requestAnimationFrame)) {
        if (element.currentTime === last) continue;
        last = element.currentTime;
        await readFrame(element, signal);
      }
    };
    run().catch((error) => signal.aborted || fail(error));
    return () => stopping.abort();
  }, [locked, isCovered, offer]);

  return {
    video,
    torch,
    problem: pictureProblem ?? (isCameraAvailable() ? cameraProblem : t('scanner.cameraInsecure')),
    hasCamera: isCameraAvailable() && !cameraProblem,
    isReading,

    async readPicture(file: File): Promise<void> {
      showPictureProblem(null);
      setReading(true);
      let problem = t('scanner.noQrFound');
      const text = await decodePicture(file)
        .then((picture) => picture && decodeQrFromImage(picture))
        .catch((error) => {
          console.warn('[QrScannerModal] album decode error:', error);
          problem = errorMessageFor(error, 'scanner.noQrFound');
          return null;
        });
      const isTaken = handleDetectedCode(text);
      setReading(false);
      if (isTaken || !isScanning.current) return;
      Haptics.warning();
      showPictureProblem(problem);
    },
  };
}

/**
 * Switches the light next to the camera on and off. Only few devices allow this to a page, and TypeScript's types for browsers do not
 * include it.
 */
function useTorch() {
  const [track, setTrack] = useState<MediaStreamTrack | null>(null);
  const [isOn, setOn] = useState(false);
  const offer = useCallback((found: MediaStreamTrack | undefined) => {
    const abilities = found?.getCapabilities?.() as { torch?: boolean } | undefined;
    setTrack((abilities?.torch && found) || null);
    setOn(false);
  }, []);
  return {
    offer,
    isOffered: track !== null,
    isOn,
    async toggle(): Promise<void> {
      const wish = { torch: !isOn } as MediaTrackConstraintSet;
      try {
        await track?.applyConstraints({ advanced: [wish] });
      } catch {
        return;
      }
      setOn(!isOn);
      Haptics.light();
    },
  };
}
