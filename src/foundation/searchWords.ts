/** What is searched for: words in any order, which may also be parts of words. Chinese has no spaces, so there a word is what stands between two. */
export const searchWords = (query: string): string[] => [...new Set(query.toLowerCase().split(/\s+/).filter(Boolean))];

/** `lowerCase` is the text that is searched. */
export const holdsWords = (lowerCase: string, words: readonly string[]): boolean =>
  words.every((word) => lowerCase.includes(word));
