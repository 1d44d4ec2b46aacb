/** The short vibration and tone that go with a tap. A device that can do neither stays silent. */
const FEEDBACK = {
  light: { pattern: [15], frequencyHz: 800, seconds: 0.015, wave: 'triangle' },
  medium: { pattern: [40], frequencyHz: 520, seconds: 0.04, wave: 'sine' },
  warning: { pattern: [60, 40, 60], frequencyHz: 280, seconds: 0.08, wave: 'sawtooth' },
} as const;

export type HapticKind = 'light' | 'medium' | 'success' | 'warning' | 'error';

/** Made by the first tone and kept: browsers allow a page only a few. */
let audio: AudioContext | undefined;

function playTone(frequencyHz: number, seconds: number, wave: OscillatorType): void {
  if (!globalThis.AudioContext) return;
  try {
    audio ??= new AudioContext();
    if (audio.state === 'suspended') audio.resume().catch(() => {});
    const [tone, volume, start] = [audio.createOscillator(), audio.createGain(), audio.currentTime];
    tone.type = wave;
    tone.frequency.value = frequencyHz;
    volume.gain.setValueAtTime(0.08, start);
    volume.gain.exponentialRampToValueAtTime(0.001, start + seconds);
    tone.connect(volume).connect(audio.destination);
    tone.start(start);
    tone.stop(start + seconds);
  } catch {
    // A tap works without its sound.
  }
}

function vibrate(pattern: number | readonly number[]): void {
  try {
    globalThis.navigator?.vibrate?.(pattern as number[]);
  } catch {
    // And without its vibration.
  }
}

function play({ pattern, frequencyHz, seconds, wave }: (typeof FEEDBACK)[keyof typeof FEEDBACK]): void {
  vibrate(pattern);
  playTone(frequencyHz, seconds, wave);
}

export const Haptics = {
  light: () => play(FEEDBACK.light),
  medium: () => play(FEEDBACK.medium),
  warning: () => play(FEEDBACK.warning),
  trigger(kind: HapticKind): void {
    if (kind === 'light') Haptics.light();
    else if (kind === 'medium' || kind === 'success') Haptics.medium();
    else Haptics.warning();
  },
  vibrate,
  playTone,
};
