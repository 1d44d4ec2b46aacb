/** Friends whom nobody can tell apart by their names: anybody may call themselves like somebody else. */
import { sameDid } from '../../foundation/did';
import { contactDisplayName, isDefaultNickname } from '../../foundation/displayNames';
import type { Did } from '../../foundation/records';
import { selectFriends } from './selectFriends';

/** Greek and Cyrillic letters, and digits, that pass for Latin ones, be it only as capitals. */
const LOOKALIKES = {
  ...{ a: 'аα', b: 'вβ', c: 'сϲ', d: 'ԁ', e: 'еε', g: 'ɡ', h: 'һн', i: 'іιl1|', j: 'ј', k: 'кκ', m: 'мμ', n: 'ոη' },
  ...{ o: 'оο0', p: 'рρ', s: 'ѕ', t: 'тτ', u: 'υս', v: 'νѵ', w: 'ԝ', x: 'хχ', y: 'уγ', z: 'ζ' },
};
const latin = new Map(Object.entries(LOOKALIKES).flatMap(([letter, like]) => [...like].map((one) => [one, letter])));

/** The same for all names that look alike. */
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

/** Whether the name under which the user sees this person could as well be that of another friend, or the user's own. */
export function hasNamesake(people: People, did: Did, name: string): boolean {
  if (isDefaultNickname(name)) return false;
  const looks = looksOf(name);
  if (looksOf(people.myIdentity?.nickname ?? '') === looks) return true;
  return selectFriends(people).some(
    (friend) => !sameDid(friend.did, did) && looksOf(contactDisplayName(friend)) === looks,
  );
}
