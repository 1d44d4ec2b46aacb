import { expect, test } from 'vitest';
import { charactersOf } from './characters';

test('a text is taken apart as browsers do it that can', () => {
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
