/** Cuts a text around what was searched for, and says which pieces of it are hits. */
export type HighlightSegment = { text: string; isMatch: boolean };

/** As much of the text as still shows what comes before the first hit. */
const LEAD = 20;

const patternOf = (query: string) => new RegExp(query.replace(/[.*+?^${}()|[\]\\]/g, '\\$&'), 'giu');

export function highlightSegments(text: string, query: string, maxLength = 70): HighlightSegment[] {
  const wanted = query.trim();
  const first = wanted ? text.search(patternOf(wanted)) : -1;
  if (first < 0) return [{ text: text.length > maxLength ? `${text.slice(0, maxLength)}…` : text, isMatch: false }];

  const start = Number.isFinite(maxLength) ? Math.max(0, first - LEAD) : 0;
  const end = Math.min(text.length, start + maxLength);
  const shown = `${start ? '…' : ''}${text.slice(start, end)}${end < text.length ? '…' : ''}`;
  const segments: HighlightSegment[] = [];
  let from = 0;
  for (const { 0: hit, index } of shown.matchAll(patternOf(wanted))) {
    segments.push({ text: shown.slice(from, index), isMatch: false }, { text: hit, isMatch: true });
    from = index + hit.length;
  }
  segments.push({ text: shown.slice(from), isMatch: false });
  return segments.filter((segment) => segment.text);
}
