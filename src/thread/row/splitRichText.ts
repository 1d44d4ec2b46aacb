/** Splits the text of a message into plain text, links, mentions and code. HTML in a message is always shown as plain text. */
import { charactersOf } from '../../foundation/characters';
import { didShortCode } from '../../foundation/did';
import { displayNickname } from '../../foundation/displayNames';
import type { Identity } from '../../foundation/records';
import { type LinkToken, splitLinks } from './splitLinks';

export type RichToken =
  | LinkToken
  /** `value` is the mentioned name with its "@". */
  | { type: 'mention'; value: string; whom: 'everyone' | 'me' | 'other' }
  | { type: 'code' | 'codeBlock'; value: string };

const EVERYONE_NAMES: readonly string[] = ['所有人', 'all', 'All', 'everyone'];

export type MentionRules = { readonly pattern: RegExp | null; myNames: readonly string[] };

const escapePattern = (name: string) => name.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');

function patternOf(names: readonly string[]): RegExp | null {
  const filled = [...new Set(names)].filter(Boolean).sort((a, b) => b.length - a.length);
  return filled.length ? new RegExp(`(@(?:${filled.map(escapePattern).join('|')}))`) : null;
}

/**
 * Finds mentions in a text. `names` returns all names that can follow an "@". If several of them match, the longest one counts. A large
 * group has hundreds of names, so `names` is only called for texts that contain an "@".
 */
export function mentionRules(names: () => readonly string[], me: Identity | null, meLabel: string): MentionRules {
  let pattern: RegExp | null | undefined;
  const mine = me
    ? [displayNickname(me.nickname), me.nickname, me.did, didShortCode(me.did).slice(0, 6), meLabel].filter(Boolean)
    : [];
  return {
    get pattern() {
      if (pattern === undefined) pattern = patternOf(names());
      return pattern;
    },
    myNames: mine.map((name) => name.toLowerCase()),
  };
}

function splitMentions(text: string, rules: MentionRules): RichToken[] {
  const { myNames } = rules;
  const pattern = text.includes('@') && rules.pattern;
  if (!pattern) return [{ type: 'text', value: text }];
  // `split` returns plain text and mentions in turn, beginning with plain text.
  return text.split(pattern).flatMap((value, index): RichToken[] => {
    if (index % 2 === 0) return value ? [{ type: 'text', value }] : [];
    const name = value.slice(1);
    const whom = EVERYONE_NAMES.includes(name) ? 'everyone' : myNames.includes(name.toLowerCase()) ? 'me' : 'other';
    return [{ type: 'mention', value, whom }];
  });
}

/** Finds links before mentions, because a link may contain an "@". */
const splitWords = (text: string, rules: MentionRules): RichToken[] =>
  splitLinks(text).flatMap((token): RichToken[] =>
    token.type === 'text' ? splitMentions(token.value, rules) : [token],
  );

/**
 * Finds code: text between triple backquotes, or between single backquotes within one line. A single backquote inside a word is an
 * apostrophe, so the pattern also has to match the character before it. Safari before version 16.4 could not do this by lookbehind.
 */
const CODE_IN_MESSAGE_PATTERN = /```(?:\r?\n)?([\s\S]+?)(?:\r?\n)?```|(^|[^\w`])`([^`\n]+)`(?![\w`])/g;

/**
 * A message is split into at most this many links, mentions and other parts. The rest is shown as plain text, because thousands of elements
 * would slow down the page.
 */
const SHOW_REST_OF_MESSAGE_UNFORMATTED_AFTER_TOKENS = 1_000;

export function splitRichText(text: string, mentions: MentionRules): RichToken[] {
  const tokens: RichToken[] = [];
  let end = 0;
  for (const { 0: match, 1: block, 2: before = '', 3: inline, index } of text.includes('`')
    ? text.matchAll(CODE_IN_MESSAGE_PATTERN)
    : []) {
    const start = index + before.length;
    if (start > end) tokens.push(...splitWords(text.slice(end, start), mentions));
    tokens.push(block === undefined ? { type: 'code', value: inline! } : { type: 'codeBlock', value: block });
    end = index + match.length;
  }
  if (end < text.length || !tokens.length) tokens.push(...splitWords(text.slice(end), mentions));
  const surplus = tokens.splice(SHOW_REST_OF_MESSAGE_UNFORMATTED_AFTER_TOKENS);
  if (surplus.length) tokens.push({ type: 'text', value: surplus.map(({ value }) => value).join('') });
  return tokens;
}

const MAX_EMOJI_IN_MESSAGE_SHOWN_LARGE = 3;
const EMOJI_PATTERN = /\p{Emoji_Presentation}|\uFE0F/u;

/** Whether a text consists only of one to three emoji. Such a message is shown in large letters. */
export function isOnlyEmoji(text: string): boolean {
  // Emoji such as families and regional flags have up to 14 UTF-16 units.
  if (text.length > 14 * MAX_EMOJI_IN_MESSAGE_SHOWN_LARGE || !EMOJI_PATTERN.test(text) || /[\p{L}\p{P}]/u.test(text))
    return false;
  const characters = charactersOf(text).filter((character) => character.trim());
  return (
    characters.length <= MAX_EMOJI_IN_MESSAGE_SHOWN_LARGE &&
    characters.every((character) => EMOJI_PATTERN.test(character))
  );
}
