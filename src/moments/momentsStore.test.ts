/*
 * Checks the feed store against stored records that several simulated tabs share. Each `openTab`
 * call builds a tab with its own state; tabs opened on the same records object share what is
 * saved, so a tab opened late shows what was really stored and not what another tab holds in
 * memory. The user's own actions go straight through `moments`, while a friend's events go through
 * `receive`, which also runs the delayed save. Where one tab must take note of another's change,
 * the tests call `records.settle()` before they look. Time is the variable `now`, which moves only
 * by assignment.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { onSettingRefused } from '../device/deviceSetting';
import type { MediaDescriptor } from '../foundation/records';
import { createDeletedMoments } from '../messaging/stored/deletedMoments';
import { BEA, CAL, ME, messagingStore, T } from '../messaging/testing/fixtures';
import type { NewMomentsEvent } from '../protocol/controls/momentsEvent';
import type { MomentPost } from '../protocol/moments';
import { emptyMoments } from './momentsState';
import { createMomentsStore, type NewPost } from './momentsStore';
import { createSharedRecords } from './testing/sharedRecords';

/**
 * `openTab` hands this to the store as `() => now`, so an assignment also moves the time for tabs
 * that are already open. Advancing the fake timers does not change it.
 */
let now = T;
beforeEach(() => {
  now = T;
  vi.useFakeTimers();
  // Vitest runs a function returned from `beforeEach` after the test, so the real timers come back
  // even if the test fails.
  return () => vi.useRealTimers();
});

/**
 * Without an argument the tab gets records of its own, like a separate device. To imitate two tabs
 * of one browser, pass the same records to both calls.
 */
function openTab(records = createSharedRecords()) {
  const store = messagingStore({ moments: emptyMoments });
  const moments = createMomentsStore({ store, now: () => now, records: records.openTab() });
  moments.start();
  const feed = () => store.get().moments;
  const texts = () =>
    feed()
      .posts.map(({ text }) => text)
      .sort();
  /** Applies a post, comment, like or deletion from a friend's device. Resolves when the change is stored. */
  async function receive(event: NewMomentsEvent, from = BEA, at = now) {
    const sender = { did: from, name: from === BEA ? 'Bea' : 'Cal' };
    // Must not be awaited here. If a save is pending, the promise resolves only when the timer
    // calls `save`, and the fake timer stands still until the next line moves it.
    const stored = moments.applyRemoteEvent({ kind: 'moments', ...event } as never, { sender, me: ME, at });
    // Matches `FEED_SAVE_DELAY_MS`. With a smaller step the save would not run, and the `await`
    // below would hang.
    vi.advanceTimersByTime(100);
    await stored;
  }
  return { moments, feed, texts, receive };
}

const draft = (text: string, more: Partial<NewPost> = {}): NewPost => ({
  authorDid: ME,
  authorName: 'Me',
  text,
  images: [],
  visibility: 'all',
  ...more,
});
/**
 * The name `whoever` differs from the sender's name in `receive`, so a feed that shows "Bea" must
 * have taken the name from the sender.
 */
const post = (id: string, more: Partial<MomentPost> = {}): MomentPost => ({
  id,
  authorDid: BEA,
  authorName: 'whoever',
  text: id,
  images: [],
  visibility: 'all',
  likes: [],
  comments: [],
  createdAt: T,
  ...more,
});

test('two tabs that save at the same time keep each other’s posts, and a post that one of them deletes stays deleted', async () => {
  const records = createSharedRecords();
  const [mine, other] = [openTab(records), openTab(records)];
  for (let i = 0; i < 10; i++) {
    mine.moments.createPost(draft(`own ${i}`));
    await other.receive({ action: 'post', post: post(`hers ${i}`) });
    // Settles only for i = 0, 3, 6 and 9. In the other rounds both tabs save again before either
    // has been brought up to date.
    if (i % 3 === 0) records.settle();
  }
  records.settle();
  expect(mine.texts()).toHaveLength(20);
  expect(other.texts()).toEqual(mine.texts());
  expect(openTab(records).texts()).toEqual(mine.texts());

  // Moves past the 3,000 ms in which a tab applies its saved changes again. The next merge
  // therefore drops the change that added "own 3" from the list in `mine`.
  now += 10_000;
  const gone = mine.feed().posts.find(({ text }) => text === 'own 3')!;
  other.moments.deletePost(gone);
  records.settle();
  mine.moments.createPost(draft('later'));
  records.settle();
  expect(mine.texts()).toEqual(other.texts());
  expect(mine.texts()).not.toContain('own 3');

  // The user signs out in a third tab.
  records.clear();
  // The change that added "later" was saved at the present `now`, so it is still young enough to
  // be applied again. Both tabs stay empty only because `mergeStored` discards its changes when
  // the records were cleared.
  records.settle();
  expect([mine.texts(), openTab(records).texts()]).toEqual([[], []]);
});

test('a post or like that was added in one tab can be removed in another tab immediately afterwards', async () => {
  const records = createSharedRecords();
  const [mine, other] = [openTab(records), openTab(records)];
  const kept = mine.moments.createPost(draft('liked'))!;
  const gone = mine.moments.createPost(draft('too soon'))!;
  mine.moments.toggleLike(kept, ME, 'Me');
  records.settle();
  // The same call as in the first tab, but here it removes the like: `toggleLike` finds the like
  // that arrived with `settle` and marks it as deleted.
  other.moments.toggleLike(kept, ME, 'Me');
  other.moments.deletePost(gone);
  records.settle();
  for (const tab of [mine, other, openTab(records)])
    expect(tab.feed().posts).toMatchObject([{ text: 'liked', likes: [] }]);
});

test('a friend who posts a lot displaces none of the user’s own posts and does not fill the storage', async () => {
  const tab = openTab();
  const own = tab.moments.createPost(draft('my album'))!;
  const image: MediaDescriptor = {
    ...{ type: 'media_v1', mime: 'image/jpeg', size: 1, key: 'k'.repeat(64), iv: 'i'.repeat(24) },
    ...{ cid: 'c'.repeat(64), name: 'n'.repeat(255) },
  };
  const large = { text: 'x'.repeat(2_000), images: Array(9).fill(image) };
  // Each list holds 32 × 255 = 8,160 characters, so one image carries 16,320 in both. Thirty
  // notices with such a preview in full would need about 490,000 characters, more than the limit
  // checked below.
  const [cids, ivs] = [Array(32).fill('c'.repeat(255)), Array(32).fill('i'.repeat(255))];
  for (let i = 0; i < 30; i++)
    await tab.receive({ action: 'post', post: post(`n${i}`, { images: [{ ...image, cids, ivs }] }) });
  expect(JSON.stringify(tab.feed().notices).length).toBeLessThan(310_000);
  // As sent, a post has 2,000 characters of text and 9 images with 407 characters of key, iv, cid
  // and name, together 5,663. For 350 posts that is about 1.98 million, so some must be dropped to
  // stay below 1.5 million.
  const posts = Array.from({ length: 350 }, (_, i) => post(`p${i}`, { ...large, createdAt: T + i }));
  now += 1_000;
  await tab.receive({ action: 'sync_resp', posts, at: 0 });
  const { posts: kept } = tab.feed();
  // The user's post dates from T and is therefore at the old end of the list, where cutting by age
  // alone would remove it first.
  expect(kept.at(-1)).toMatchObject(own);
  expect(kept[0]?.id).toBe('p349');
  expect(kept.length).toBeGreaterThan(200);
  expect(JSON.stringify(kept).length).toBeLessThan(1_500_000);
});

test('a friend who posts and comments a lot does not displace the posts, comments and notices of other friends', async () => {
  const tab = openTab(createSharedRecords(100_000));
  const own = tab.moments.createPost(draft('my album'))!;
  const say = (from: string, id: string, text: string) =>
    tab.receive(
      {
        ...{ action: 'comment', postId: own.id, postAuthorDid: ME },
        comment: { id, authorDid: from, authorName: '', text, createdAt: now },
      },
      from,
    );
  await tab.receive({ action: 'post', post: post('by Cal', { authorDid: CAL }) }, CAL);
  await say(CAL, 'nice', 'nice');
  // Makes Cal's post and comment older than Bea's comments that follow. They would go first if
  // only age counted, and "nice" stays at `comments[0]` because comments are sorted by time.
  now += 1_000;
  const hasAll = () => {
    const { posts, notices } = tab.feed();
    expect(posts.map(({ id }) => id)).toEqual(expect.arrayContaining([own.id, 'by Cal']));
    expect(posts.find(({ id }) => id === own.id)!.comments[0]).toMatchObject({ text: 'nice' });
    // Cal has caused two notices, one for the post and one for the comment.
    expect(notices.filter(({ actorDid }) => actorDid === CAL)).toHaveLength(2);
  };
  // These are 75,000 characters of comment text in a storage with room for 100,000.
  for (let i = 0; i < 150; i++) await say(BEA, `c${i}`, 'x'.repeat(500));
  hasAll();
  // The times start at T + 100, so each of these posts is newer than Cal's post and the user's
  // own, which date from T.
  const posts = Array.from({ length: 350 }, (_, i) => post(`p${i}`, { createdAt: T + 100 + i }));
  await tab.receive({ action: 'sync_resp', posts, at: 0 });
  hasAll();
});

test('if the storage is full, old posts of others are dropped, and a post that is too large is refused', async () => {
  const tab = openTab(createSharedRecords(20_000));
  // Thirty posts of 1,000 characters exceed the room of 20,000 even without their other fields.
  const posts = Array.from({ length: 30 }, (_, i) => post(`p${i}`, { text: 'x'.repeat(1_000), createdAt: T + i }));
  now += 1_000;
  await tab.receive({ action: 'sync_resp', posts, at: 0 });
  expect(tab.moments.createPost(draft('short'))).toMatchObject({ text: 'short' });
  expect(tab.feed().posts.length).toBeGreaterThan(10);
  expect(tab.moments.createPost(draft('y'.repeat(25_000)))).toBeNull();
  // The refused post must also be gone from the feed on screen. `createPost` shows a post before
  // it saves, and takes it out again if saving fails.
  expect(tab.feed().posts.filter(({ authorDid }) => authorDid === ME)).toMatchObject([{ text: 'short' }]);
});

test('if the motto under the user’s name cannot be stored, it is still shown in this tab, and the user is told', () => {
  const told = vi.fn();
  const stop = onSettingRefused(told);
  // The listener stays registered for both rounds, so its calls add up: none after the first
  // round, one after the second.
  for (const [room, isKept] of [
    [1_000, true],
    [10, false],
  ] as const) {
    const { moments, feed } = openTab(createSharedRecords(room));
    expect(moments.updateProfile({ signature: 'by the sea' })).toBe(isKept);
    // Holds in both rounds, because `updateProfile` puts the profile into the state whether or not
    // it could be stored.
    expect(feed().profile.signature).toBe('by the sea');
    expect(told).toHaveBeenCalledTimes(isKept ? 0 : 1);
  }
  stop();
});

test('comments and likes are sorted by their time, even if they arrive in another order', async () => {
  const { moments, feed, receive } = openTab();
  const own = moments.createPost(draft('lake'))!;
  now += 1_000;
  moments.addComment(own, { authorDid: ME, authorName: 'Me', text: 'second' });
  // The comment arrives after "second" but was written 500 ms before it, so it must be sorted in
  // front.
  const comment = { id: 'c', authorDid: BEA, authorName: 'Bea', text: 'first', createdAt: now - 500 };
  await receive({ action: 'comment', postId: own.id, postAuthorDid: ME, comment });
  expect(feed().posts[0]?.comments.map(({ text }) => text)).toEqual(['first', 'second']);

  moments.toggleLike(own, ME, 'Me');
  await receive({ action: 'like', postId: own.id, postAuthorDid: ME, liked: true, at: now - 500 });
  expect(feed().posts[0]?.likes.map(({ did }) => did)).toEqual([BEA, ME]);
});

test('a friend can change only their own posts, comments and likes, and only comment on posts that they may see', async () => {
  const { moments, feed, receive } = openTab();
  const own = moments.createPost(draft('for Bea', { visibility: 'include', visibleDids: [BEA] }))!;
  const find = (id: string, author = BEA) => feed().posts.find((one) => one.id === id && one.authorDid === author);

  // Bea's post will have the same id as this earlier post by Cal.
  await receive({ action: 'post', post: post('p', { text: 'false', authorDid: CAL }) }, CAL);
  // Tests two things besides the repeated id: a creation time far in the future, and a reminder
  // that writes the user's DID in capitals. The latter must still count as a mention.
  await receive({ action: 'post', post: post('p', { createdAt: T * 2, reminderDids: [ME.toUpperCase()] }) });
  // The same post again. It must give neither a second entry nor a second notice.
  await receive({ action: 'post', post: post('p') });
  await receive({ action: 'post', post: post('q', { visibility: 'private' }) });
  expect(
    feed()
      .posts.map(({ text }) => text)
      .sort(),
  ).toEqual(['false', 'for Bea', 'p']);
  // The stored name is the sender's and not the `whoever` in the post, and the time T * 2 has not
  // survived.
  expect(find('p')).toMatchObject({ createdAt: T, authorName: 'Bea' });
  expect(feed().notices.map(({ kind, actorName }) => [kind, actorName])).toEqual([
    ['mention', 'Bea'],
    ['post', 'Cal'],
  ]);

  const like = { action: 'like', postId: own.id, liked: true, name: 'the boss', at: T } as const;
  const said = (id: string, author: string) => ({
    ...({ action: 'comment', postId: own.id } as const),
    comment: { id, authorDid: author, authorName: 'x', text: id, createdAt: T },
  });
  await receive(like);
  // The repeated like must leave one like and one notice, as the checks below expect.
  await receive(like);
  // Cal is not in `visibleDids` of this post, so his like and his comment further down must have
  // no effect.
  await receive(like, CAL);
  await receive(said('nice', BEA));
  await receive(said('intruder', CAL), CAL);
  expect(find(own.id, ME)).toMatchObject({ likes: [{ did: BEA, name: 'Bea' }], comments: [{ text: 'nice' }] });
  expect(
    feed()
      .notices.slice(0, 2)
      .map(({ kind, actorName }) => [kind, actorName]),
  ).toEqual([
    ['comment', 'Bea'],
    ['like', 'Bea'],
  ]);

  // Cal wrote neither the comment nor the post, so his deletion changes nothing. The same event
  // from Bea then works.
  await receive({ action: 'del_comment', postId: own.id, commentId: 'nice', at: T }, CAL);
  expect(find(own.id, ME)?.comments).toHaveLength(1);
  await receive({ action: 'del_comment', postId: own.id, commentId: 'nice', at: T });
  // The post belongs to the user, so Bea's deletion must not remove it. The next check would get
  // undefined instead of an empty list if it did.
  await receive({ action: 'delete', postId: own.id, at: T });
  expect(find(own.id, ME)?.comments).toEqual([]);
  await receive({ action: 'delete', postId: 'p', at: T });
  // Both posts have the id `p`. Bea's deletion may hit only hers, which is why a post is
  // identified by its id and author together.
  expect([find('p'), find('p', CAL)?.text]).toEqual([undefined, 'false']);
  expect(feed().notices.filter(({ postId }) => postId === 'p')).toMatchObject([{ actorDid: CAL }]);
  await receive({ action: 'delete', postId: 'p', at: T }, CAL);
  expect(feed().notices.filter(({ postId }) => postId === 'p')).toEqual([]);
});

test('a deleted post, comment or like does not come back if it arrives again late', async () => {
  const records = createSharedRecords();
  const { moments, feed, receive } = openTab(records);
  const own = moments.createPost(draft('lake'))!;
  const comment = { id: 'c', authorDid: BEA, authorName: 'Bea', text: 'rude', createdAt: T };
  const said: NewMomentsEvent = { action: 'comment', postId: own.id, postAuthorDid: ME, comment };
  const hers: NewMomentsEvent = { action: 'sync_resp', posts: [post('hers', { comments: [comment] })], at: T };
  await receive(said);
  await receive(hers);
  // Only the comment under the user's own post gives a notice. The one that came inside Bea's post
  // gives none.
  expect(feed().notices).toHaveLength(1);
  moments.deleteCommentOrLike(own, comment);
  await receive({ action: 'del_comment', postId: 'hers', commentId: 'c', at: T });
  // In the first round Bea's post is still in the feed and only the comments were deleted. The
  // round ends by deleting the post, so the second round checks that the post itself stays away,
  // too.
  for (let round = 0; round < 2; round++) {
    await receive(said);
    await receive(hers);
    expect(feed().posts.flatMap(({ comments }) => comments)).toEqual([]);
    expect(feed().notices).toEqual([]);
    await receive({ action: 'delete', postId: 'hers', at: T });
  }
  expect(feed().posts).toHaveLength(1);
  expect(openTab(records).feed().posts).toHaveLength(1);

  // A person who took a like back can like the post again.
  const like = { action: 'like', postId: own.id, postAuthorDid: ME, liked: true } as const;
  await receive({ ...like, at: T + 1 });
  const former = { ...feed().posts[0]!.likes[0]! };
  await receive({ ...like, liked: false, at: T + 2 });
  expect(feed().posts[0]!.likes).toEqual([]);
  now += 10;
  // A deleted like is named by its giver and its time. The new like therefore needs a time other
  // than the former one, or the old deletion would hide it as well.
  await receive({ ...like, at: T + 3 });
  expect(feed().posts[0]!.likes).toHaveLength(1);
  expect(feed().posts[0]!.likes).not.toEqual([former]);
});

test('many likes and comments on the user’s posts do not displace new posts of friends from the full storage, and likes are deleted before comments', async () => {
  const tab = openTab(createSharedRecords(100_000));
  const by = (i: number) => ({ authorDid: `did:quor:${i}`, authorName: 'Friend', createdAt: T });
  for (let i = 0; i < 20; i++) {
    now++;
    const own = tab.moments.createPost(draft(`own ${i}`));
    for (let k = 0; k < 30; k++) {
      // `toggleLike` takes the DID as an argument, so the test can add likes of 30 different
      // people without sending events.
      tab.moments.toggleLike(own!, by(k).authorDid, 'Friend');
      if (k < 20) tab.moments.addComment(own!, { ...by(k), text: 'Looks great, next time I come along!' });
    }
  }
  now += 1_000;
  await tab.receive({ action: 'post', post: post('hers', { createdAt: now }) });
  const { posts } = tab.feed();
  expect(posts).toHaveLength(21);
  expect(posts[0]).toMatchObject({ id: 'hers' });
  // All 20 × 20 = 400 comments are still there, while some of the 20 × 30 = 600 likes had to make
  // room.
  expect(posts.flatMap(({ comments }) => comments)).toHaveLength(400);
  expect(posts.flatMap(({ likes }) => likes).length).toBeLessThan(600);
});

test('two comments with the same id by different authors are kept apart', async () => {
  const { moments, feed, receive } = openTab();
  const own = moments.createPost(draft('mine'))!;
  const say = (id: string, text: string, from = BEA) =>
    receive(
      { action: 'comment', postId: own.id, comment: { id, text, authorDid: from, authorName: '', createdAt: T } },
      from,
    );
  const texts = () => feed().posts[0]!.comments.map(({ text }) => text);
  await say('c', 'hers');
  await say('c', 'his', CAL);
  expect(texts()).toEqual(['hers', 'his']);
  // The event does not name the comment's writer, so it may remove only the sender's own comment
  // `c`.
  await receive({ action: 'del_comment', postId: own.id, commentId: 'c', at: T }, CAL);
  expect(texts()).toEqual(['hers']);

  // The author of a post can delete any comment under it. The deletion names the comment's writer, because two comments can have the same
  // id.
  const hers = post('p', {
    comments: [ME, CAL].map((by) => ({ id: 'c', text: by, authorDid: by, authorName: '', createdAt: T })),
  });
  await receive({ action: 'sync_resp', posts: [hers], at: T });
  expect(feed().posts.find(({ id }) => id === 'p')?.comments).toHaveLength(2);
  await receive({ action: 'del_comment', postId: 'p', commentId: 'c', commentAuthorDid: CAL, at: T });
  expect(feed().posts.find(({ id }) => id === 'p')?.comments).toMatchObject([{ authorDid: ME }]);
});

test('the user’s own posts move to another device by a backup, without posts that were deleted since', async () => {
  const old = openTab();
  for (const text of ['one', 'two', 'three']) old.moments.createPost(draft(text));
  await old.receive({ action: 'post', post: post('hers') });
  old.moments.updateProfile({ signature: 'hello' });
  // Packed while "two" still exists, so the backup holds a post that is deleted further down. The
  // trip through JSON leaves only what a stored backup can hold.
  const [packed, stale] = [JSON.stringify(old.moments.pack()), old.feed().posts.find(({ text }) => text === 'two')!];

  const records = createSharedRecords();
  // Without an identity `me()` is empty, so `takeIn` writes to the records and does not touch the
  // state. The tab opened next has to load the posts from there.
  const empty = messagingStore({ moments: emptyMoments, myIdentity: null });
  createMomentsStore({ store: empty, now: () => now, records: records.openTab() }).takeIn(JSON.parse(packed), ME);
  const phone = openTab(records);
  expect([phone.texts(), phone.feed().profile.signature]).toEqual([['one', 'three', 'two'], 'hello']);

  phone.moments.deletePost(stale);
  phone.moments.createPost(draft('four'));
  phone.moments.updateProfile({ signature: 'newer' });
  // Taking in the old backup must not bring back "two", which is marked as deleted, nor the motto
  // "hello", because a stored profile takes precedence over the packed one.
  phone.moments.takeIn(JSON.parse(packed), ME);
  expect([phone.texts(), phone.feed().profile.signature]).toEqual([['four', 'one', 'three'], 'newer']);
  // A deleted post also disappears from a device that only learns of the deletion from the account's copy at the gateway.
  const { deleted } = phone.feed();
  // `late` learns of the deletion through its records. `other` has separate records and keeps
  // "two", which shows that the backup alone does not remove it.
  const [third, other] = [createSharedRecords(), openTab(createSharedRecords())];
  const late = openTab(third);
  for (const one of [late, other]) one.moments.takeIn(JSON.parse(packed), ME);
  expect(late.texts()).toContain('two');
  // Writes the deletion straight to the shared records, past the store of `late`, which must
  // notice it by following them.
  createDeletedMoments(third.openTab()).add(deleted);
  third.settle();
  expect([late.texts(), other.texts()]).toEqual([['one', 'three'], expect.arrayContaining(['two'])]);
  // An invalid time in a damaged backup must not break the feed.
  phone.moments.takeIn({ posts: [post('wild', { authorDid: ME, createdAt: 1e300 })] }, ME);
  expect(new Date(phone.feed().posts[0]!.createdAt).getTime()).not.toBeNaN();
  phone.moments.deletePost({ id: 'wild', authorDid: ME });
  // A backup with posts of another account adds nothing.
  phone.moments.takeIn(JSON.parse(packed), CAL);
  // These are "four", "one" and "three". `takeIn` keeps only posts whose author is the given
  // owner, and none in this backup is by Cal.
  expect(phone.texts()).toHaveLength(3);
});

test('a backup whose posts do not fit into the storage adds none of them and fails with an error', () => {
  const old = openTab();
  // The texts have 600, 600 and 1,000 characters, together 2,200, for a storage with room for
  // 1,000.
  for (const text of ['one', 'two', 'three']) old.moments.createPost(draft(text.repeat(200)));
  const packed = JSON.parse(JSON.stringify(old.moments.pack()));
  const phone = openTab(createSharedRecords(1_000));
  phone.moments.createPost(draft('here'));
  expect(() => phone.moments.takeIn(packed, ME)).toThrow();
  // `takeIn` shows the posts before it saves them. When saving fails it removes each post it
  // added, so only the earlier one is left.
  expect(phone.texts()).toEqual(['here']);
});
