/** Plays two chords and vibrates, again and again, until the call is answered or ends. */
import { playTone, withSound } from '../device/sound';

/**
 * A pulse vibrates for 800 + 300 + 800 = 1,900 ms and its chords end after 0.52 + 0.62 = 1.14 s,
 * so it is over before the next one.
 */
const RINGTONE_REPEAT_INTERVAL_MS = 2_600;
const RINGTONE_VIBRATION_PATTERN_MS = [800, 300, 800];
const RINGTONE_VOLUME_OF_EACH_CHORD_TONE = [0.28, 0.22, 0.12];
const RINGTONE_CHORDS = [
  { afterSeconds: 0, seconds: 0.42, tones: [587.33, 880, 1174.66] },
  { afterSeconds: 0.52, seconds: 0.62, tones: [659.25, 987.77, 1318.51] },
];

let timer: ReturnType<typeof setInterval> | undefined;
let silence: (() => void)[] = [];

function vibrate(pattern: number | number[]) {
  try {
    globalThis.navigator?.vibrate?.(pattern);
  } catch {
    // Vibration is optional, since the ringtone can still be heard.
  }
}

function playPulse() {
  vibrate(RINGTONE_VIBRATION_PATTERN_MS);
  void withSound((audio) => {
    // The audio may become available after `stop`, and tones started then would play on after the
    // ringtone has ended.
    if (timer === undefined) return;
    silence = RINGTONE_CHORDS.flatMap(({ tones, ...chord }) =>
      tones.map((frequencyHz, i) =>
        playTone(audio, { ...chord, frequencyHz, peak: RINGTONE_VOLUME_OF_EACH_CHORD_TONE[i] ?? 0, riseSeconds: 0.02 }),
      ),
    );
  });
}

export const Ringtone = {
  start(): void {
    if (timer !== undefined) return;
    timer = setInterval(playPulse, RINGTONE_REPEAT_INTERVAL_MS);
    // `timer` must be set before this call, because `playPulse` plays no chord without it. The
    // interval itself first fires after 2.6 seconds.
    playPulse();
  },
  stop(): void {
    clearInterval(timer);
    timer = undefined;
    // `splice` empties the list, so a second `stop` does not silence the same tones again.
    for (const stop of silence.splice(0)) stop();
    vibrate(0);
  },
};
