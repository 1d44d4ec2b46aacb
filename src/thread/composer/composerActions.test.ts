/*
 * Runs sample texts through both helpers: a final "@" opens the list unless a visible ASCII
 * character precedes it, and picking a name replaces that "@" instead of adding a second one.
 */
import { expect, test } from 'vitest';
import { asksForMention, withMention } from './composerActions';

test.each<[text: string, asks: boolean, picked: string]>([
  ['@', true, '@Bea '],
  ['hi @', true, 'hi @Bea '],
  ['hi\n@', true, 'hi\n@Bea '],
  ['mail@', false, 'mail @Bea '],
  ['好的@', true, '好的 @Bea '],
  ['好的，@', true, '好的， @Bea '],
  ['hi', false, 'hi @Bea '],
  ['', false, '@Bea '],
])(
  'after the text "%s", the list of members opens only if a mention can begin there, and the chosen name is added',
  (text, asks, picked) => {
    expect([asksForMention(text), withMention(text, 'Bea')]).toEqual([asks, picked]);
  },
);
