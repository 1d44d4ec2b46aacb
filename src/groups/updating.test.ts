/** What becomes of groups when apps are updated, one after the other. */
import { expect, test } from 'vitest';
import { eventually, foundAndSeen, groupOf, peopleInGroups, seesGroup, texts, write } from './testing/people';

const people = peopleInGroups();

test('a log that was read by other rules is read again, and shown as before until then', async () => {
  const [ann, bob] = await people.friends('Ann', 'Bob');
  const lab = await foundAndSeen(ann, 'Lab', [bob]);
  await ann.services.groupActions.handleUpdateGroupNotice(lab, 'Bring tea');
  await seesGroup(bob, lab, { notice: 'Bring tea' });
  bob.close();
  await bob.disk.app.update(`halvex_groups_v1:${lab}`, (stored) => {
    const { log, ...entry } = stored as { log: { record: object } };
    return { ...entry, log: { ...log, rules: 0, record: { ...log.record, name: 'Laboratory', notice: undefined } } };
  });

  const updated = await people.start('Bob', { disk: bob.disk });
  expect(groupOf(updated, lab)).toMatchObject({ name: 'Laboratory' });
  await updated.connect();
  await seesGroup(updated, lab, { name: 'Lab', notice: 'Bring tea' });
  expect(groupOf(updated, lab)?.split).toBeUndefined();
  await write(updated, lab, 'as ever');
  await eventually(() => expect(texts(ann, lab)).toEqual(['as ever']));
});
