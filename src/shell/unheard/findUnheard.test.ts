import { expect, test } from 'vitest';
import {
  createGroup,
  createGroupSeenByAll,
  eventually,
  goOffline,
  goOnline,
  groupOf,
  peopleInGroups,
} from '../../groups/testing/people';
import { declined, saveFriendRequests } from '../../messaging/contacts/friendRequests';
import { knownClock } from '../../messaging/testing/fixtures';
import { createMomentsOutbox } from '../../moments/momentsOutbox';
import { encodeMomentsControl } from '../../protocol/controlMessage';
import { encodeExpireControl, encodeReactionControl } from '../../protocol/controls/messageControls';
import type { NewMomentsEvent } from '../../protocol/controls/momentsEvent';
import { createMessageActions } from '../../thread/row/messageActions';
import { findUnheard } from './findUnheard';

const people = peopleInGroups();

test('everything that the user does offline is listed as undelivered until other people have received it', async () => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const { services, store } = ann;
  const kv = ann.disk.app;
  const mine = await createGroupSeenByAll(ann, 'Mine', [bob]);
  const left = await createGroupSeenByAll(bob, 'Left', [ann]);
  const joined = await createGroup(bob, 'Joined', []);
  await eventually(() => expect(bob.services.groupLogs.seqOf(joined)).toBe(1));
  for (const body of ['wrong', 'worng', 'fine']) await services.messageSender.send(bob.did, { body });
  await eventually(() => expect(ann.thread(bob.did).map(({ status }) => status)).toEqual(Array(3).fill('delivered')));
  const [wrong, worng, fine] = ann.thread(bob.did);
  await eventually(async () => expect(await findUnheard(kv)).toEqual(new Map()));

  goOffline(ann);
  const actions = createMessageActions({ store, services, now: Date.now, nextFrame: () => {} });
  await actions.sendRecall(bob.did, wrong!);
  await actions.sendEdit(bob.did, worng!.id, 'wrong');
  for (const emoji of ['👍', '❤️']) await services.sendControl(bob.did, encodeReactionControl(fine!.id, emoji, ann.did));
  await services.sendControl(cal.did, encodeExpireControl(60, Date.now()));
  await services.messageSender.send(cal.did, { body: 'later' });
  await services.scheduledMessages.schedule(cal.did, 'tomorrow', Date.now() + 86_400_000);
  await services.groupActions.handleRenameGroup(mine, 'Ours');
  await services.groupActions.leaveGroup(left);
  await services.groupActions.joinGroupFromUrlOrInput(bob.services.groupActions.inviteUrl(groupOf(bob, joined)!)!);
  const moments = createMomentsOutbox({
    ...{ store, services, kv, now: Date.now, clock: knownClock(Date.now), nextMessageId: () => Date.now() },
    sentPosts: { note: async () => {} },
  });
  const post = { id: 'p', authorDid: ann.did };
  const tell = (event: NewMomentsEvent) =>
    moments.tell({ text: encodeMomentsControl(event), to: [bob.did], alerts: [], post });
  await tell({ action: 'delete', postId: 'p', at: Date.now() });
  await tell({ action: 'like', postId: 'q', liked: false, at: Date.now() });
  saveFriendRequests([
    { did: cal.did, name: 'Cal', avatarEmoji: '🙂', direction: 'out', status: 'pending', ts: 1, unsent: true },
    { did: bob.did, name: 'Bob', avatarEmoji: '🙂', direction: 'out', status: 'pending', ts: 1 },
  ]);
  declined.note(bob.did, true);

  const waits = { later: 1, friend: 2 };
  expect(Object.fromEntries(await findUnheard(kv))).toEqual({
    ...waits,
    ...{
      message: 1,
      unsent: 1,
      edit: 1,
      reaction: 1,
      timer: 1,
      group: 1,
      leaving: 1,
      joining: 1,
      deletedPost: 1,
      formerLike: 1,
    },
  });

  goOnline(ann);
  await eventually(async () => {
    await moments.flush();
    expect(Object.fromEntries(await findUnheard(kv))).toEqual(waits);
  });
  expect(groupOf(ann, mine)?.name).toBe('Ours');
  moments.stop();
});
