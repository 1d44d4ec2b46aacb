/** Vibrates briefly and plays a short tone as feedback for a tap. Does nothing on devices that can do neither. */
import { playTone, withSound } from './sound';

const HAPTIC_VIBRATIONS_AND_TONES = {
  light: { pattern: [15], frequencyHz: 800, seconds: 0.015, wave: 'triangle' },
  medium: { pattern: [40], frequencyHz: 520, seconds: 0.04, wave: 'sine' },
  warning: { pattern: [60, 40, 60], frequencyHz: 280, seconds: 0.08, wave: 'sawtooth' },
} as const;

export type HapticKind = 'light' | 'medium' | 'success' | 'warning' | 'error';

function vibrate(pattern: number | readonly number[]): void {
  try {
    globalThis.navigator?.vibrate?.(pattern as number[]);
  } catch {
    // Vibration is optional, so an error here does not matter.
  }
}

function play({
  pattern,
  frequencyHz,
  seconds,
  wave,
}: (typeof HAPTIC_VIBRATIONS_AND_TONES)[keyof typeof HAPTIC_VIBRATIONS_AND_TONES]): void {
  vibrate(pattern);
  void withSound((audio) => playTone(audio, { frequencyHz, seconds, wave, peak: 0.08 }));
}

export const Haptics = {
  light: () => play(HAPTIC_VIBRATIONS_AND_TONES.light),
  medium: () => play(HAPTIC_VIBRATIONS_AND_TONES.medium),
  warning: () => play(HAPTIC_VIBRATIONS_AND_TONES.warning),
  trigger(kind: HapticKind): void {
    if (kind === 'light') Haptics.light();
    else if (kind === 'medium' || kind === 'success') Haptics.medium();
    else Haptics.warning();
  },
  vibrate,
};
