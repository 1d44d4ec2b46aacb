/** The words of a search. They are found in any order and also inside of longer words, because Chinese has no spaces between words. */
export const searchWords = (query: string): string[] => [...new Set(query.toLowerCase().split(/\s+/).filter(Boolean))];

/** Whether a text has all words of a search. `lowerCase` is the text in lower case. */
export const holdsWords = (lowerCase: string, words: readonly string[]): boolean =>
  words.every((word) => lowerCase.includes(word));
