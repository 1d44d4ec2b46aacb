/**
 * What readers take for one character, however many units it has: a letter with its accents, a flag, an emoji joined of several.
 * Firefox can tell by itself only from version 125 on.
 */
const CHARACTER =
  /\p{RI}{2}|.(?:[\u094d\u09cd\u0acd\u0b4d\u0c4d\u0d4d]\p{L}|\p{M}|\p{EMod}|[\u1160-\u11ff\u{e0020}-\u{e007f}]|\u200d\p{ExtPict})*/gsu;

export const charactersOf = (text: string): string[] => text.match(CHARACTER) ?? [];

/** Longer than any character. */
const LONGEST = 64;

/** The beginning of a text, at most so long, and without half an emoji at its end. */
export function cutText(text: string, length: number): string {
  if (text.length <= length) return text;
  let end = 0;
  for (const { 0: character, index } of text.slice(0, length + LONGEST).matchAll(CHARACTER)) {
    if (index + character.length > length) break;
    end = index + character.length;
  }
  return text.slice(0, end);
}

/** The same, and says so where something is missing. */
export const shorten = (text: string, length: number): string =>
  text.length > length ? `${cutText(text, length)}…` : text;
