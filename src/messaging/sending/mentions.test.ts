import { expect, test } from 'vitest';
import { BEA, CAL, ME, person } from '../testing/fixtures';
import { mentionCandidates, mentionedDids } from './mentions';

const [DAN, EVE] = ['d', 'e'].map((digit) => `did:quor:${digit.repeat(32)}`) as [string, string];

test.each<[text: string, called: string[]]>([
  ['@Bea, tea?', [BEA]],
  ['@the miser, tea?', [BEA]],
  ['@Cal and @Bea', [BEA, CAL]],
  ['@all tea?', [BEA, CAL, DAN, EVE]],
  ['Bea likes tea', []],
  ['@Beatrice, tea?', [DAN]],
  ['@Beatrice and @Bea, tea?', [BEA, DAN]],
  ['@All Stars, tea?', [EVE]],
])('the text %j mentions people by the name that they gave themselves, or that the user gave them', (text, called) => {
  const contacts = [
    person(BEA, 'Bea', { remark: 'the miser' }),
    person(CAL, '~Cal'),
    person(DAN, 'Beatrice'),
    person(EVE, 'All Stars'),
  ];
  expect(mentionedDids(text, mentionCandidates([ME, BEA, CAL, DAN, EVE], ME, contacts))).toEqual(called);
});
