/**
 * Decides whether a question may be sent to a cloud service. It may not if it contains a recovery phrase, most of one, or a private key.
 */

const RECOVERY_PHRASE_WORD_COUNT = 12;
/**
 * Twelve words also count as a recovery phrase if up to this many of them are not in the list of recovery words, because people may have
 * mistyped them. The correct words would be enough to guess the phrase.
 */
const MAX_TYPOS_IN_DETECTED_RECOVERY_PHRASE = 2;
/**
 * A question with this many recovery words in a row stays on the device, because they make the rest of the phrase easy to guess. Ordinary
 * sentences have fewer, if the common words below are not counted.
 */
const MIN_RECOVERY_WORDS_THAT_KEEP_QUESTION_ON_DEVICE = 8;

/**
 * Words that occur in any sentence, or that people write between recovery words ("the first word is ..."). The search for a part of a
 * recovery phrase skips them.
 */
const COMMON_WORDS_SKIPPED_BETWEEN_RECOVERY_WORDS = new Set([
  ...['the', 'and', 'but', 'for', 'with', 'are', 'was', 'not', 'that', 'this', 'what', 'when', 'then', 'next', 'last'],
  ...['you', 'your', 'can', 'will', 'have', 'all', 'word', 'number', 'first', 'second', 'third', 'fourth', 'fifth'],
  ...['sixth', 'seventh', 'eighth', 'ninth', 'tenth', 'eleventh', 'twelfth', 'one', 'two', 'three', 'four', 'five'],
  ...['six', 'seven', 'eight', 'nine', 'ten', 'eleven', 'twelve'],
]);

export async function mayLeaveDevice(question: string): Promise<boolean> {
  const text = question.normalize('NFKC').toLowerCase();
  if (/[0-9a-f]{64}/.test(text.replace(/[\s:,-]/g, ''))) return false;
  const words = text.match(/[a-z]+/g) ?? [];
  if (words.length < MIN_RECOVERY_WORDS_THAT_KEEP_QUESTION_ON_DEVICE) return true;
  // Without the list of recovery words, the question cannot be checked, so it is not sent to a cloud service.
  const list = await import('@scure/bip39/wordlists/english.js').catch(() => null);
  if (!list) return false;
  const known = new Set(list.wordlist);
  /** Whether `row` contains `length` words in sequence of which at most `mostUnknown` are not recovery words. */
  const hasSequence = (row: readonly string[], length: number, mostUnknown: number) =>
    row.some((_, end) => {
      const part = row.slice(Math.max(0, end - length + 1), end + 1);
      return part.length === length && part.filter((word) => !known.has(word)).length <= mostUnknown;
    });
  const telling = words.filter((word) => word.length > 2 && !COMMON_WORDS_SKIPPED_BETWEEN_RECOVERY_WORDS.has(word));
  return (
    !hasSequence(words, RECOVERY_PHRASE_WORD_COUNT, MAX_TYPOS_IN_DETECTED_RECOVERY_PHRASE) &&
    !hasSequence(telling, MIN_RECOVERY_WORDS_THAT_KEEP_QUESTION_ON_DEVICE, 0)
  );
}
