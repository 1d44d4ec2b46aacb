/** How a voice note looks: no measured level, but always the same for the same note. */

const BARS = 22;

/** Heights in per cent of the room. */
export function waveformBars(seed: string, count = BARS): number[] {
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

/** Until the player knows. Our recorders write about 4 kB a second. */
export const estimatedSeconds = (bytes: number): number => Math.max(1, Math.round(bytes / 4_000));
