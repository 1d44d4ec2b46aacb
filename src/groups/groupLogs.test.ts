/** The logs of groups alone, over a real gateway: who commits what, and what the others make of it. */
import { expect, test } from 'vitest';
import type { GroupChange } from '../protocol/groups/groupChange';
import { didsOf, eventually, goOffline, goOnline, groupOf, peopleInGroups, seesGroup } from './testing/people';

const people = peopleInGroups();

test('a group founded without a connection is committed once there is one, with all that changed since', async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const logs = ann.services.groupLogs;
  goOffline(ann);
  const { id } = await logs.create('Lab', [bob.did, cal.did]);
  const changes: GroupChange[] = [
    { kind: 'rename', name: 'Mosses' },
    { kind: 'admins', dids: [bob.did] },
    { kind: 'kick', did: cal.did, name: 'Cal' },
  ];
  for (const change of changes) expect(await logs.change(id, change)).toBe('done');
  expect(await logs.change(id, { kind: 'rename', name: 'Mosses' })).toBe('repeat');
  expect(await logs.change(id, { kind: 'kick', did: ann.did, name: '' })).toBe('refused');
  expect(groupOf(ann, id)).toMatchObject({ name: 'Mosses', members: [ann.did, bob.did], epoch: 2 });

  goOnline(ann);
  await eventually(() => expect(logs.seqOf(id)).toBe(4));
  expect(logs.logged(id)).toMatchObject({ name: 'Mosses', members: [ann.did, bob.did], bannedDids: [cal.did] });
  for (const member of [bob, cal]) member.services.groupLogs.begin(id, { name: 'Lab' });
  await seesGroup(bob, id, { name: 'Mosses', members: didsOf(ann, bob), admins: [bob.did] });
  // The commit that shut somebody out is the last that they may read.
  await eventually(() => expect(groupOf(cal, id)).toMatchObject({ members: [], bannedDids: [cal.did] }));
  expect(cal.services.groupLogs.seqOf(id)).toBe(4);
  expect(cal.services.groupLogs.wentAt(id, cal.did)).toBeGreaterThan(0);
});
