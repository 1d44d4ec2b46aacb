/** Plays a sound and vibrates when a message arrives. */
import { deviceSettings } from './deviceSettings';
import { Haptics } from './haptics';
import { playTone, withSound } from './sound';

/** The shortest time between two message sounds, so that several messages that arrive together make only one sound. */
const MIN_MESSAGE_SOUND_INTERVAL_MS = 1_100;
let lastAt = Number.NEGATIVE_INFINITY;

/** Plays two short tones and vibrates briefly, unless the user switched message sounds off. Never fails. */
export function playMessageSound(now = performance.now()): void {
  if (!deviceSettings.messageSound.get() || now - lastAt < MIN_MESSAGE_SOUND_INTERVAL_MS) return;
  lastAt = now;
  Haptics.vibrate(15);
  void withSound((audio) => {
    playTone(audio, { frequencyHz: 880, seconds: 0.07, peak: 0.045, riseSeconds: 0.012 });
    playTone(audio, { frequencyHz: 1_175, afterSeconds: 0.08, seconds: 0.09, peak: 0.035, riseSeconds: 0.012 });
  });
}
