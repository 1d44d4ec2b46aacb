/** Cuts a text around what was searched for, and says which pieces of it are hits. */
import { searchWords } from './searchWords';

export type HighlightSegment = { text: string; isMatch: boolean };

/** As much of the text as still shows what comes before the first hit. */
const LEAD = 20;

/** When several texts match, the longest counts. */
function patternOf(...wanted: string[]): RegExp {
  const longestFirst = wanted.sort((a, b) => b.length - a.length);
  return new RegExp(longestFirst.map((text) => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')).join('|'), 'giu');
}

/** Each word is a hit, and several that stand as they were typed are one. */
export function highlightSegments(text: string, query: string, maxLength = 70): HighlightSegment[] {
  const wanted = query.trim();
  const pattern = patternOf(wanted, ...searchWords(wanted));
  const whole = wanted ? text.search(patternOf(wanted)) : -1;
  const first = wanted && whole < 0 ? text.search(pattern) : whole;
  if (first < 0) return [{ text: text.length > maxLength ? `${text.slice(0, maxLength)}…` : text, isMatch: false }];

  const start = Number.isFinite(maxLength) ? Math.max(0, first - LEAD) : 0;
  const end = Math.min(text.length, start + maxLength);
  const shown = `${start ? '…' : ''}${text.slice(start, end)}${end < text.length ? '…' : ''}`;
  const segments: HighlightSegment[] = [];
  let from = 0;
  for (const { 0: hit, index } of shown.matchAll(pattern)) {
    segments.push({ text: shown.slice(from, index), isMatch: false }, { text: hit, isMatch: true });
    from = index + hit.length;
  }
  segments.push({ text: shown.slice(from), isMatch: false });
  return segments.filter((segment) => segment.text);
}
