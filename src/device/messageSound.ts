/** What is heard and felt when a message arrives. */
import { deviceSettings } from './deviceSettings';
import { Haptics } from './haptics';
import { playTone, withSound } from './sound';

/** Several messages at once are one event. */
const SPACING_MS = 1_100;
let lastAt = Number.NEGATIVE_INFINITY;

/** Two short tones and a light tap, unless the user switched them off. Never fails. */
export function playMessageSound(now = performance.now()): void {
  if (!deviceSettings.messageSound.get() || now - lastAt < SPACING_MS) return;
  lastAt = now;
  Haptics.vibrate(15);
  void withSound((audio) => {
    playTone(audio, { frequencyHz: 880, seconds: 0.07, peak: 0.045, riseSeconds: 0.012 });
    playTone(audio, { frequencyHz: 1_175, afterSeconds: 0.08, seconds: 0.09, peak: 0.035, riseSeconds: 0.012 });
  });
}
