/** Opens the camera for scanning QR codes. On a phone, this is the camera at its back. */
import type { TextKey } from '../../foundation/texts/catalogs';
import type { Translate } from '../../foundation/translate';

export const isCameraAvailable = (): boolean => isSecureContext && Boolean(navigator.mediaDevices?.getUserMedia);

const stop = (stream: MediaStream) => {
  for (const track of stream.getTracks()) track.stop();
};

/**
 * Settings for the camera. They are tried in this order until the device accepts one. Long QR codes have small details, so the picture
 * should be wider than the usual 640 px.
 */
const CAMERA_CONSTRAINTS: readonly (MediaTrackConstraints | true)[] = [
  { facingMode: { ideal: 'environment' }, width: { ideal: 1280 } },
  { facingMode: { exact: 'environment' } },
  true,
];

const CAMERA_PERMISSION_ERRORS = ['NotAllowedError', 'PermissionDeniedError'];
const nameOf = (error: unknown): string => (error instanceof Error ? error.name : '');

/**
 * Opens the camera, and switches it off again when `signal` is aborted. That may happen even before the user has allowed the app to use the
 * camera.
 */
export async function openScanCamera(signal: AbortSignal): Promise<MediaStream> {
  let problem: unknown;
  for (const video of CAMERA_CONSTRAINTS) {
    try {
      const stream = await navigator.mediaDevices.getUserMedia({ video });
      signal.addEventListener('abort', () => stop(stream));
      if (signal.aborted) stop(stream);
      return stream;
    } catch (error) {
      problem = error;
      // If the user has refused access to the camera, do not try the other settings, because the browser would ask again.
      if (signal.aborted || CAMERA_PERMISSION_ERRORS.includes(nameOf(error))) break;
    }
  }
  throw problem;
}

const ERROR_TEXTS: readonly (readonly [names: readonly string[], key: TextKey])[] = [
  [CAMERA_PERMISSION_ERRORS, 'scanner.cameraDenied'],
  [['NotFoundError', 'DevicesNotFoundError'], 'scanner.cameraMissing'],
  [['NotReadableError', 'TrackStartError'], 'scanner.cameraBusy'],
];

export function cameraErrorMessage(error: unknown, t: Translate): string {
  const known = ERROR_TEXTS.find(([names]) => names.includes(nameOf(error)));
  return t(known?.[1] ?? 'scanner.cameraFail');
}
