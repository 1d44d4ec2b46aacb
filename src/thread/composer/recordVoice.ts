/** Records a voice note from the microphone. */
import { Haptics } from '../../device/haptics';
import { ErrorForUser } from '../../foundation/ErrorForUser';
import { MEDIA_CHUNK_BYTES } from '../../protocol/media';
import { completeWebm } from './completeWebm';

const MAX_VOICE_NOTE_DURATION_MS = 60_000;
const MIN_VOICE_NOTE_DURATION_MS = 700;
const VOICE_RECORDING_CHUNK_DURATION_MS = 250;
/**
 * This bit rate is enough for speech, and a voice note of one minute then fits into a single upload chunk. By default, browsers use four
 * times as much.
 */
const VOICE_NOTE_BITS_PER_SECOND = 32_000;

const VOICE_NOTE_FORMATS = ['audio/webm;codecs=opus', 'audio/webm', 'audio/mp4', 'audio/ogg'];

/**
 * What happens to a voice note when its recording ends: "send" sends it, "keep" stores it in the conversation without sending it, and
 * "discard" deletes it.
 */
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
  const mimeType = VOICE_NOTE_FORMATS.find((format) => MediaRecorder.isTypeSupported(format));
  try {
    const recorder = new MediaRecorder(stream, { mimeType, audioBitsPerSecond: VOICE_NOTE_BITS_PER_SECOND });
    recorder.start(VOICE_RECORDING_CHUNK_DURATION_MS);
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
 * Records a voice note until `end` is aborted, but at most for a minute. The reason of the abort says whether the note will be sent, kept
 * in the conversation without being sent, or discarded. Returns null if there is nothing to send or keep. Throws an error whose text is for
 * the user.
 */
export async function recordVoice(end: AbortSignal, onStart: () => void): Promise<File | null> {
  const stream = await openMicrophone();
  let timer: ReturnType<typeof setTimeout> | undefined;
  try {
    // The browser asked whether the app may use the microphone, and the user released the voice button to answer. They have to hold the
    // button again.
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
    timer = setTimeout(stop, MAX_VOICE_NOTE_DURATION_MS);
    end.addEventListener('abort', stop, { once: true });
    Haptics.medium();
    onStart();
    await stopped;

    if ((end.reason as Ending | undefined) === 'discard') {
      Haptics.light();
      return null;
    }
    // The recorder may also have stopped because of a problem, for example because the microphone was unplugged.
    if ((lastedMs || performance.now() - startedAt) < MIN_VOICE_NOTE_DURATION_MS) throw tooShort();
    return toFile(parts, recorder.mimeType || VOICE_NOTE_FORMATS[1]!);
  } finally {
    clearTimeout(timer);
    for (const track of stream.getTracks()) track.stop();
  }
}
