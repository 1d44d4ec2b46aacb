/** Takes a message's text apart into what is drawn differently. All of it stays text: nothing that a peer wrote is markup. */
import { charactersOf } from '../../foundation/characters';
import { didShortCode } from '../../foundation/did';
import { displayNickname } from '../../foundation/displayNames';
import type { Identity } from '../../foundation/records';
import { type LinkToken, splitLinks } from './splitLinks';

export type RichToken =
  | LinkToken
  /** `value` begins with "@". */
  | { type: 'mention'; value: string; whom: 'everyone' | 'me' | 'other' }
  | { type: 'code' | 'codeBlock'; value: string };

const EVERYONE: readonly string[] = ['所有人', 'all', 'All', 'everyone'];

export type MentionRules = { readonly pattern: RegExp | null; myNames: readonly string[] };

const escapePattern = (name: string) => name.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');

function patternOf(names: readonly string[]): RegExp | null {
  const filled = [...new Set(names)].filter(Boolean).sort((a, b) => b.length - a.length);
  return filled.length ? new RegExp(`(@(?:${filled.map(escapePattern).join('|')}))`) : null;
}

/** `names` may follow an "@". The longest one that fits counts. A large group has hundreds: they wait for the first "@". */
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
  // Every second part is a mention.
  return text.split(pattern).flatMap((value, index): RichToken[] => {
    if (index % 2 === 0) return value ? [{ type: 'text', value }] : [];
    const name = value.slice(1);
    const whom = EVERYONE.includes(name) ? 'everyone' : myNames.includes(name.toLowerCase()) ? 'me' : 'other';
    return [{ type: 'mention', value, whom }];
  });
}

/** A name may stand in an address, which is found first. */
const splitWords = (text: string, rules: MentionRules): RichToken[] =>
  splitLinks(text).flatMap((token): RichToken[] =>
    token.type === 'text' ? splitMentions(token.value, rules) : [token],
  );

/**
 * Between three backquotes, or between two on one line that do not stand inside a word, as apostrophes do: what stands before these
 * is in the match, since Safari cannot look back before version 16.4.
 */
const CODE = /```(?:\r?\n)?([\s\S]+?)(?:\r?\n)?```|(^|[^\w`])`([^`\n]+)`(?![\w`])/g;

/** More than anybody writes. Each is an element of the page, which thousands would hold up. */
const MOST_TOKENS = 1_000;

export function splitRichText(text: string, mentions: MentionRules): RichToken[] {
  const tokens: RichToken[] = [];
  let end = 0;
  for (const { 0: match, 1: block, 2: before = '', 3: inline, index } of text.includes('`')
    ? text.matchAll(CODE)
    : []) {
    const start = index + before.length;
    if (start > end) tokens.push(...splitWords(text.slice(end, start), mentions));
    tokens.push(block === undefined ? { type: 'code', value: inline! } : { type: 'codeBlock', value: block });
    end = index + match.length;
  }
  if (end < text.length || !tokens.length) tokens.push(...splitWords(text.slice(end), mentions));
  const surplus = tokens.splice(MOST_TOKENS);
  if (surplus.length) tokens.push({ type: 'text', value: surplus.map(({ value }) => value).join('') });
  return tokens;
}

const MAX_BIG_EMOJI = 3;
const EMOJI = /\p{Emoji_Presentation}|\uFE0F/u;

/** One to three emoji and nothing else. */
export function isOnlyEmoji(text: string): boolean {
  // The longest emoji, families and flags of regions, have up to 14 units.
  if (text.length > 14 * MAX_BIG_EMOJI || !EMOJI.test(text) || /[\p{L}\p{P}]/u.test(text)) return false;
  const characters = charactersOf(text).filter((character) => character.trim());
  return characters.length <= MAX_BIG_EMOJI && characters.every((character) => EMOJI.test(character));
}
