import { expect, test } from 'vitest';
import { charactersOf, shorten } from './characters';

test('text is split into the same characters as by `Intl.Segmenter`', () => {
  const texts = [
    'Ça',
    'e\u0301a',
    '你好',
    '👍🏽👨‍👩‍👧‍👦 🇨🇳🇩🇪',
    '1️⃣2',
    '❤️‍🔥',
    '🏴󠁧󠁢󠁥󠁮󠁧󠁿x',
    '한글',
    '한글'.normalize('NFD'),
    'नमस्ते',
    'ก็',
    '',
  ];
  const segments = new Intl.Segmenter();
  for (const text of texts)
    expect(charactersOf(text)).toEqual([...segments.segment(text)].map(({ segment }) => segment));
});

test('shortened text never ends in the middle of an emoji', () => {
  const cut = (text: string) => [1, 2, 5, 6].map((length) => shorten(text, length));
  expect(cut('a👍🏽b')).toEqual(['a…', 'a…', 'a👍🏽…', 'a👍🏽b']);
  expect(cut('a😀b')).toEqual(['a…', 'a…', 'a😀b', 'a😀b']);
});
