/** One voice note from the microphone. */
import { Haptics } from '../../device/haptics';
import { ErrorForUser } from '../../foundation/ErrorForUser';
import { MEDIA_CHUNK_BYTES } from '../../protocol/media';
import { completeWebm } from './completeWebm';

const MOST_MS = 60_000;
const LEAST_MS = 700;
const TIMESLICE_MS = 250;
/** Speech needs no more, and a minute of it fits one chunk. Left alone, recorders take four times as much. */
const BITS_PER_SECOND = 32_000;

const FORMATS = ['audio/webm;codecs=opus', 'audio/webm', 'audio/mp4', 'audio/ogg'];

/** `discard` throws it away. What is to be kept is not sent by itself. */
export type Ending = 'send' | 'keep' | 'discard';

async function openMicrophone(): Promise<MediaStream> {
  if (!navigator.mediaDevices?.getUserMedia || !globalThis.MediaRecorder) throw new ErrorForUser('voice.unsupported');
  try {
    return await navigator.mediaDevices.getUserMedia({ audio: true });
  } catch {
    throw new ErrorForUser('voice.noMic');
  }
}

function tooShort(): Error {
  Haptics.warning();
  return new ErrorForUser('voice.tooShort');
}

function startRecorder(stream: MediaStream): MediaRecorder {
  const mimeType = FORMATS.find((format) => MediaRecorder.isTypeSupported(format));
  try {
    const recorder = new MediaRecorder(stream, { mimeType, audioBitsPerSecond: BITS_PER_SECOND });
    recorder.start(TIMESLICE_MS);
    return recorder;
  } catch {
    throw new ErrorForUser('voice.noMic');
  }
}

async function toFile(parts: Blob[], type: string): Promise<File> {
  const ending = type.includes('mp4') ? 'm4a' : type.includes('ogg') ? 'ogg' : 'webm';
  const bytes = new Uint8Array(await new Blob(parts).arrayBuffer());
  if (ending === 'webm') completeWebm(bytes);
  const file = new File([bytes], `voice-${Date.now()}.${ending}`, { type });
  if (!file.size) throw new ErrorForUser('voice.empty');
  if (file.size > MEDIA_CHUNK_BYTES) throw new ErrorForUser('voice.tooLong');
  return file;
}

/**
 * Records until `end` is aborted with an `Ending`, or for a minute. Null when it was discarded, or had not begun yet when a call
 * ended it. Fails with a text for the user.
 */
export async function recordVoice(end: AbortSignal, onStart: () => void): Promise<File | null> {
  const stream = await openMicrophone();
  let timer: ReturnType<typeof setTimeout> | undefined;
  try {
    // Whoever was asked only now whether the app may listen has let go of the button to answer, and may hold it again.
    if (end.aborted && end.reason === ('send' satisfies Ending)) throw tooShort();
    if (end.aborted) return null;
    const parts: Blob[] = [];
    const recorder = startRecorder(stream);
    recorder.ondataavailable = ({ data }) => data.size && parts.push(data);
    const startedAt = performance.now();
    let lastedMs = 0;
    const stopped = new Promise((done) => recorder.addEventListener('stop', done, { once: true }));
    const stop = () => {
      lastedMs = performance.now() - startedAt;
      if (recorder.state !== 'inactive') recorder.stop();
    };
    timer = setTimeout(stop, MOST_MS);
    end.addEventListener('abort', stop, { once: true });
    Haptics.medium();
    onStart();
    await stopped;

    if ((end.reason as Ending | undefined) === 'discard') {
      Haptics.light();
      return null;
    }
    // It may have ended by itself, with its microphone.
    if ((lastedMs || performance.now() - startedAt) < LEAST_MS) throw tooShort();
    return toFile(parts, recorder.mimeType || FORMATS[1]!);
  } finally {
    clearTimeout(timer);
    for (const track of stream.getTracks()) track.stop();
  }
}
