/** Whether a question may go to a cloud service: one that holds the words or the key of an account never does. */

const PHRASE = 12;
/**
 * A row may have so many unknown words and still be a phrase. Whoever asks why theirs is refused may have mistyped it,
 * and the rest would give it away.
 */
const MOST_MISTYPED = 2;
/** So much of a phrase makes the rest easy to guess. Sentences have fewer in a row, but for the words below. */
const MUCH = 8;

/** What stands in any sentence, and between the words of a phrase where somebody counts them up. */
const BETWEEN = new Set([
  ...['the', 'and', 'but', 'for', 'with', 'are', 'was', 'not', 'that', 'this', 'what', 'when', 'then', 'next', 'last'],
  ...['you', 'your', 'can', 'will', 'have', 'all', 'word', 'number', 'first', 'second', 'third', 'fourth', 'fifth'],
  ...['sixth', 'seventh', 'eighth', 'ninth', 'tenth', 'eleventh', 'twelfth', 'one', 'two', 'three', 'four', 'five'],
  ...['six', 'seven', 'eight', 'nine', 'ten', 'eleven', 'twelve'],
]);

export async function mayLeaveDevice(question: string): Promise<boolean> {
  const text = question.normalize('NFKC').toLowerCase();
  if (/[0-9a-f]{64}/.test(text.replace(/[\s:,-]/g, ''))) return false;
  const words = text.match(/[a-z]+/g) ?? [];
  if (words.length < MUCH) return true;
  // Without the list nobody can tell: the question stays here.
  const list = await import('@scure/bip39/wordlists/english.js').catch(() => null);
  if (!list) return false;
  const known = new Set(list.wordlist);
  /** Whether so many stand in a row, all but a few of them known. */
  const hasRow = (row: readonly string[], length: number, mostUnknown: number) =>
    row.some((_, end) => {
      const part = row.slice(Math.max(0, end - length + 1), end + 1);
      return part.length === length && part.filter((word) => !known.has(word)).length <= mostUnknown;
    });
  const telling = words.filter((word) => word.length > 2 && !BETWEEN.has(word));
  return !hasRow(words, PHRASE, MOST_MISTYPED) && !hasRow(telling, MUCH, 0);
}
