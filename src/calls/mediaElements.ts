/** Starts, stops and routes the sound and video elements of calls and meetings. */

/** Marks the sound elements of a meeting, so that the end of a call does not stop them. */
export const KEEP_MEETING_AUDIO_WHEN_CALL_ENDS_ATTRIBUTE = 'data-meeting-sound';
export const REMOTE_CALL_VIDEO_CSS_CLASS = 'ms-call-remote-video';
export const LOCAL_CALL_VIDEO_CSS_CLASS = 'ms-call-local-video';

export function hardCleanMediaElement(element: HTMLMediaElement): void {
  element.volume = 0;
  element.muted = true;
  element.pause();
  element.srcObject = null;
}

/** Stops all sound and video of calls on this page. Does nothing outside of a browser, as in some tests. */
export function cleanCallElements(): void {
  if (!globalThis.document) return;
  const sounds = [...document.querySelectorAll('audio')].filter(
    (element) => element.srcObject && !element.hasAttribute(KEEP_MEETING_AUDIO_WHEN_CALL_ENDS_ATTRIBUTE),
  );
  const pictures = document.querySelectorAll<HTMLVideoElement>(
    `.${REMOTE_CALL_VIDEO_CSS_CLASS}, .${LOCAL_CALL_VIDEO_CSS_CLASS}`,
  );
  for (const element of [...sounds, ...pictures]) hardCleanMediaElement(element);
}

/** Pauses voice messages and videos when a call starts. The user can resume them later. */
export function pauseOtherSound(): void {
  for (const element of document.querySelectorAll<HTMLMediaElement>('audio, video'))
    if (!element.srcObject) element.pause();
}

/** Starts to play sound or video. Resolves to false if the browser refuses, because the user has not touched the page yet. */
export const play = (element: HTMLMediaElement): Promise<boolean> =>
  element.play().then(
    () => true,
    () => false,
  );

const LOUDSPEAKER_DEVICE_NAME_PATTERN = /speaker|loud|外放|扬声器|喇叭/i;
const EARPIECE_DEVICE_NAME_PATTERN = /earpiece|receiver|headset|听筒|耳机|communication/i;

/** Plays the sound of a call through the loudspeaker or the earpiece, if the browser allows the choice. */
export async function applyCallAudioOutput(element: HTMLMediaElement | null, speakerOn: boolean): Promise<void> {
  if (!element) return;
  element.volume = speakerOn ? 1 : 0.85;
  if (!element.setSinkId || !navigator.mediaDevices?.enumerateDevices) return;
  try {
    const outputs = (await navigator.mediaDevices.enumerateDevices()).filter(({ kind }) => kind === 'audiooutput');
    if (!outputs.length) return;
    const wanted = speakerOn ? LOUDSPEAKER_DEVICE_NAME_PATTERN : EARPIECE_DEVICE_NAME_PATTERN;
    const sink = outputs.find(({ label }) => wanted.test(label))?.deviceId ?? '';
    if (element.sinkId !== sink) await element.setSinkId(sink);
  } catch {
    // If the browser cannot switch between loudspeaker and earpiece, the sound stays where it is.
  }
}
