/*
 * Plays out a group in which the admin Eve removes Bob and Cal, and the owner Ann then either
 * removes Eve or takes her role away. Ann's confirmation is what brings both back. Every step
 * waits until the people concerned see its result, since the next one builds on it.
 */
import { expect, test, vi } from 'vitest';
import {
  createGroup,
  didsOf,
  eventually,
  goOffline,
  goOnline,
  peopleInGroups,
  seesGroup,
  texts,
  write,
} from './testing/people';

const people = peopleInGroups();

test.each(['removes that admin', 'takes away that admin’s role'])(
  'members whom a bad admin has removed can come back, read and write after the owner %s',
  async (how) => {
    const [ann, bob, cal, eve] = await people.friends('Ann', 'Bob', 'Cal', 'Eve');
    const lab = await createGroup(ann, 'Lab', [bob, cal, eve]);
    const { handleSetGroupAdmins, handleKickMember } = ann.services.groupActions;
    await handleSetGroupAdmins(lab, [eve.did]);
    for (const one of [bob, cal, eve]) await seesGroup(one, lab, { admins: [eve.did] });
    // Cal is removed while offline, so he learns of his removal and his return together.
    goOffline(cal);
    for (const { did, name } of [bob, cal]) await eve.services.groupActions.handleKickMember(lab, did, name);
    await seesGroup(ann, lab, { members: didsOf(ann, eve) });
    await seesGroup(bob, lab, { members: [] });

    const asked = vi.spyOn(ann.services.overlays, 'confirm');
    const isOut = how === 'removes that admin';
    await (isOut ? handleKickMember(lab, eve.did, 'Eve') : handleSetGroupAdmins(lab, []));
    // The question must mention the two people whom Eve removed, Bob and Cal.
    expect(asked).toHaveBeenLastCalledWith(expect.objectContaining({ text: expect.stringContaining('2') }));
    goOnline(cal);
    const inside = isOut ? [ann, bob, cal] : [ann, bob, cal, eve];
    for (const one of inside)
      await seesGroup(one, lab, { members: didsOf(...inside), banned: isOut ? [eve.did] : [], admins: [] });
    for (const one of inside) await write(one, lab, one.name);
    // `inside` is in alphabetical order, so its names can be compared directly with the sorted
    // texts.
    for (const one of inside)
      await eventually(() => expect(texts(one, lab).sort(), one.name).toEqual(inside.map(({ name }) => name)));
    // The owner is only asked who should come back if the removed member had removed people, and Bob has removed nobody.
    asked.mockClear();
    await handleKickMember(lab, bob.did, 'Bob');
    // One call is the ordinary confirmation of the removal; a second would be the question about
    // who should come back.
    expect(asked).toHaveBeenCalledTimes(1);
  },
);
