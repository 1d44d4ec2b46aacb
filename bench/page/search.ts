/** Runs in a browser page: searches a long history. */
import type { ChatMessage, Conversations } from '../../src/foundation/records';
import { GlobalSearch } from '../../src/messaging/search/GlobalSearch';
import { encodeRichMessage } from '../../src/protocol/messageEnvelope';

/**
 * Generates English and Chinese messages, keeps them in memory and searches them with
 * GlobalSearch. Before fill() runs, a search sees no conversations. All texts draw from one shared
 * seed, so one more or one fewer draw anywhere changes every text after it, and results are then
 * no longer comparable with earlier runs.
 */
const TIMESTAMP_ID_OF_FIRST_TEST_MESSAGE = 1_767_254_400_000;
const MAX_RESULTS_PER_MEASURED_SEARCH = 60;
const WORDS_FOR_RANDOM_ENGLISH_MESSAGES =
  'the invoice is on kitchen table shall we meet at station tomorrow morning around ten please bring umbrella and map'.split(
    ' ',
  );
const CHARACTERS_FOR_RANDOM_CHINESE_MESSAGES =
  '发票在厨房桌上明天早上十点我们车站见面请带雨伞和地图今天界面很好看全世都知道';

/** A random generator with a fixed seed, so that every run searches the same messages. */
let seed = 7;
const below = (count: number) => {
  // The product stays below 2 to the power of 53, so it is exact. The first call turns 7 into
  // 337,897, and below(12) then returns 1.
  seed = (seed * 48_271) % 2_147_483_647;
  return seed % count;
};
const pick = (from: ArrayLike<string>, count: number, between: string) =>
  Array.from({ length: count }, () => from[below(from.length)]).join(between);

function textOf(id: number): string {
  const body =
    id % 2
      ? pick(WORDS_FOR_RANDOM_ENGLISH_MESSAGES, 6 + below(12), ' ')
      : pick(CHARACTERS_FOR_RANDOM_CHINESE_MESSAGES, 8 + below(24), '');
  // The ids from fill() are even in even chats, which makes those chats Chinese and the odd ones
  // English. With 100 chats, only chat 0 has ids divisible by 900, so every third message there
  // ends with this word.
  return encodeRichMessage({ id, body: id % 900 ? body : `${body}世界` });
}

const message = (id: number): ChatMessage => ({
  ...{ id, sender: 'Bea', senderDid: 'did:quor:0', text: textOf(id), time: '08:00', isSelf: false },
});

let conversations: Conversations = {};

const page = {
  fill(chats: number, messages: number): void {
    const thread = (chat: number) =>
      Array.from({ length: messages }, (_, i) => message(TIMESTAMP_ID_OF_FIRST_TEST_MESSAGE + i * 60_000 + chat));
    conversations = Object.fromEntries(Array.from({ length: chats }, (_, chat) => [`did:quor:${chat}`, thread(chat)]));
  },
  search: (query: string) => GlobalSearch.search(conversations, [], { query, limit: MAX_RESULTS_PER_MEASURED_SEARCH }),
};
export type SearchBenchPage = typeof page;
Object.assign(globalThis, { searchBench: page });
