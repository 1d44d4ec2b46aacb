/** No element plays on after a call. */

/** On elements of a meeting, which an ended call leaves alone. */
export const MEETING_MARK = 'data-meeting-sound';
export const REMOTE_VIDEO_CLASS = 'ms-call-remote-video';
export const LOCAL_VIDEO_CLASS = 'ms-call-local-video';

export function hardCleanMediaElement(element: HTMLMediaElement): void {
  element.volume = 0;
  element.muted = true;
  element.pause();
  element.srcObject = null;
}

/** Whichever screen plays them. An app may run without one, as in tests. */
export function cleanCallElements(): void {
  if (!globalThis.document) return;
  const sounds = [...document.querySelectorAll('audio')].filter(
    (element) => element.srcObject && !element.hasAttribute(MEETING_MARK),
  );
  const pictures = document.querySelectorAll<HTMLVideoElement>(`.${REMOTE_VIDEO_CLASS}, .${LOCAL_VIDEO_CLASS}`);
  for (const element of [...sounds, ...pictures]) hardCleanMediaElement(element);
}

/** Whatever the user was listening to stops for a call. It goes on where it was when they start it again. */
export function pauseOtherSound(): void {
  for (const element of document.querySelectorAll<HTMLMediaElement>('audio, video'))
    if (!element.srcObject) element.pause();
}

/** A refusal means that the user has to touch the page first. */
export const play = (element: HTMLMediaElement): Promise<boolean> =>
  element.play().then(
    () => true,
    () => false,
  );

const LOUDSPEAKER = /speaker|loud|外放|扬声器|喇叭/i;
const EARPIECE = /earpiece|receiver|headset|听筒|耳机|communication/i;

/** Sound goes to the loudspeaker or to the ear, where a page may choose. */
export async function applyCallAudioOutput(element: HTMLMediaElement | null, speakerOn: boolean): Promise<void> {
  if (!element) return;
  element.volume = speakerOn ? 1 : 0.85;
  if (!element.setSinkId || !navigator.mediaDevices?.enumerateDevices) return;
  try {
    const outputs = (await navigator.mediaDevices.enumerateDevices()).filter(({ kind }) => kind === 'audiooutput');
    if (!outputs.length) return;
    const wanted = speakerOn ? LOUDSPEAKER : EARPIECE;
    const sink = outputs.find(({ label }) => wanted.test(label))?.deviceId ?? '';
    if (element.sinkId !== sink) await element.setSinkId(sink);
  } catch {
    // It plays where it played.
  }
}
