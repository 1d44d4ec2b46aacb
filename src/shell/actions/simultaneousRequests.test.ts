/**
 * One person withdraws a friend request at the moment when the other person answers it. These tests use the app's own services, but show no
 * page.
 */
import { beforeEach, expect, test } from 'vitest';
import { setLocale, translate } from '../../foundation/translate';
import { buildFriendRequestEnvelope } from '../../messaging/contacts/friendRequests';
import { eventually } from '../../messaging/testing/eventually';
import { person } from '../../messaging/testing/fixtures';
import { testPeople } from '../../messaging/testing/testPeople';
import type { TestUser } from '../../messaging/testing/testUser';
import { createFriendActions } from './friendActions';

const { start } = testPeople();
beforeEach(() => setLocale('en'));

/**
 * Contacts still marked as unconfirmed do not count as friends here.
 */
const friendsOf = ({ store }: TestUser) =>
  store.get().contacts.flatMap(({ did, unconfirmed }) => (unconfirmed ? [] : did));

test.each([
  ['the user has not written to that person yet', []],
  ['the user has already written to that person', ['Hi Ann!']],
])(
  'if a friend request is withdrawn just before it is accepted, no friendship begins, and the user who accepted it is told so: %s',
  async (_, texts) => {
    const [ann, bob] = await Promise.all([start('Ann'), start('Bob')]);
    // Ann asks and Bob answers, each through actions bound to their own store and services.
    const [asks, answers] = [ann, bob].map(({ store, services }) => createFriendActions({ store, services }));
    await asks!.sendFriendRequest(bob.did);
    await eventually(() => expect(bob.store.get().friendReqs).toHaveLength(1));

    const { gateway } = ann.services.session!;
    // While Ann is offline, her withdrawal cannot reach Bob. He therefore accepts a request that
    // still looks open to him, which is the overlap this test is about.
    gateway.disconnect();
    asks!.declineFriend(bob.did);
    await answers!.acceptFriend(ann.did);
    // For now Bob's side does list Ann as a friend. Without this check, the empty list expected
    // later could also mean that his acceptance never took effect.
    expect(friendsOf(bob)).toEqual([ann.did]);
    for (const body of texts) await bob.services.messageSender.send(ann.did, { body });
    gateway.connect();
    // Ann must be signed in at the gateway again before the withdrawal that waited on her side can
    // be sent.
    await gateway.waitForAuth(20_000);
    await asks!.sendWaitingRequests();

    await eventually(() => expect(bob.toasts).toContain(translate('toast.friendWithdrawn', { name: 'Ann' })));
    expect(friendsOf(bob)).toEqual([]);
    // Ending the friendship must not delete what Bob wrote. With one text the thread is [true],
    // and with none it stays empty, so no other entry was added either.
    expect(bob.thread(ann.did).map(({ isSelf }) => isSelf)).toEqual(texts.map(() => true));
    // Ann has neither a new friend nor an open request now.
    expect([friendsOf(ann), ann.store.get().friendReqs]).toEqual([[], []]);

    // Ann can still send Bob a new friend request, and he can accept it.
    await asks!.sendFriendRequest(bob.did);
    // Waiting for the new request matters, because Bob can only accept it once it has arrived.
    await eventually(() => expect(bob.store.get().friendReqs).toHaveLength(1));
    await answers!.acceptFriend(ann.did);
    await eventually(() => expect(friendsOf(ann)).toEqual([bob.did]));
    expect(friendsOf(bob)).toEqual([ann.did]);
  },
);

test('friend requests that the gateway forges in the name of a friend do not end the friendship', async () => {
  const [ann, bob] = await Promise.all([start('Ann'), start('Bob')]);
  // Bob starts out with Ann as a confirmed friend, and Ann herself sends nothing in this test.
  bob.store.set('contacts', [person(ann.did, 'Ann')]);
  const answers = createFriendActions(bob);
  const request = { senderDid: ann.did, recipientDid: bob.did, nickname: 'Ann', avatarEmoji: '🙂', quorId: 'ann' };
  for (const action of ['req', 'accept', 'decline'] as const) {
    const envelope = buildFriendRequestEnvelope({ action, ...request });
    const delivery = { envelope, relayed_at: Date.now(), delivery_id: action };
    // Feeds the envelope in at Bob's gateway as though it had been delivered. The action doubles
    // as the delivery id, so the next line can wait until exactly this delivery has been dealt
    // with.
    bob.services.session!.gateway.injectIncoming(delivery as never);
    await eventually(() => expect(bob.services.deliveryQueue.isOpen(action)).toBe(false));
    // Accepting after every forged action also covers the case where Bob responds to it, which
    // must not be mistaken for a withdrawn request.
    await answers.acceptFriend(ann.did);
  }
  expect([friendsOf(bob), bob.toasts]).toEqual([
    [ann.did],
    expect.not.arrayContaining([translate('toast.friendWithdrawn', { name: 'Ann' })]),
  ]);
});
