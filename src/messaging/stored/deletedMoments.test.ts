import { expect, test } from 'vitest';
import { createDeletedMoments, deletedName } from './deletedMoments';

const [ann, bob, cal, dan] = ['did:quor:a', 'did:quor:b', 'did:quor:c', 'did:quor:d'] as const;
const many = Array.from({ length: 50 }, (_, i) => `id_${i}`);

const underBob = deletedName(ann, { id: 'mom_1', authorDid: bob }, { id: 'cmt_1', authorDid: cal });
const people = Array.from({ length: 700 }, (_, i) => `did:quor:${i}`);

test.each<[what: string, that: string, name: string, more: string[]]>([
  [
    'a deleted comment',
    'its writer deletes many of their own posts',
    underBob,
    many.map((id) => deletedName(ann, { id, authorDid: cal })),
  ],
  [
    'a deleted comment',
    'another friend reports many deleted comments of the same writer',
    underBob,
    many.map((id) => deletedName(ann, { id: 'mom_2', authorDid: dan }, { id, authorDid: cal })),
  ],
  [
    'a deleted post of the user',
    'hundreds of friends delete their likes under a later post',
    deletedName(ann, { id: 'mom_1', authorDid: ann }),
    people.map((did) => deletedName(ann, { id: 'mom_2', authorDid: ann }, { id: 'like_1', authorDid: did })),
  ],
])('what was deleted in Moments stays deleted: %s does not come back, although %s', (_what, _that, name, more) => {
  let stored: string | null = null;
  const write = (_: string, text: string) => {
    stored = text;
    return true;
  };
  const deleted = createDeletedMoments({ read: () => stored, write });
  deleted.add([name]);
  deleted.add(more);
  expect([...deleted.load().names]).toContain(name);
  expect(deleted.load().names.size).toBeLessThan(400);
});
