/** All sounds of the page share one AudioContext, because browsers allow a page only a few. */
let audio: AudioContext | undefined;

/** If the loudspeaker does not start within this time, the browser is waiting for the user to touch the page. */
const AUDIO_START_TIMEOUT_MS = 200;

/**
 * A running AudioContext uses power even when it plays nothing. So it is suspended this long after the last sound began. No sound lasts
 * that long, and no pause within a ringtone does.
 */
const SUSPEND_AUDIO_AFTER_LAST_SOUND_MS = 4_000;
let suspendTimer: ReturnType<typeof setTimeout> | undefined;

/**
 * Calls `play` only if the sound can be heard now. Until the user has touched the page, browsers hold back every sound, and would then play
 * it minutes late. Does nothing if the browser cannot play sounds.
 */
export async function withSound(play: (audio: AudioContext) => void): Promise<void> {
  if (!globalThis.AudioContext) return;
  try {
    audio ??= new AudioContext();
    const speaker = audio;
    clearTimeout(suspendTimer);
    suspendTimer = setTimeout(() => void speaker.suspend().catch(() => {}), SUSPEND_AUDIO_AFTER_LAST_SOUND_MS);
    const isLate = new Promise((late) => setTimeout(late, AUDIO_START_TIMEOUT_MS, true));
    // Resume the AudioContext even if its state is "running", because it may be about to suspend.
    if (await Promise.race([speaker.resume(), isLate])) return;
    play(speaker);
  } catch {
    // Sound is optional, so an error here does not matter.
  }
}

export type Tone = {
  frequencyHz: number;
  /** How long to wait before the tone starts. */
  afterSeconds?: number;
  seconds: number;
  peak: number;
  /** How long the tone takes to reach its full volume. By default, it begins at full volume. */
  riseSeconds?: number;
  wave?: OscillatorType;
};

/**
 * The volume at which a tone begins and ends. Nobody can hear it, but it must not be zero, because exponential volume ramps cannot begin or
 * end there.
 */
const INAUDIBLE_VOLUME = 0.0001;

/** Plays a tone. Returns a function that stops the tone early. */
export function playTone(audio: AudioContext, tone: Tone): () => void {
  const { frequencyHz, afterSeconds = 0, seconds, peak, riseSeconds = 0, wave = 'sine' } = tone;
  const [source, volume, start] = [audio.createOscillator(), audio.createGain(), audio.currentTime + afterSeconds];
  source.type = wave;
  source.frequency.value = frequencyHz;
  volume.gain.setValueAtTime(riseSeconds ? INAUDIBLE_VOLUME : peak, start);
  if (riseSeconds) volume.gain.exponentialRampToValueAtTime(peak, start + riseSeconds);
  volume.gain.exponentialRampToValueAtTime(INAUDIBLE_VOLUME, start + seconds);
  source.connect(volume).connect(audio.destination);
  source.start(start);
  source.stop(start + seconds + 0.02);
  return () => source.stop();
}
