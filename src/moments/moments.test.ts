/** Tests that let several friends share posts, comments and likes over a real gateway. */
import { expect, test, vi } from 'vitest';
import { departure } from '../foundation/departure';
import type { MediaDescriptor } from '../foundation/records';
import { eventually, goOffline, goOnline, peopleInGroups } from '../groups/testing/people';
import type { TestUser } from '../messaging/testing/testUser';
import { addMoments, draft, postOf } from './testing/withMoments';

const people = peopleInGroups();

/** Starts the feed in the apps of these users. */
function withMoments<P extends readonly TestUser[]>(users: P): P {
  for (const user of users) addMoments(user);
  return users;
}

const notices = ({ store }: TestUser) =>
  store.get().moments.notices.map(({ kind, actorName }) => `${kind} ${actorName}`);
/** The envelopes that a user has sent since a position in the gateway's log, with their recipients and whether they wake the device. */
const mailOf = ({ did }: TestUser, since = 0) =>
  people
    .gateway()
    .frames.slice(since)
    .flatMap(({ did: from, action, data }) => {
      if (from !== did || !action.startsWith('Relay')) return [];
      const envelope = data.envelope as { recipient_did: string; notify: boolean };
      return [{ to: envelope.recipient_did, notify: data.notify }];
    });

test('a post reaches exactly the friends whom its author chose, and only mentioned friends get a push notification', async () => {
  const [ann, bob, cal] = withMoments(await people.friends('Ann', 'Bob', 'Cal'));
  const before = people.gateway().frames.length;
  const forBob = { visibility: 'include', selectedDids: [bob.did], reminderDids: [bob.did, cal.did] } as const;
  await ann.services.momentsActions.publish(draft('Lake day', forBob));
  await eventually(() => expect(notices(bob)).toEqual(['mention Ann']));
  expect(mailOf(ann, before)).toEqual([{ to: bob.did, notify: true }]);

  // Cal's device asks for Ann's posts.
  cal.services.momentsActions.requestMomentsSync(true);
  await ann.services.momentsActions.publish(draft('For everybody'));
  await eventually(() => expect(postOf(cal, 'For everybody')).toBeDefined());
  expect(postOf(cal, 'Lake day')).toBeUndefined();

  // A friend who may not see a post gets none of its comments either.
  const marker = people.gateway().frames.length;
  bob.services.momentsActions.comment(postOf(bob, 'Lake day'), 'Wish you were here');
  await eventually(() => expect(notices(ann)).toEqual(['comment Bob']));
  expect(mailOf(bob, marker).map(({ to }) => to)).toEqual([ann.did]);

  // A like is sent to the author only. The author's device passes it on to everybody who has the post, without waking them.
  await eventually(() => expect(postOf(bob, 'For everybody')).toBeDefined());
  const last = people.gateway().frames.length;
  cal.services.momentsActions.toggleLike(postOf(cal, 'For everybody'));
  await eventually(() => expect(postOf(bob, 'For everybody')?.likes).toHaveLength(1));
  await eventually(() => expect(notices(ann)).toEqual(['like Cal', 'comment Bob']));
  expect(mailOf(cal, last)).toEqual([{ to: ann.did, notify: true }]);
  expect(mailOf(ann, last).filter(({ notify }) => notify)).toEqual([]);
});

test('comments and deletions made offline reach friends once after the next login, and a post that was deleted before is not sent', async () => {
  const [ann, bob] = withMoments(await people.friends('Ann', 'Bob'));
  await ann.services.momentsActions.publish(draft('regretted'));
  await bob.services.momentsActions.publish(draft('Dinner?'));
  await eventually(() => expect([postOf(bob, 'regretted'), postOf(ann, 'Dinner?')]).not.toContain(undefined));

  goOffline(ann);
  ann.services.momentsActions.deletePost(postOf(ann, 'regretted'));
  ann.services.momentsActions.comment(postOf(ann, 'Dinner?'), 'See you at 6');
  ann.services.momentsActions.toggleLike(postOf(ann, 'Dinner?'));
  ann.services.momentsActions.toggleLike(postOf(ann, 'Dinner?'));
  await ann.services.momentsActions.publish(draft('never mind'));
  ann.services.momentsActions.deletePost(postOf(ann, 'never mind'));
  const encrypt = vi.spyOn(ann.services.session!.crypto, 'encrypt');
  goOnline(ann);

  await eventually(() => expect(postOf(bob, 'regretted')).toBeUndefined());
  await eventually(() => expect(notices(bob)).toEqual(['comment Ann']));
  expect(postOf(bob, 'Dinner?').comments).toMatchObject([{ text: 'See you at 6' }]);
  // Ann's device sends four envelopes: the deletions of two posts, a comment, and the removal of her like. It does not send the like itself
  // and the post "never mind", because she withdrew both offline.
  await eventually(() => expect(encrypt).toHaveBeenCalledTimes(4));
});

test('a user whose account has moved to another device cannot post or comment on the former device', async () => {
  const [ann, bob] = withMoments(await people.friends('Ann', 'Bob'));
  await ann.services.momentsActions.publish(draft('Dinner?'));
  await eventually(() => expect(postOf(bob, 'Dinner?')).toBeDefined());
  departure.set('left');
  await expect(bob.services.momentsActions.publish(draft('Too late'))).rejects.toThrow();
  expect(bob.services.momentsActions.comment(postOf(bob, 'Dinner?'), 'See you at 6')).toBe(false);
  bob.services.momentsActions.toggleLike(postOf(bob, 'Dinner?'));
  expect(bob.store.get().moments.posts).toMatchObject([{ text: 'Dinner?', likes: [], comments: [] }]);
  departure.reset();
});

test('a friend who is blocked before a post is sent does not get it', async () => {
  const [ann, bob, cal] = withMoments(await people.friends('Ann', 'Bob', 'Cal'));
  goOffline(ann);
  await ann.services.momentsActions.publish(draft('Not for Cal'));
  ann.store.set('blockedPeers', [{ did: cal.did, name: 'Cal' }]);
  const before = people.gateway().frames.length;
  goOnline(ann);
  await eventually(() => expect(postOf(bob, 'Not for Cal')).toBeDefined());
  await ann.services.momentsActions.flush();
  expect(mailOf(ann, before).map(({ to }) => to)).toEqual([bob.did]);
});

test('a deleted post disappears from all devices that got it, even if its author and the readers are not friends any more', async () => {
  const [ann, ...readers] = withMoments(await people.friends('Ann', 'Bob', 'Cal', 'Dan', 'Eve'));
  const [bob, cal, dan, eve] = readers as [TestUser, TestUser, TestUser, TestUser];
  await ann.services.momentsActions.publish(draft('regretted'));
  await eventually(() => expect(readers.map((one) => postOf(one, 'regretted'))).not.toContain(undefined));
  const removes = (user: TestUser, friend: TestUser) =>
    user.store.set('contacts', (all) => all.filter(({ did }) => did !== friend.did));
  const blocks = (user: TestUser, friend: TestUser) =>
    user.store.set('blockedPeers', [{ did: friend.did, name: friend.name }]);
  removes(ann, bob);
  blocks(ann, cal);
  removes(dan, ann);
  blocks(eve, ann);
  await ann.services.momentsActions.deletePost(postOf(ann, 'regretted'));
  expect(postOf(ann, 'regretted')).toBeUndefined();
  for (const reader of readers)
    await eventually(() => expect(postOf(reader, 'regretted'), reader.name).toBeUndefined());

  // Only the author of a post can delete it. A deletion by somebody who is not a friend is not even stored if the post is unknown.
  await bob.services.momentsActions.publish(draft('his'));
  await eventually(() => expect(postOf(cal, 'his')).toBeDefined());
  const gone = { kind: 'moments', action: 'delete', postId: postOf(cal, 'his').id, at: Date.now() } as const;
  await cal.services.momentsActions.takeEvent(gone, { senderDid: dan.did, relayedAt: Date.now() } as never);
  await dan.services.momentsActions.takeEvent(gone, { senderDid: ann.did, relayedAt: Date.now() } as never);
  expect(postOf(cal, 'his')).toBeDefined();
  expect(dan.services.momentsStore.deletedAmong([{ id: gone.postId, authorDid: ann.did }])).toEqual([]);
});

test('likes, comments and their deletions are passed on by the author’s device to friends who do not know each other', async () => {
  const [ann, bob, cal] = withMoments(await people.friends('Ann', 'Bob', 'Cal'));
  for (const [one, other] of [[bob, cal] as const, [cal, bob] as const])
    one.store.set('contacts', (all) => all.filter(({ did }) => did !== other.did));
  await ann.services.momentsActions.publish(draft('Lake day'));
  await eventually(() => expect([postOf(bob, 'Lake day'), postOf(cal, 'Lake day')]).not.toContain(undefined));
  const before = people.gateway().frames.length;
  const shown = (user: TestUser) => {
    const { likes, comments } = postOf(user, 'Lake day');
    return [...likes.map(({ did }) => did), ...comments.map(({ text }) => text)];
  };
  bob.services.momentsActions.comment(postOf(bob, 'Lake day'), 'My new number is 555');
  for (let i = 0; i < 5; i++) bob.services.momentsActions.toggleLike(postOf(bob, 'Lake day'));
  await eventually(() => expect(shown(cal)).toEqual([bob.did, 'My new number is 555']));
  expect(notices(ann)).toEqual(['like Bob', 'comment Bob']);
  // Although Bob pressed "Like" five times, Ann's device is woken only once for it.
  expect(mailOf(bob, before).filter(({ notify }) => notify)).toHaveLength(2);

  bob.services.momentsActions.toggleLike(postOf(bob, 'Lake day'));
  await bob.services.momentsActions.deleteComment(postOf(bob, 'Lake day'), postOf(bob, 'Lake day').comments[0]!);
  for (const user of [bob, ann, cal]) await eventually(() => expect(shown(user), user.name).toEqual([]));
  expect(notices(ann)).toEqual([]);
});

test('a deleted comment disappears from all devices, even if its writer and the author of the post are not friends any more', async () => {
  const [ann, bob, cal] = withMoments(await people.friends('Ann', 'Bob', 'Cal'));
  await ann.services.momentsActions.publish(draft('Lake day'));
  const all = [ann, bob, cal];
  await eventually(() => expect(all.map((user) => postOf(user, 'Lake day'))).not.toContain(undefined));
  const comments = () => all.map((user) => postOf(user, 'Lake day').comments.map(({ text }) => text));
  for (const text of ['Mine', 'Yours']) bob.services.momentsActions.comment(postOf(bob, 'Lake day'), text);
  await eventually(() => expect(comments()).toEqual(all.map(() => ['Mine', 'Yours'])));
  const deleteFirst = () =>
    bob.services.momentsActions.deleteComment(postOf(bob, 'Lake day'), postOf(bob, 'Lake day').comments[0]!);

  ann.store.set('contacts', (known) => known.filter(({ did }) => did !== bob.did));
  await deleteFirst();
  await eventually(() => expect(comments()).toEqual(all.map(() => ['Yours'])));
  bob.store.set('contacts', (known) => known.filter(({ did }) => did !== ann.did));
  await deleteFirst();
  await eventually(() => expect(comments()).toEqual(all.map(() => [])));
});

test('a comment or like that was deleted offline does not come back with the posts that friends send', async () => {
  const [ann, bob] = withMoments(await people.friends('Ann', 'Bob'));
  await ann.services.momentsActions.publish(draft('Hello'));
  await eventually(() => expect(postOf(bob, 'Hello')).toBeDefined());
  bob.services.momentsActions.comment(postOf(bob, 'Hello'), 'Oops');
  await eventually(() => expect(postOf(ann, 'Hello').comments).toHaveLength(1));

  goOffline(bob);
  bob.services.momentsActions.deleteComment(postOf(bob, 'Hello'), postOf(bob, 'Hello').comments[0]!);
  const answer = vi.spyOn(ann.services, 'sendControl');
  goOnline(bob);
  await eventually(() => expect(bob.services.momentsActions.requestMomentsSync(true)).toBe(true));
  await eventually(() => expect(answer).toHaveBeenCalled());
  // Ann's device has answered Bob's request before it sends her next post. Events arrive in order, so when Bob's device has that post, it
  // has also read the answer.
  await ann.services.momentsActions.publish(draft('Next'));
  await eventually(() => expect(postOf(bob, 'Next')).toBeDefined());
  expect(postOf(bob, 'Hello').comments).toEqual([]);
  await eventually(() => expect(postOf(ann, 'Hello').comments).toEqual([]));

  // Ann's device sends her post with Bob's like, and Bob takes the like back before the post arrives. The post must not restore the like.
  bob.services.momentsActions.toggleLike(postOf(bob, 'Hello'));
  await eventually(() => expect(postOf(ann, 'Hello').likes).toHaveLength(1));
  const late = { kind: 'moments', action: 'sync_resp', posts: [postOf(ann, 'Hello')], at: Date.now() };
  const asked = people.gateway().frames.length;
  bob.services.momentsActions.requestMomentsSync(true);
  await eventually(() => expect(mailOf(bob, asked)).toHaveLength(1));
  bob.services.momentsActions.toggleLike(postOf(bob, 'Hello'));
  await bob.services.momentsActions.takeEvent(late as never, { senderDid: ann.did, relayedAt: Date.now() } as never);
  await eventually(() => expect(postOf(bob, 'Hello').likes).toEqual([]));
});

test('a device that lost its feed gets it back from friends, without notices about old events', async () => {
  const [ann, bob] = withMoments(await people.friends('Ann', 'Bob'));
  await ann.services.momentsActions.publish(draft('Hello'));
  await eventually(() => expect(postOf(bob, 'Hello')).toBeDefined());
  bob.services.momentsActions.comment(postOf(bob, 'Hello'), 'Hi!');
  await eventually(() => expect(postOf(ann, 'Hello').comments).toHaveLength(1));
  // Bob's device starts again with an empty feed.
  withMoments([bob]);
  expect(bob.store.get().moments.posts).toEqual([]);
  bob.services.momentsActions.requestMomentsSync();
  await eventually(() => expect(postOf(bob, 'Hello')).toMatchObject({ comments: [{ text: 'Hi!' }] }));
  expect(notices(bob)).toEqual([]);
});

test('a photo that the user posted before they had friends is uploaded before the first friend sees the post', async () => {
  const [ann, bob] = withMoments(await people.friends('Ann', 'Bob'));
  const friends = ann.store.get().contacts;
  const kept = new Map<string, Blob>();
  Object.assign(ann.services.mediaCache, {
    put: async ({ cid }: MediaDescriptor, content: Blob) => void kept.set(cid, content),
    get: async ({ cid }: MediaDescriptor) => kept.get(cid) ?? null,
  });
  ann.store.set('contacts', []);
  goOffline(ann);
  const photo = await ann.services.momentsActions.addPhoto(new File(['…'], 'lake.jpg', { type: 'image/jpeg' }));
  expect(photo.cid).toMatch(/^local_/);
  await ann.services.momentsActions.publish(draft('Lake', { images: [photo] }));
  ann.store.set('contacts', friends);
  goOnline(ann);
  await eventually(() => expect(postOf(ann, 'Lake').images[0]?.cid).toMatch(/^[0-9a-f]{64}$/));
  bob.services.momentsActions.requestMomentsSync(true);
  await eventually(() => expect(postOf(bob, 'Lake')?.images).toEqual(postOf(ann, 'Lake').images));

  // If the disk is full, the photo cannot be kept, so adding it fails.
  ann.store.set('contacts', []);
  goOffline(ann);
  Object.assign(ann.services.mediaCache, { put: async () => {} });
  const lost = ann.services.momentsActions.addPhoto(new File(['…'], 'lake.jpg', { type: 'image/jpeg' }));
  await expect(lost).rejects.toThrow();
});
