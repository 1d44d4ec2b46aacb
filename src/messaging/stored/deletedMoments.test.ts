import { expect, test } from 'vitest';
import { createDeletedMoments, deletedName } from './deletedMoments';

const [ann, bob, cal, dan] = ['did:quor:a', 'did:quor:b', 'did:quor:c', 'did:quor:d'] as const;
const many = Array.from({ length: 50 }, (_, i) => `id_${i}`);

test.each([
  ['she deletes many of her own posts', many.map((id) => deletedName(ann, { id, authorDid: cal }))],
  [
    'somebody else says that many of hers are gone from his album',
    many.map((id) => deletedName(ann, { id: 'mom_2', authorDid: dan }, { id, authorDid: cal })),
  ],
])('what Cal has deleted under Bob’s post stays so, though %s', (_, more) => {
  let stored: string | null = null;
  const write = (_: string, text: string) => {
    stored = text;
    return true;
  };
  const deleted = createDeletedMoments({ read: () => stored, write });
  const comment = deletedName(ann, { id: 'mom_1', authorDid: bob }, { id: 'cmt_1', authorDid: cal });
  deleted.add([comment]);
  deleted.add(more);
  expect([...deleted.load().names]).toContain(comment);
});
