/** The bars that are drawn for a voice note. They do not show how loud the recording is, but the same note always has the same bars. */

const DECORATIVE_BARS_PER_VOICE_NOTE = 22;

/** The heights of a voice note's decorative bars, in per cent. */
export function waveformBars(seed: string, count = DECORATIVE_BARS_PER_VOICE_NOTE): number[] {
  let hash = 0;
  for (let i = 0; i < seed.length; i++) hash = (hash * 31 + seed.charCodeAt(i)) | 0;
  return Array.from(
    { length: count },
    (_, i) => 24 + Math.round(Math.abs(Math.sin((hash + (i + 1) * 17.13) * 1000)) * 72),
  );
}

export function formatVoiceTime(seconds: number): string {
  if (!Number.isFinite(seconds) || seconds <= 0) return '0:00';
  return `${Math.floor(seconds / 60)}:${String(Math.floor(seconds % 60)).padStart(2, '0')}`;
}

/** Estimates how long a recording is from its size, until the player knows the exact duration. Voice notes take about 4 kB per second. */
export const estimatedSeconds = (bytes: number): number => Math.max(1, Math.round(bytes / 4_000));
