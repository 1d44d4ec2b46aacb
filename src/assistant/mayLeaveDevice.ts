/** Whether a question may go to a cloud service: one that holds the words or the key of an account never does. */

const ROW = 12;

export async function mayLeaveDevice(question: string): Promise<boolean> {
  const text = question.normalize('NFKC').toLowerCase();
  if (/[0-9a-f]{64}/.test(text.replace(/[\s:,-]/g, ''))) return false;
  const words = text.match(/[a-z]+/g) ?? [];
  if (words.length < ROW) return true;
  // Without the list nobody can tell: the question stays here.
  const list = await import('@scure/bip39/wordlists/english.js').catch(() => null);
  if (!list) return false;
  const known = new Set(list.wordlist);
  let row = 0;
  return !words.some((word) => {
    row = known.has(word) ? row + 1 : 0;
    return row === ROW;
  });
}
