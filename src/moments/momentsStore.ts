/**
 * Changes the state `moments` and its stored records, which nothing else writes. All tabs share these records and write them as a whole, so
 * each tab first loads what is stored and then applies its own changes.
 */
import { reportSettingRefused } from '../device/deviceSetting';
import type { Store } from '../foundation/app';
import { randomHex } from '../foundation/bytes';
import { sameDid } from '../foundation/did';
import { ErrorForUser } from '../foundation/ErrorForUser';
import { readFields, readList } from '../foundation/readers';
import type { Did, MediaDescriptor } from '../foundation/records';
import { onWindowEvent } from '../foundation/windowEvents';
import {
  createDeletedMoments,
  deletedName,
  describeDeleted,
  likeRef,
  likesEndedAt,
} from '../messaging/stored/deletedMoments';
import type { MomentsEvent } from '../protocol/controls/momentsEvent';
import { type MomentComment, type MomentLike, type MomentPost, parseStoredMoment } from '../protocol/moments';
import { maySee } from './audience';
import {
  addComment,
  addPost,
  all,
  type CommentRef,
  type Feed,
  type FeedChange,
  findPost,
  like,
  mergePost,
  type PostRef,
  readNotices,
  removeNotices,
  removePost,
  replacePhoto,
} from './feedChanges';
import { newestNotices, newestPosts } from './feedLimits';
import { emptyMoments, type MomentsProfile } from './momentsState';
import { newMomentId } from './newMomentId';
import { deletedBy, isDeletion, type Receipt, remoteChange } from './remoteChange';
import { createStoredFeed, type LocalRecords, localRecords, readDeleted, readProfile } from './storedFeed';
import { withoutDeleted } from './withoutDeleted';

/**
 * How long the feed waits before it saves what friends have sent, so that posts and comments that arrive together are saved together. Each
 * save writes the whole list.
 */
const FEED_SAVE_DELAY_MS = 100;
/**
 * If two tabs save the feed at the same moment, the changes of one are lost. For this time after saving, each tab checks that its changes
 * are still stored, and applies them again if not.
 */
const CHECK_THAT_FEED_CHANGES_ARE_STILL_STORED_FOR_MS = 3_000;

const MAX_IMAGES_PER_POST = 9;
const MAX_POST_COMMENT_CHARS = 500;

export type NewPost = Omit<MomentPost, 'id' | 'createdAt' | 'likes' | 'comments'>;
export type NewComment = Omit<MomentComment, 'id' | 'createdAt'>;

type Deps = { store: Store; now(): number; records?: LocalRecords };

export function createMomentsStore({ store, now, records = localRecords }: Deps) {
  const stored = createStoredFeed(records);
  const deleted = createDeletedMoments(records);
  let changes: { id: string; change: FeedChange; storedAt: number }[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;
  /**
   * Functions to call after the next attempt to save, even if the storage was full. The code that has received a friend's post, comment or
   * like waits for this before the delivery is confirmed.
   */
  let waiting: (() => void)[] = [];

  const me = () => store.get().myIdentity?.did ?? '';
  const getState = () => store.get().moments;
  /** The ids of posts, comments and likes that the user is deleting at this moment. They are hidden, but not marked as deleted yet. */
  let hiddenNames: readonly string[] = [];
  const known = () => {
    const all = deleted.load();
    return hiddenNames.length ? describeDeleted([...all.names, ...hiddenNames]) : all;
  };
  const withoutDeletedEntries = (feed: Feed): Feed => withoutDeleted(feed, known(), me());
  function show(feed: Feed): void {
    const { posts, notices } = withoutDeletedEntries({
      posts: newestPosts(feed.posts, me()),
      notices: newestNotices(feed.notices),
    });
    store.set('moments', (old) => ({ ...old, posts, notices, deleted: deleted.own() }));
  }

  /**
   * Loads what other tabs have stored, and applies this tab's latest changes to it. Returns true if the feed has to be saved because of
   * that.
   */
  function mergeStored(): boolean {
    const news = stored.news();
    if (!news) {
      const known = getState();
      const feed = withoutDeletedEntries(known);
      if (feed !== known || known.deleted !== deleted.own()) show(feed);
      return feed !== known;
    }
    changes =
      news === 'cleared'
        ? []
        : changes.filter(({ storedAt }) => now() - storedAt < CHECK_THAT_FEED_CHANGES_ARE_STILL_STORED_FOR_MS);
    const theirs = stored.load(me());
    const feed = withoutDeletedEntries(
      changes.reduce((all, { id, change }) => (stored.isKnown(id) ? all : change(all)), theirs),
    );
    show(feed);
    return feed !== theirs;
  }

  /** Saves the feed. Returns false if the local storage is full. The changes then exist only in this tab. */
  function save(): boolean {
    clearTimeout(timer);
    timer = undefined;
    mergeStored();
    const kept = stored.save(
      getState(),
      me(),
      changes.map(({ id }) => id),
    );
    if (kept) show(kept);
    for (const one of changes) one.storedAt = Math.min(one.storedAt, now());
    for (const done of waiting) done();
    waiting = [];
    return kept !== null;
  }

  /** Shows a change of the feed without saving it. Returns false if there is nothing to save. */
  function applyWithoutSaving(change: FeedChange): boolean {
    const wasBehind = mergeStored();
    const next = withoutDeletedEntries(change(getState()));
    if (next === getState()) return wasBehind;
    changes.push({ id: randomHex(4), change, storedAt: Number.POSITIVE_INFINITY });
    show(next);
    return true;
  }
  const apply = (change: FeedChange): boolean => applyWithoutSaving(change) && save();

  /**
   * Marks posts, comments and likes as deleted, so that they stay hidden even if they arrive again. Returns false if the feed contained
   * none of them.
   */
  function markDeleted(names: readonly string[]): boolean {
    deleted.add(names);
    return mergeStored();
  }

  /**
   * Changes the cover picture or the motto under the user's name (`signature`). A field that `patch` sets to undefined is removed; fields
   * that `patch` does not mention stay. If the local storage is full, this tells the user and returns false, and the change exists only in
   * this tab.
   */
  function updateProfile(patch: Partial<MomentsProfile>): boolean {
    const profile = { ...stored.loadProfile(), ...patch };
    const isKept = stored.saveProfile(profile);
    store.set('moments', (old) => ({ ...old, profile }));
    if (!isKept) reportSettingRefused();
    return isKept;
  }

  return {
    /**
     * Loads the stored feed and follows the other tabs. Returns a function that stops this and clears the state, so that the next account
     * does not see it.
     */
    start(): () => void {
      const loadProfile = () => store.set('moments', (old) => ({ ...old, profile: stored.loadProfile() }));
      const follow = () => mergeStored() && save();
      show(stored.load(me()));
      loadProfile();
      const leave = records.follow(() => {
        loadProfile();
        follow();
      });
      // The list of contacts from the gateway also says which posts, comments and likes were deleted on another device. When it arrives,
      // remove them from the feed here, too.
      const ignore = onWindowEvent('halvex:people:arrived', follow);
      return () => {
        leave();
        ignore();
        clearTimeout(timer);
        changes = [];
        waiting = [];
        store.set('moments', emptyMoments);
      };
    },

    updateProfile,

    /** The parts of the feed that belong in a backup: the user's own posts, their profile, and what was deleted. */
    pack: (): unknown => ({
      posts: getState().posts.filter(({ authorDid }) => sameDid(authorDid, me())),
      profile: { ...getState().profile, deleted: deleted.own() },
    }),

    /**
     * Adds the user's own posts from a backup, if they are missing here. While the account is not open yet, they are stored but not shown.
     * If there is no space for them, this throws an error and adds nothing.
     */
    takeIn(packed: unknown, owner: Did): void {
      const { posts, profile } = readFields(packed) ?? {};
      deleted.add(readDeleted(profile));
      const next = stored.hasProfile() ? stored.loadProfile() : readProfile(profile);
      const own = readList(posts, Number.POSITIVE_INFINITY, parseStoredMoment) ?? [];
      const isHere = (post: MomentPost) => findPost(getState().posts, post) !== undefined;
      const news = own.filter((post) => sameDid(post.authorDid, owner) && !isHere(post));
      const add = all(...news.map(addPost));
      let hasRoom = true;
      if (me()) {
        updateProfile(next);
        hasRoom = !applyWithoutSaving(add) || save();
        if (!hasRoom) apply(all(...news.map(removePost)));
      } else {
        stored.saveProfile(next);
        hasRoom = stored.save(withoutDeleted(add(stored.load(owner)), deleted.load(), owner), owner, []) !== null;
      }
      if (!hasRoom) throw new ErrorForUser('common.storageFull');
    },

    /** Returns null if the local storage is too full for the post. */
    createPost({ text, images, location, ...post }: NewPost): MomentPost | null {
      const createdAt = now();
      const created: MomentPost = {
        id: newMomentId('mom', createdAt),
        ...post,
        text: text.trim(),
        images: images.slice(0, MAX_IMAGES_PER_POST),
        location: location?.trim() || undefined,
        likes: [],
        comments: [],
        createdAt,
      };
      if (apply(addPost(created))) return created;
      apply(removePost(created));
      return null;
    },

    /** Hides a post, comment or like. The returned function shows it again, unless it was deleted meanwhile. */
    hide(ref: PostRef, word?: CommentRef): () => void {
      const post = findPost(getState().posts, ref);
      const name = deletedName(me(), ref, word);
      hiddenNames = [...hiddenNames, name];
      show(getState());
      return () => {
        hiddenNames = hiddenNames.filter((one) => one !== name);
        if (post) apply(mergePost(post));
      };
    },

    deletePost: (ref: PostRef): void => void (markDeleted([deletedName(me(), ref)]) && save()),
    deletedAmong<P extends PostRef>(posts: readonly P[]): P[] {
      const { names } = deleted.load();
      return posts.filter((post) => names.has(deletedName(me(), post)));
    },

    /**
     * Adds the user's like to the post, or removes it. Returns null if the post does not exist any more. `isFirst` is true if the user has
     * not liked the post before.
     */
    toggleLike(ref: PostRef, did: Did, name: string): { liked: boolean; like: MomentLike; isFirst?: boolean } | null {
      const post = findPost(getState().posts, ref);
      if (!post) return null;
      const given = post.likes.find((one) => sameDid(one.did, did));
      if (given) {
        if (markDeleted([deletedName(me(), ref, likeRef(did, given.createdAt))])) save();
        return { liked: false, like: given };
      }
      const endedAt = likesEndedAt(known(), me(), ref, did);
      const one = { did, name, createdAt: Math.max(now(), (endedAt ?? 0) + 1) };
      apply(like(ref, one));
      return { liked: true, like: one, isFirst: endedAt === undefined };
    },

    /** Returns the new comment, or null if its text is blank or the post does not exist any more. */
    addComment(ref: PostRef, comment: NewComment): MomentComment | null {
      const text = comment.text.trim().slice(0, MAX_POST_COMMENT_CHARS);
      if (!text || !findPost(getState().posts, ref)) return null;
      const createdAt = now();
      const created = { id: newMomentId('cmt', createdAt), ...comment, text, createdAt };
      apply(addComment(ref, created));
      return findPost(getState().posts, ref) ? created : null;
    },

    /** Deletes a comment or like under a post. */
    deleteCommentOrLike: (ref: PostRef, word: CommentRef): void =>
      void (markDeleted([deletedName(me(), ref, word)]) && save()),

    /** Called when a photo that existed only on this device has been uploaded. Replaces the local photo in its post by the uploaded one. */
    replacePhoto: (ref: PostRef, cid: string, photo: MediaDescriptor): void =>
      void apply(replacePhoto(ref, cid, photo)),

    markAllNoticesRead(): void {
      if (getState().notices.some(({ read }) => !read)) apply(readNotices(getState().notices));
    },
    clearNotices: (): void => void apply(removeNotices(getState().notices)),

    /**
     * Applies a post, comment, like or deletion of a friend to the feed. Resolves after the attempt to store the change, even if the
     * storage was full.
     */
    applyRemoteEvent(event: MomentsEvent, receipt: Receipt): Promise<void> {
      const hasChanged = isDeletion(event)
        ? markDeleted(deletedBy(event, receipt, getState().posts))
        : applyWithoutSaving(remoteChange(event, receipt));
      if (hasChanged) timer ??= setTimeout(save, FEED_SAVE_DELAY_MS);
      return new Promise((done) => {
        if (timer === undefined) done();
        else waiting.push(done);
      });
    },

    /** The user's own posts that this friend may see, the newest first. They do not say who else may see them. */
    getVisiblePostsForPeer: (viewer: Did, since = 0, limit = 20): MomentPost[] =>
      getState()
        .posts.filter((post) => sameDid(post.authorDid, me()) && post.createdAt >= since && maySee(post, viewer))
        .slice(0, limit)
        .map((post) => ({ ...post, visibleDids: undefined, excludedDids: undefined })),
  };
}

export type MomentsStore = ReturnType<typeof createMomentsStore>;

declare module '../foundation/app' {
  interface Services {
    momentsStore: MomentsStore;
  }
}
