/*
 * Checks how message texts are split into links, mentions, code and plain text, how links are
 * written for display, and which texts count as large emoji. The tests of whole messages call
 * `splitRichText`, and `show` turns the resulting tokens into one short string that can be
 * compared at a glance. The functions for links and `isOnlyEmoji` are also called directly.
 * `noMentions` is passed wherever names do not matter.
 */
import { expect, test } from 'vitest';
import { setLocale } from '../../foundation/translate';
import { firstHttpLink, linkDisplayParts, readableLink, splitLinks } from './splitLinks';
import { isOnlyEmoji, mentionRules, type RichToken, splitRichText } from './splitRichText';

/**
 * Without names there is no pattern to search for, so an "@" stays plain text.
 */
const noMentions = mentionRules(() => [], null, '');
/**
 * Writes the parts of a text as a string: links as [link], code as <code>, several lines of code as <<code>>, and mentions as {m:@name}.
 * The letter in a mention says who is meant: "e" for everyone, "m" for me, "o" for somebody else.
 */
const show = (tokens: readonly RichToken[]) =>
  tokens
    .map((token) => {
      if (token.type === 'mention') return `{${token.whom[0]}:${token.value}}`;
      return { text: token.value, link: `[${token.value}]`, code: `<${token.value}>`, codeBlock: `<<${token.value}>>` }[
        token.type
      ];
    })
    .join('');

const texts: [text: string, shown: string][] = [
  ['', ''],
  ['see http://a.org/x.', 'see [http://a.org/x].'],
  ['(https://a.org/b?c=d)', '([https://a.org/b?c=d])'],
  [
    '<img src=x onerror=alert(1)> javascript:alert(1) (HTTP://EXAMPLE.com/a).',
    '<img src=x onerror=alert(1)> javascript:alert(1) ([http://example.com/a]).',
  ],
  ['ftp://a.org data:text/html,x //a.org', 'ftp://a.org data:text/html,x //a.org'],
  ['http://', 'http://'],
  ['http://[nowhere and http://a.org', 'http://[nowhere and [http://a.org/]'],
  [`http://a.org/x${','.repeat(9)}`, `[http://a.org/x]${','.repeat(9)}`],
  ['看https://a.org/路，很好', '看[https://a.org/%E8%B7%AF]，很好'],
  ['run `npm i http://a.org`, ok', 'run <npm i http://a.org>, ok'],
  ['```\na\n`b`\n```then', '<<a\n`b`>>then'],
  ['it`s theirs and that`s ours', 'it`s theirs and that`s ours'],
  ['`a` `b`,`c`\n`d` e`f`', '<a> <b>,<c>\n<d> e`f`'],
];

test.each(texts)('the text %j is split into links, code and plain text', (text, shown) => {
  expect(show(splitRichText(text, noMentions))).toBe(shown);
});

test('a mention is the exact name of a member after "@", and the longest name if several match', () => {
  setLocale('en');
  const me = { did: 'did:quor:abcdef0123', nickname: 'Lin', createdAt: 0 };
  const names = ['所有人', 'all', 'All', 'Bea', '', 'Bea (work)', 'a.c', 'Lin'];
  const draw = (text: string) =>
    show(
      splitRichText(
        text,
        mentionRules(() => names, me, 'Me'),
      ),
    );
  expect(draw('@Bea (work) and @Bea, not @bea')).toBe('{o:@Bea (work)} and {o:@Bea}, not @bea');
  expect(draw('@allright @所有人 @Lin @abc @a.c')).toBe('{e:@all}right {e:@所有人} {m:@Lin} @abc {o:@a.c}');
  expect(draw('https://a.org/@all/1, @all')).toBe('[https://a.org/@all/1], {e:@all}');
  expect(show(splitRichText('@all @Bea', noMentions))).toBe('@all @Bea');
});

test('a message with thousands of links is split into at most 1001 parts, so that it does not slow down the page', () => {
  // Each repetition gives four tokens: code, a space, a link and a space. Of these 4,000 tokens
  // the first 1,000 stay, and the other 3,000 are joined into one text.
  const tokens = splitRichText('`a` http://b.c/ '.repeat(1_000), noMentions);
  expect(tokens).toHaveLength(1_001);
  expect(tokens.at(-1)).toMatchObject({ type: 'text' });
});

test('the preview card is for the first link of a message, and shows its site and path separately', () => {
  expect(firstHttpLink('a http://b.org c https://d.org')).toBe('http://b.org/');
  // Only the first match is tried. If it is not a valid address, a valid one after it does not get
  // a card.
  expect(firstHttpLink('http://[ https://d.org')).toBeNull();
  expect(linkDisplayParts('https://a.org:81/')).toEqual({ host: 'a.org:81', path: '/' });
  expect(linkDisplayParts(`https://a.org/${'x'.repeat(60)}`).path).toBe(`/${'x'.repeat(47)}…`);
  expect(splitLinks('')).toEqual([{ type: 'text', value: '' }]);
});

test('a link is shown with decoded letters, except those that could disguise the site', () => {
  // `URL` percent-encodes the letters first, so the test shows that `readableLink` brings them
  // back.
  const shown = (link: string) => readableLink(new URL(link).href);
  expect(shown('https://a.org/今日/é%20b?x=特价%26')).toBe('https://a.org/今日/é%20b?x=特价%26');
  expect(linkDisplayParts('https://a.org/%E4%BB%8A').path).toBe('/今');
  // All of these must stay encoded: the first has its encoded letter before the "@", which is in
  // the part for the site, the next two decode to characters outside the permitted scripts, and
  // the last is an incomplete UTF-8 sequence, for which `decodeURIComponent` throws.
  const misleading = [
    'https://b.org%E4%B8%BFx@a.org/',
    'https://a.org/%E2%80%AEx',
    'https://a.org/%D7%90',
    'https://a.org/%E4',
  ];
  expect(misleading.map(readableLink)).toEqual(misleading);
});

test('a message of one to three emoji is shown large', () => {
  const large = ['❤️', '👍🏽👨‍👩‍👧‍👦 🇨🇳', '1️⃣'];
  // Digits alone are not emoji here, while "1️⃣" above counts because it contains U+FE0F. "©"
  // lacks that character, and "👍." contains punctuation.
  const normal = ['', ' ', '12', '👍👍👍👍', 'ok 👍', '©', '👍.'];
  expect([large.filter(isOnlyEmoji), normal.filter(isOnlyEmoji)]).toEqual([large, []]);
});
