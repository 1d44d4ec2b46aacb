/** Finds friends whose names look the same, because anybody can use another person's name. */
import { sameDid } from '../../foundation/did';
import { contactDisplayName, isDefaultNickname } from '../../foundation/displayNames';
import type { Did } from '../../foundation/records';
import { selectFriends } from './selectFriends';

/** Letters of other scripts, digits and signs that look like Latin letters, some of them only as capitals. */
const LOOKALIKE_LETTERS = {
  ...{ a: 'аα', b: 'вβ', c: 'сϲ', d: 'ԁ', e: 'еε', g: 'ɡ', h: 'һн', i: 'іιl1|', j: 'ј', k: 'кκ', m: 'мμ', n: 'ոη' },
  ...{ o: 'оο0', p: 'рρ', s: 'ѕ', t: 'тτ', u: 'υս', v: 'νѵ', w: 'ԝ', x: 'хχ', y: 'уγ', z: 'ζ' },
};
const latin = new Map(
  Object.entries(LOOKALIKE_LETTERS).flatMap(([letter, like]) => [...like].map((one) => [one, letter])),
);

/** Replaces letters that look alike by the same Latin letter, so that all names that look alike have the same result. */
const looksOf = (name: string): string =>
  [
    ...name
      .normalize('NFKD')
      .toLowerCase()
      .replace(/[\p{M}\p{DI}\s~]/gu, ''),
  ]
    .map((sign) => latin.get(sign) ?? sign)
    .join('');

type People = Parameters<typeof selectFriends>[0];

/** Whether this person's name looks like that of another friend or of the user. */
export function hasNamesake(people: People, did: Did, name: string): boolean {
  if (isDefaultNickname(name)) return false;
  const looks = looksOf(name);
  if (looksOf(people.myIdentity?.nickname ?? '') === looks) return true;
  return selectFriends(people).some(
    (friend) => !sameDid(friend.did, did) && looksOf(contactDisplayName(friend)) === looks,
  );
}
