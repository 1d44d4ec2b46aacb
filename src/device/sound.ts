/** The page's one way to its loudspeaker: browsers allow a page only a few. */
let audio: AudioContext | undefined;

/** Longer than a device takes to wake its loudspeaker, and too short for anybody to come and tap. */
const WAKE_LIMIT_MS = 200;

/** Longer than anything that sounds, and than the pause in a ringtone. A loudspeaker that stays awake costs power also in silence. */
const REST_AFTER_MS = 4_000;
let rest: ReturnType<typeof setTimeout> | undefined;

/**
 * Browsers hold all sound back until the user has touched the page. What waited would then sound at once, minutes late: so this
 * calls `play` only when it is heard now. Where there is no sound, nothing happens.
 */
export async function withSound(play: (audio: AudioContext) => void): Promise<void> {
  if (!globalThis.AudioContext) return;
  try {
    audio ??= new AudioContext();
    const speaker = audio;
    clearTimeout(rest);
    rest = setTimeout(() => void speaker.suspend().catch(() => {}), REST_AFTER_MS);
    const isLate = new Promise((late) => setTimeout(late, WAKE_LIMIT_MS, true));
    // Also where it says that it runs: it may be on its way to rest.
    if (await Promise.race([speaker.resume(), isLate])) return;
    play(speaker);
  } catch {
    // Whatever it went with works without its sound.
  }
}

export type Tone = {
  frequencyHz: number;
  /** From now. */
  afterSeconds?: number;
  seconds: number;
  peak: number;
  /** Until then it swells; without it, it is loud from the start. */
  riseSeconds?: number;
  wave?: OscillatorType;
};

/** What the ear takes for silence; the curves cannot reach zero. */
const SILENT = 0.0001;

/** Answers how to end it early. */
export function playTone(audio: AudioContext, tone: Tone): () => void {
  const { frequencyHz, afterSeconds = 0, seconds, peak, riseSeconds = 0, wave = 'sine' } = tone;
  const [source, volume, start] = [audio.createOscillator(), audio.createGain(), audio.currentTime + afterSeconds];
  source.type = wave;
  source.frequency.value = frequencyHz;
  volume.gain.setValueAtTime(riseSeconds ? SILENT : peak, start);
  if (riseSeconds) volume.gain.exponentialRampToValueAtTime(peak, start + riseSeconds);
  volume.gain.exponentialRampToValueAtTime(SILENT, start + seconds);
  source.connect(volume).connect(audio.destination);
  source.start(start);
  source.stop(start + seconds + 0.02);
  return () => source.stop();
}
