/** Whether a question may go to a cloud service: one that holds the words or the key of an account never does. */

const ROW = 12;
/**
 * A row may have so many unknown words and still be a phrase. Whoever asks why theirs is refused may have mistyped it,
 * and the rest would give it away.
 */
const MOST_MISTYPED = 2;

export async function mayLeaveDevice(question: string): Promise<boolean> {
  const text = question.normalize('NFKC').toLowerCase();
  if (/[0-9a-f]{64}/.test(text.replace(/[\s:,-]/g, ''))) return false;
  const words = text.match(/[a-z]+/g) ?? [];
  if (words.length < ROW) return true;
  // Without the list nobody can tell: the question stays here.
  const list = await import('@scure/bip39/wordlists/english.js').catch(() => null);
  if (!list) return false;
  const known = new Set(list.wordlist);
  const isUnknown = words.map((word) => !known.has(word));
  return !words.some((_, end) => end >= ROW - 1 && isPhrase(isUnknown.slice(end - ROW + 1, end + 1)));
}

const isPhrase = (isUnknown: readonly boolean[]) => isUnknown.filter(Boolean).length <= MOST_MISTYPED;
