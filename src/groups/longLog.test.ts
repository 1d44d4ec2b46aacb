/** A stranger adds the user to a group whose log is longer than any honest one. */
import { expect, test } from 'vitest';
import { readOnlyReasonOf } from '../messaging/conversationKind';
import { person } from '../messaging/testing/fixtures';
import { signChange } from './testing/attack';
import { createGroup, eventually, groupOf, peopleInGroups, seesGroup } from './testing/people';

const people = peopleInGroups({ groupChanges: 1e9 });

test("the user is asked before the very long log of a stranger's group is loaded completely", async () => {
  const [ann, bob, eve] = await Promise.all(['Ann', 'Bob', 'Eve'].map((name) => people.start(name)));
  for (const one of [ann, bob, eve]) await one!.connect();
  eve!.store.set('contacts', [person(ann!.did, 'Ann'), person(bob!.did, 'Bob')]);
  const lab = await createGroup(eve!, 'Lab', []);
  await eventually(() => expect(eve!.services.groupLogs.seqOf(lab)).toBe(1));
  const junk = 'x'.repeat(60_000);
  for (let i = 2; i <= 120; i++) await signChange(eve!, lab, { kind: 'rename', name: `Lab ${i}`, junk } as never, i);
  await eventually(() => expect(eve!.services.groupLogs.seqOf(lab)).toBe(120));
  await eve!.services.groupActions.handleAddMembers(lab, [ann!.did, bob!.did]);

  for (const one of [ann!, bob!]) await eventually(() => expect(groupOf(one, lab)?.isLong).toBe(true));
  const { contacts } = ann!.store.get();
  expect(readOnlyReasonOf(ann!.store.get(), contacts.find(({ did }) => did === lab)!)).toBe('long');
  const readBefore = ann!.services.groupLogs.seqOf(lab);
  expect(readBefore).toBeLessThan(120);

  await ann!.services.groupLogs.decideOnLongLog(lab, true);
  await seesGroup(ann!, lab, { name: 'Lab 120' });
  expect(groupOf(ann!, lab)).toMatchObject({ standing: 'unconfirmed', members: [eve!.did, ann!.did, bob!.did] });
  // Bob does not want the group, so his app no longer reads its log.
  expect(await bob!.services.groupLogs.withdraw(lab)).toBe(true);
  await eve!.services.groupLogs.change(lab, { kind: 'rename', name: 'Last' });
  await seesGroup(ann!, lab, { name: 'Last' });
  expect(groupOf(bob!, lab)).toBe(undefined);
});
