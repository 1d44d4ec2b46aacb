import { expect, test } from 'vitest';
import { BEA, CAL, ME, person } from '../testing/fixtures';
import { mentionCandidates, mentionedDids } from './mentions';

test.each<[text: string, called: string[]]>([
  ['@Bea, tea?', [BEA]],
  ['@the miser, tea?', [BEA]],
  ['@Cal and @Bea', [BEA, CAL]],
  ['@all tea?', [BEA, CAL]],
  ['Bea likes tea', []],
])('%j calls people by the name that they gave, or by that which the user has for them', (text, called) => {
  const contacts = [person(BEA, 'Bea', { remark: 'the miser' }), person(CAL, '~Cal')];
  expect(mentionedDids(text, mentionCandidates([ME, BEA, CAL], ME, contacts))).toEqual(called);
});
