/** Finds the web addresses in a text. Anything but http and https stays text. */
import { shorten } from '../../foundation/characters';

/** Chinese needs no blank after an address: its punctuation ends one, too. */
const URL_PATTERN = /https?:\/\/[^\s<>"'`，。；：！？、（）《》「」【】“”‘’…]+/gi;

/** What a sentence puts after an address. */
export function stripTrailingPunctuation(link: string): string {
  // By a pattern thousands of commas would take thousands of times as long.
  let end = link.length;
  while (end && '),.;!?'.includes(link[end - 1]!)) end--;
  return link.slice(0, end);
}

export function normalizeHttpUrl(match: string): string | null {
  try {
    const { protocol, href } = new URL(stripTrailingPunctuation(match));
    return protocol === 'http:' || protocol === 'https:' ? href : null;
  } catch {
    return null;
  }
}

export function firstHttpLink(text: string): string | null {
  const match = text.match(URL_PATTERN)?.[0];
  return match ? normalizeHttpUrl(match) : null;
}

/** Scripts that read from left to right and look like nothing but letters. */
const READABLE = /^[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Hang}\p{sc=Latn}\p{sc=Cyrl}\p{sc=Grek}]+$/u;

/** Only the eye reads this: "%E4%BB%8A" is one Chinese character. */
const readablePath = (path: string): string =>
  path.replace(/(?:%[89A-F][\dA-F])+/g, (encoded) => {
    try {
      const text = decodeURIComponent(encoded);
      return READABLE.test(text) ? text : encoded;
    } catch {
      return encoded;
    }
  });

/** The site stays as it is, or one could pass for another. */
export const readableLink = (link: string): string =>
  link.replace(/^(https?:\/\/[^/]*)(.*)$/, (_, site: string, path: string) => site + readablePath(path));

const MAX_PATH_LENGTH = 48;

/**
 * The card below a message shows a link like this: the site stands out, so that nobody is led astray by a long address.
 */
export function linkDisplayParts(link: string): { host: string; path: string } {
  try {
    const { host, pathname, search } = new URL(link);
    const path = readablePath(pathname + search) || '/';
    return { host, path: shorten(path, MAX_PATH_LENGTH) };
  } catch {
    return { host: link, path: '' };
  }
}

export type LinkToken = { type: 'text' | 'link'; value: string };

export function splitLinks(text: string): LinkToken[] {
  const tokens: LinkToken[] = [];
  const add = (type: LinkToken['type'], value: string) => value && tokens.push({ type, value });
  let end = 0;
  for (const { 0: match, index } of text.matchAll(URL_PATTERN)) {
    add('text', text.slice(end, index));
    const url = normalizeHttpUrl(match);
    const link = url ? stripTrailingPunctuation(match) : '';
    add('link', url ?? '');
    add('text', match.slice(link.length));
    end = index + match.length;
  }
  add('text', text.slice(end));
  return tokens.length ? tokens : [{ type: 'text', value: text }];
}
