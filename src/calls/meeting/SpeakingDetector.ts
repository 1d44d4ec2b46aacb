/** Detects from the volume of a stream whether its owner is speaking. It plays no sound. */

const SPEAKING_DETECTOR_SAMPLE_INTERVAL_MS = 160;
/**
 * With a sample every 160 ms, speech begins at the second loud sample in a row and ends at the
 * fourth quiet one, after about 640 ms. Short pauses between words therefore do not end it.
 */
const [LOUD_SAMPLES_TO_START, QUIET_SAMPLES_TO_STOP] = [2, 4];
const SPEAKING_VOLUME_THRESHOLD = 0.03;

type Listener = (speaking: boolean, level: number) => void;

export function createSpeakingDetector(onChange: Listener, threshold = SPEAKING_VOLUME_THRESHOLD) {
  let audio: AudioContext | undefined;
  let source: MediaStreamAudioSourceNode | undefined;
  let timer: ReturnType<typeof setInterval> | undefined;
  let isSpeaking = false;
  let consecutiveLoudCount = 0;
  let consecutiveQuietCount = 0;

  function addSample(level: number) {
    const isLoud = level > threshold;
    consecutiveLoudCount = isLoud ? consecutiveLoudCount + 1 : 0;
    consecutiveQuietCount = isLoud ? 0 : consecutiveQuietCount + 1;
    // Only the count for leaving the present state matters. From silence, the samples loud, quiet,
    // loud, loud report speech at the fourth, because the quiet one reset the count.
    const hasChanged = isSpeaking
      ? consecutiveQuietCount >= QUIET_SAMPLES_TO_STOP
      : consecutiveLoudCount >= LOUD_SAMPLES_TO_START;
    if (!hasChanged) return;
    isSpeaking = isLoud;
    onChange(isLoud, level);
  }

  // Can be called twice or before `attach`. If speech was on, its end is reported, so the listener
  // is not left with a speaker who is gone.
  function detach(): void {
    clearInterval(timer);
    source?.disconnect();
    audio?.close().catch(() => undefined);
    source = audio = undefined;
    consecutiveLoudCount = consecutiveQuietCount = 0;
    if (!isSpeaking) return;
    isSpeaking = false;
    onChange(false, 0);
  }

  return {
    attach(stream: MediaStream): void {
      detach();
      const [voice] = stream.getAudioTracks();
      // A missing or disabled track starts no sampling and reports nothing.
      if (!voice?.enabled || !globalThis.AudioContext) return;
      audio = new AudioContext();
      if (audio.state === 'suspended') audio.resume().catch(() => undefined);
      const analyser = audio.createAnalyser();
      analyser.fftSize = 256;
      analyser.smoothingTimeConstant = 0.4;
      source = audio.createMediaStreamSource(new MediaStream([voice]));
      source.connect(analyser);
      const samples = new Uint8Array(analyser.frequencyBinCount);
      timer = setInterval(() => {
        analyser.getByteTimeDomainData(samples);
        // Silence is byte 128, so 192 becomes 0.5. The root of the mean square gives a level from
        // 0 to 1, the scale of `threshold`.
        const squares = samples.reduce((sum, byte) => sum + ((byte - 128) / 128) ** 2, 0);
        addSample(Math.sqrt(squares / samples.length));
      }, SPEAKING_DETECTOR_SAMPLE_INTERVAL_MS);
    },
    detach,
  };
}
