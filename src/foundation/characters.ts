/**
 * Matches one visible character, such as a letter with its accents, a flag, or an emoji that is joined from several. `Intl.Segmenter` does
 * the same, but Firefox has it only since version 125.
 */
const CHARACTER =
  /\p{RI}{2}|.(?:[\u094d\u09cd\u0acd\u0b4d\u0c4d\u0d4d]\p{L}|\p{M}|\p{EMod}|[\u1160-\u11ff\u{e0020}-\u{e007f}]|\u200d\p{ExtPict})*/gsu;

export const charactersOf = (text: string): string[] => text.match(CHARACTER) ?? [];

/** How many UTF-16 units after the cut are read, to find out whether a character goes on there. */
const UTF16_UNITS_READ_AFTER_CUT = 64;

/** Cuts a text to at most `length` UTF-16 units without splitting an emoji. */
export function cutText(text: string, length: number): string {
  if (text.length <= length) return text;
  let end = 0;
  for (const { 0: character, index } of text.slice(0, length + UTF16_UNITS_READ_AFTER_CUT).matchAll(CHARACTER)) {
    if (index + character.length > length) break;
    end = index + character.length;
  }
  return text.slice(0, end);
}

/** Cuts a text to at most `length` UTF-16 units. If something was cut off, adds "…", which does not count. */
export const shorten = (text: string, length: number): string =>
  text.length > length ? `${cutText(text, length)}…` : text;
