/** Rings until somebody answers: two chords and a long vibration, again and again. */
import { playTone, withSound } from '../device/sound';

const EVERY_MS = 2_600;
const VIBRATION = [800, 300, 800];
const PEAKS = [0.28, 0.22, 0.12];
const CHORDS = [
  { afterSeconds: 0, seconds: 0.42, tones: [587.33, 880, 1174.66] },
  { afterSeconds: 0.52, seconds: 0.62, tones: [659.25, 987.77, 1318.51] },
];

let timer: ReturnType<typeof setInterval> | undefined;
let silence: (() => void)[] = [];

function vibrate(pattern: number | number[]) {
  try {
    globalThis.navigator?.vibrate?.(pattern);
  } catch {
    // It can still be heard.
  }
}

function playPulse() {
  vibrate(VIBRATION);
  void withSound((audio) => {
    if (timer === undefined) return;
    silence = CHORDS.flatMap(({ tones, ...chord }) =>
      tones.map((frequencyHz, i) => playTone(audio, { ...chord, frequencyHz, peak: PEAKS[i] ?? 0, riseSeconds: 0.02 })),
    );
  });
}

export const Ringtone = {
  start(): void {
    if (timer !== undefined) return;
    timer = setInterval(playPulse, EVERY_MS);
    playPulse();
  },
  stop(): void {
    clearInterval(timer);
    timer = undefined;
    for (const stop of silence.splice(0)) stop();
    vibrate(0);
  },
};
