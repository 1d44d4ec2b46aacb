/** Cuts a text around what was searched for, and says which pieces of it are hits. */
import { shorten } from './characters';
import { searchWords } from './searchWords';

export type HighlightSegment = { text: string; isMatch: boolean };

/** As much of the text as still shows what comes before the first hit. */
const LEAD = 20;
/** A word with what follows it, or a character of two units. Chinese has no spaces, and may begin anywhere. */
const CUT_IN_TWO = /^(?:(?:(?!\p{Script=Han})[\p{L}\p{M}\p{N}])+[\s\p{P}]+|[^\0-\uffff])/u;

/** When several texts match, the longest counts. */
function patternOf(...wanted: string[]): RegExp {
  const longestFirst = wanted.sort((a, b) => b.length - a.length);
  return new RegExp(longestFirst.map((text) => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')).join('|'), 'giu');
}

/** Where the excerpt begins: with a whole word, unless that goes on until the hit. */
function startOf(text: string, hit: number): number {
  if (hit <= LEAD) return 0;
  const start = hit - LEAD;
  const [cut = text[start - 1]!] = text.slice(start - 1, hit).match(CUT_IN_TWO) ?? [];
  return start - 1 + cut.length;
}

/** Each word is a hit, and several that stand as they were typed are one. */
export function highlightSegments(text: string, query: string, maxLength = 70): HighlightSegment[] {
  const wanted = query.trim();
  const pattern = patternOf(wanted, ...searchWords(wanted));
  const whole = wanted ? text.search(patternOf(wanted)) : -1;
  const first = wanted && whole < 0 ? text.search(pattern) : whole;
  if (first < 0) return [{ text: shorten(text, maxLength), isMatch: false }];

  const start = Number.isFinite(maxLength) ? startOf(text, first) : 0;
  const shown = `${start ? '…' : ''}${shorten(text.slice(start), maxLength)}`;
  const segments: HighlightSegment[] = [];
  let from = 0;
  for (const { 0: hit, index } of shown.matchAll(pattern)) {
    segments.push({ text: shown.slice(from, index), isMatch: false }, { text: hit, isMatch: true });
    from = index + hit.length;
  }
  segments.push({ text: shown.slice(from), isMatch: false });
  return segments.filter((segment) => segment.text);
}
