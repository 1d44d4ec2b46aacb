/** The camera that reads codes: on a phone the one at its back. */
import type { TextKey } from '../../foundation/texts/catalogs';
import type { Translate } from '../../foundation/translate';

export const isCameraAvailable = (): boolean => isSecureContext && Boolean(navigator.mediaDevices?.getUserMedia);

const stop = (stream: MediaStream) => {
  for (const track of stream.getTracks()) track.stop();
};

/** The first that the device can do. Long codes are fine drawings, so it should be more than the usual 640 px. */
const WISHES: readonly (MediaTrackConstraints | true)[] = [
  { facingMode: { ideal: 'environment' }, width: { ideal: 1280 } },
  { facingMode: { exact: 'environment' } },
  true,
];

const REFUSED = ['NotAllowedError', 'PermissionDeniedError'];
const nameOf = (error: unknown): string => (error instanceof Error ? error.name : '');

/** It runs until `signal` says stop, also when that came while the user was still asked for the permission. */
export async function openScanCamera(signal: AbortSignal): Promise<MediaStream> {
  let problem: unknown;
  for (const video of WISHES) {
    try {
      const stream = await navigator.mediaDevices.getUserMedia({ video });
      signal.addEventListener('abort', () => stop(stream));
      if (signal.aborted) stop(stream);
      return stream;
    } catch (error) {
      problem = error;
      // Whoever said no is not asked again.
      if (signal.aborted || REFUSED.includes(nameOf(error))) break;
    }
  }
  throw problem;
}

const PROBLEMS: readonly (readonly [names: readonly string[], key: TextKey])[] = [
  [REFUSED, 'scanner.cameraDenied'],
  [['NotFoundError', 'DevicesNotFoundError'], 'scanner.cameraMissing'],
  [['NotReadableError', 'TrackStartError'], 'scanner.cameraBusy'],
];

export function cameraErrorMessage(error: unknown, t: Translate): string {
  const known = PROBLEMS.find(([names]) => names.includes(nameOf(error)));
  return t(known?.[1] ?? 'scanner.cameraFail');
}
