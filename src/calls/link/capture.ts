/** Opens the microphone, the camera or the screen. A stream that opens after `signal` was aborted is closed immediately. */
import { isNativeShell } from '../../device/nativeBridge';
import type { CallMode } from '../../protocol/controls/localNotices';

const MEDIA_PERMISSION_DENIED_ERROR_NAMES = ['NotAllowedError', 'PermissionDeniedError', 'SecurityError'];
const MOBILE_USER_AGENT_PATTERN = /android|iphone|ipad|ipod|mobile/i;

export const VOICE_PROCESSING = { echoCancellation: true, noiseSuppression: true, autoGainControl: true };

type CaptureOptions = { autoGainControl?: boolean; signal?: AbortSignal };

/**
 * `mediaDevices` is missing on pages without a secure origin, and `navigator` may be missing
 * outside of a browser, so each step is optional.
 */
export const canCapture = (): boolean => Boolean(globalThis.navigator?.mediaDevices?.getUserMedia);

export const isMediaPermissionError = (error: unknown): boolean =>
  error instanceof Error && MEDIA_PERMISSION_DENIED_ERROR_NAMES.includes(error.name);

/**
 * Calling `stop()` fires no `ended` event, so closing a shared screen here does not run the
 * `onended` handler that localMedia.ts sets.
 */
export function stopStream(stream: MediaStream | null | undefined): void {
  for (const track of stream?.getTracks() ?? []) {
    track.enabled = false;
    track.stop();
  }
}

/**
 * The browser's question to the user cannot be withdrawn by `signal`. If the user agrees after the
 * abort, the stream must be stopped before the error is thrown, or the microphone or camera would
 * stay on.
 */
async function unlessAborted(capture: Promise<MediaStream>, signal?: AbortSignal): Promise<MediaStream> {
  const stream = await capture;
  if (signal?.aborted) stopStream(stream);
  signal?.throwIfAborted();
  return stream;
}

/**
 * Opens the microphone, and for a video call also the camera. Tries the preferred settings first, and then accepts any settings that the
 * devices offer.
 */
export async function acquireCallMedia(mode: CallMode, options: CaptureOptions = {}): Promise<MediaStream> {
  const { autoGainControl = true, signal } = options;
  if (!canCapture()) throw new Error('getUserMedia is not available in this WebView/browser');
  const isVideo = mode === 'video';
  const wishes: MediaStreamConstraints[] = [
    {
      audio: { ...VOICE_PROCESSING, autoGainControl },
      video: isVideo && { facingMode: { ideal: 'user' }, width: { ideal: 640 }, height: { ideal: 480 } },
    },
    { audio: true, video: isVideo },
  ];
  let failure: unknown;
  for (const wish of wishes) {
    // An abort during the first attempt is caught below like any other failure. This check then
    // keeps the second attempt from opening the devices again.
    signal?.throwIfAborted();
    try {
      return await unlessAborted(navigator.mediaDevices.getUserMedia(wish), signal);
    } catch (error) {
      // Simpler settings cannot help when access is refused, so the second attempt is skipped.
      // Other errors, such as a camera that cannot start with these settings, lead to it.
      if (isMediaPermissionError(error)) throw error;
      failure = error;
    }
  }
  // If both attempts fail, the caller gets the error of the second one.
  throw failure instanceof Error ? failure : new Error('Unable to acquire microphone/camera stream');
}

export const isScreenShareSupported = (): boolean =>
  Boolean(globalThis.navigator?.mediaDevices?.getDisplayMedia) &&
  !isNativeShell() &&
  !MOBILE_USER_AGENT_PATTERN.test(navigator.userAgent);

/** The browser asks the user which screen or window to share. */
export async function acquireScreen(signal?: AbortSignal): Promise<{ stream: MediaStream; picture: MediaStreamTrack }> {
  if (!isScreenShareSupported())
    throw new DOMException('Screen sharing not supported on this platform', 'NotSupportedError');
  const video = { cursor: 'always' } as MediaTrackConstraints;
  const stream = await unlessAborted(navigator.mediaDevices.getDisplayMedia({ video, audio: false }), signal);
  const [picture] = stream.getVideoTracks();
  // Without a picture nobody would receive the stream, so it is closed before the error is thrown.
  if (picture) return { stream, picture };
  stopStream(stream);
  throw new Error('No screen video track captured');
}
