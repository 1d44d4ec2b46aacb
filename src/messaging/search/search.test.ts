/*
 * Runs whole searches over small made-up conversations and checks which messages come back, in
 * what order and with what counts; categories, the search for people and the marking of matches
 * are tested directly. Message ids are times counted from `T`, so an expected order can be read
 * from the offsets. `GlobalSearch` reads the index through a cache that outlives a single search,
 * which the test of unsent and edited messages relies on.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { highlightSegments } from '../../foundation/highlightSegments';
import type { ChatMessage, Conversations } from '../../foundation/records';
import { setLocale } from '../../foundation/translate';
import { encodeTypingControl } from '../../protocol/controlMessage';
import { encodeRichMessage } from '../../protocol/messageEnvelope';
import { BEA, CAL, GROUP_DID, message, person, T } from '../testing/fixtures';
import { GlobalSearch, type GlobalSearchResult, type SearchQuery } from './GlobalSearch';
import { searchCategoryOf } from './searchText';

beforeEach(() => setLocale('en'));

/**
 * Without a signal the search cannot be aborted, so the result is never undefined here.
 */
const find = async (conversations: Conversations, query: SearchQuery) =>
  (await GlobalSearch.search(conversations, contacts, query))!;

const media = (mime: string, name: string) =>
  JSON.stringify({ type: 'media_v1', cid: 'c', key: 'k', iv: 'i', mime, name });
const contacts = [
  person(BEA, 'Beatrix', { remark: 'Bee' }),
  person(CAL, 'Cal'),
  person(GROUP_DID, 'Bee keepers', { isGroup: true }),
];

// Some rows fit two categories and pin which rule wins: `notes.PDF` comes with a link, but the
// file pattern is tried before the link pattern. For attachments the MIME type decides, not the
// name.
test.each([
  ['hello', 'all'],
  ['see www.example.com', 'link'],
  ['notes.PDF is here https://a.b', 'file'],
  ['[Red packet] 5', 'transfer'],
  ['[语音 3秒]', 'audio'],
  [encodeRichMessage({ body: media('video/mp4', 'v.mp4'), id: T }), 'media'],
  [media('audio/webm', ''), 'audio'],
  [media('text/plain', 'https.txt'), 'file'],
])('a message "%s" is found in the search category "%s"', (text, category) => {
  expect(searchCategoryOf(message(T, text))).toBe(category);
});

test('people are found by name, short code, and the user’s own name for them', () => {
  const names = (query: string, limit?: number) =>
    GlobalSearch.searchContacts(contacts, query, limit).map(({ name }) => name);
  expect(names(' BEE ')).toEqual(['Beatrix', 'Bee keepers']);
  expect(names('bee', 1)).toEqual(['Beatrix']);
  expect(names('trix')).toEqual(['Beatrix']);
  expect(names('cccc')).toEqual(['Cal']);
  expect(names(' ')).toEqual([]);
});

test('messages are found in all conversations, newest first, and all hits are counted', async () => {
  const old = Array.from({ length: 100 }, (_, i) => message(T + i, `tea ${i}`));
  const conversations = {
    [BEA]: [...old, message(T + 100, encodeTypingControl(true)), message(T + 101, 'tea', { isSystem: true })],
    [CAL]: [message(T + 50.5, 'Tea? https://tea.example'), message(T + 200, 'coffee')],
    'did:quor:agent:x': [message(T, 'tea')],
  };
  const search = (more: object) => find(conversations, { query: 'tea', limit: 60, ...more });
  const found = await search({});
  expect(found.messages).toHaveLength(60);
  // Hits 0 to 48 are T + 99 down to T + 51, so the message of the other conversation at T + 50.5
  // must be number 49. This shows that hits are merged by time, not listed per conversation.
  expect(found.messages.map(({ message }) => message.id).slice(48, 51)).toEqual([T + 51, T + 50.5, T + 50]);
  expect(found).toMatchObject({ totalMessagesMatched: 101, categoryCounts: { all: 101, link: 1, file: 0 } });
  const links = await search({ category: 'link' });
  expect(links.messages).toMatchObject([{ did: CAL, contact: { name: 'Cal' }, category: 'link' }]);
  // Hits are counted before the chosen category filters them, so the total stays 101.
  expect(links.categoryCounts.all).toBe(101);
  expect((await search({ timeRange: 'week' })).totalMessagesMatched).toBe(0);
});

test('messages are found by their words in any order, and those that contain the query as typed come first', async () => {
  const conversations = {
    [BEA]: [
      message(T, 'A table invoice'),
      message(T + 1, 'The invoice is on the kitchen table'),
      message(T + 2, '发票在厨房桌上'),
      message(T + 3, '界面很好，全世都看'),
    ],
    [CAL]: [
      message(T + 4, 'No table, no INVOICE'),
      message(T + 5, 'invoice'),
      message(T + 6, 'Bye bye'),
      message(T + 7, 'bye'),
    ],
  };
  const found = async (query: string, limit?: number) =>
    (await find(conversations, { query, limit })).messages.map(({ message }) => message.id - T);
  // Only message 0 has the words side by side in this order, so it leads although it is the
  // oldest. Messages 4 and 1 follow, newest first.
  expect(await found('table invoice')).toEqual([0, 4, 1]);
  expect(await found('table invoice', 2)).toEqual([0, 4]);
  expect(await found(' 厨房　发票 ')).toEqual([2]);
  expect(await found('票据')).toEqual([]);
  // The repeated word is searched once, so 7 is found too, but 6 contains the whole query and
  // precedes the newer 7.
  expect(await found('bye bye')).toEqual([6, 7]);
  // The message that contains both characters of the query, but not next to each other, is not found.
  expect(await found('世界')).toEqual([]);
  const marked = highlightSegments('The invoice is on the kitchen table', 'table  Invoice').filter((s) => s.isMatch);
  expect(marked.map(({ text }) => text)).toEqual(['invoice', 'table']);
});

test('unsent and edited messages are not found by their former text', async () => {
  const [before, other] = [message(T, 'a secret'), message(T + 1, 'hello')];
  const search = async (messages: ChatMessage[]) =>
    (await find({ [BEA]: messages }, { query: 'secret' })).messages.length;
  expect(await search([before, other])).toBe(1);
  // The index keeps a block under its first message object. The changed message is a new object,
  // so the block made from "a secret" is not used again.
  expect(await search([{ ...before, text: '', recalled: true }, other])).toBe(0);
  expect(await search([{ ...before, text: 'nothing' }, other])).toBe(0);
});

test('a long history is searched from its end without blocking the page, and an aborted search stops', async () => {
  const thread = (from: number) => Array.from({ length: 60_000 }, (_, i) => message(from + i * 2, `tea ${i}`));
  const conversations = { [BEA]: thread(T), [CAL]: thread(T + 1) };
  const parts: GlobalSearchResult[] = [];
  // A simulated clock, so that the speed of this machine does not matter.
  let ms = 0;
  // Each reading adds 5 ms, so the search pauses after every second block of 250 messages. An
  // intermediate result follows once more than 150 ms have passed, first at the 11th pause.
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => {
    ms += 5;
    return ms;
  });
  onTestFinished(() => clock.mockRestore());
  let turns = 0;
  // This timer can fire only while the search pauses, so `turns` shows that the page would get its
  // turn.
  const timer = setInterval(() => turns++);
  const whole = await GlobalSearch.search(
    conversations,
    contacts,
    { query: 'tea' },
    { onPart: (part) => parts.push(part) },
  );
  clearInterval(timer);
  expect(turns).toBeGreaterThan(3);
  expect(whole).toMatchObject({ isWhole: true, totalMessagesMatched: 120_000 });
  // The newest blocks are read first, so an early part already holds the final 80 hits.
  expect(parts).toContainEqual(expect.objectContaining({ isWhole: false, messages: whole!.messages }));

  const ended = new AbortController();
  const search = GlobalSearch.search(conversations, contacts, { query: 'a' }, { signal: ended.signal });
  // By now the search has run up to its first pause, after which it looks at the signal.
  ended.abort();
  expect(await search).toBeUndefined();
});

test('a long search hit is shortened around the first match', () => {
  const text = `${'a'.repeat(100)}Tea and TEA${'b'.repeat(100)}`;
  const segments = highlightSegments(text, 'tea');
  // The match begins at 100; the excerpt starts 20 characters earlier and is 70 long.
  expect(segments.map((segment) => segment.text).join('')).toBe(`…${text.slice(80, 150)}…`);
  expect(segments.filter((segment) => segment.isMatch).map((segment) => segment.text)).toEqual(['Tea', 'TEA']);
  const excerpt = (text: string) =>
    highlightSegments(text, 'tea')
      .map((segment) => segment.text)
      .join('');
  // Twenty characters before "tea" is index 15, inside "in", so the excerpt begins at the next
  // word.
  expect(excerpt('We could meet in the kitchen, with tea')).toBe('…the kitchen, with tea');
  // The only space is right before the match, so moving on to the next word would leave no
  // context.
  expect(excerpt('明天下午我们在学校旁边的那家新开的小店里一起喝 tea')).toBe(
    '…我们在学校旁边的那家新开的小店里一起喝 tea',
  );
  expect(excerpt(`${'😀'.repeat(20)}, tea`)).toBe(`…${'😀'.repeat(9)}, tea`);
  expect(highlightSegments('a (b) c', '(B)')).toEqual([
    { text: 'a ', isMatch: false },
    { text: '(b)', isMatch: true },
    { text: ' c', isMatch: false },
  ]);
  expect(highlightSegments('x'.repeat(80), 'tea')).toEqual([{ text: `${'x'.repeat(70)}…`, isMatch: false }]);
});
