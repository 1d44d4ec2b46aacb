/*
 * Holds the colours of the built-in covers and turns them into CSS gradients.
 */
import type { CoverTheme } from '../momentsState';

type Colours = readonly [string, string, string];
export const MOMENTS_COVER_THEMES: Readonly<Record<CoverTheme, Colours>> = {
  aurora: ['#0f172a', '#1e3a5f', '#0c4a6e'],
  midnight: ['#090d16', '#1e1b4b', '#312e81'],
  emerald: ['#042f2e', '#065f46', '#047857'],
  sunset: ['#3b0764', '#9d174d', '#ea580c'],
};

export function coverGradient(theme: CoverTheme): string {
  const [from, middle, to] = MOMENTS_COVER_THEMES[theme];
  // For `sunset` this gives `linear-gradient(135deg, #3b0764, #9d174d 55%, #ea580c)`, with the
  // middle colour slightly past halfway.
  return `linear-gradient(135deg, ${from}, ${middle} 55%, ${to})`;
}
