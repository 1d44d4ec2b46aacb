/**
 * What readers take for one character, however many units it has: a letter with its accents, a flag, an emoji joined of several.
 * Firefox can tell by itself only from version 125 on.
 */
const CHARACTER =
  /\p{RI}{2}|.(?:[\u094d\u09cd\u0acd\u0b4d\u0c4d\u0d4d]\p{L}|\p{M}|\p{EMod}|[\u1160-\u11ff\u{e0020}-\u{e007f}]|\u200d\p{ExtPict})*/gsu;

export const charactersOf = (text: string): string[] => text.match(CHARACTER) ?? [];
