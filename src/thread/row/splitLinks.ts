/** Finds the web addresses in a text. Only addresses that begin with http or https become links. */
import { shorten } from '../../foundation/characters';

/** Finds web addresses. In Chinese there are no spaces between words, so Chinese punctuation marks also end an address. */
const URL_PATTERN = /https?:\/\/[^\s<>"'`，。；：！？、（）《》「」【】“”‘’…]+/gi;

/** Removes punctuation marks from the end of a web address, because they belong to the sentence around it. */
export function stripTrailingPunctuation(link: string): string {
  // This is a loop and not a regular expression, which would take very long for a text with thousands of commas.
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

/**
 * Only these letters are decoded when a link is shown: letters of scripts that are written from left to right. Other characters could make
 * a link look like a different one.
 */
const LETTERS_SAFE_IN_LINKS_PATTERN =
  /^[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Hang}\p{sc=Latn}\p{sc=Cyrl}\p{sc=Grek}]+$/u;

/** Decodes letters in the path of a link for display: "%E4%BB%8A" becomes "今". */
const readablePath = (path: string): string =>
  path.replace(/(?:%[89A-F][\dA-F])+/g, (encoded) => {
    try {
      const text = decodeURIComponent(encoded);
      return LETTERS_SAFE_IN_LINKS_PATTERN.test(text) ? text : encoded;
    } catch {
      return encoded;
    }
  });

/**
 * Makes a link readable by decoding the letters in its path. The name of the site is not decoded, because it could then look like the name
 * of another site.
 */
export const readableLink = (link: string): string =>
  link.replace(/^(https?:\/\/[^/]*)(.*)$/, (_, site: string, path: string) => site + readablePath(path));

const MAX_SHOWN_LINK_PATH_LENGTH = 48;

/**
 * Splits a link into site and path for its preview card. The card emphasises the site, so that a long path cannot hide where the link
 * leads.
 */
export function linkDisplayParts(link: string): { host: string; path: string } {
  try {
    const { host, pathname, search } = new URL(link);
    const path = readablePath(pathname + search) || '/';
    return { host, path: shorten(path, MAX_SHOWN_LINK_PATH_LENGTH) };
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
