/** Splits a text around the words that were searched for, and marks those that match. */
import { shorten } from './characters';
import { searchWords } from './searchWords';

export type HighlightSegment = { text: string; isMatch: boolean };

/** How many characters an excerpt shows before the first word that was searched for. */
const SEARCH_EXCERPT_CHARS_BEFORE_MATCH = 20;
/**
 * Matches the part of a text that an excerpt skips at its start, so that it does not begin in the middle of a word or of an emoji. Chinese
 * has no spaces between words, so an excerpt may begin at any Chinese character.
 */
const CUT_WORD_AT_SEARCH_EXCERPT_START_PATTERN =
  /^(?:(?:(?!\p{Script=Han})[\p{L}\p{M}\p{N}])+[\s\p{P}]+|[^\0-\uffff])/u;

/** Returns a pattern that matches any of the given texts. If several of them match at the same place, the longest one counts. */
function patternOf(...wanted: string[]): RegExp {
  const longestFirst = wanted.sort((a, b) => b.length - a.length);
  return new RegExp(longestFirst.map((text) => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')).join('|'), 'giu');
}

/** The position at which an excerpt begins: a few characters before the first match, at the start of a word if there is one. */
function startOf(text: string, hit: number): number {
  if (hit <= SEARCH_EXCERPT_CHARS_BEFORE_MATCH) return 0;
  const start = hit - SEARCH_EXCERPT_CHARS_BEFORE_MATCH;
  const [cut = text[start - 1]!] = text.slice(start - 1, hit).match(CUT_WORD_AT_SEARCH_EXCERPT_START_PATTERN) ?? [];
  return start - 1 + cut.length;
}

/**
 * Marks each word of a search in a text. Where the text contains the whole search as it was typed, that part is marked as a single match.
 */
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
