/**
 * The only one that changes `moments` in the state, and what is stored of it. All tabs share the same records, and each writes them
 * whole: it applies its own changes to what is stored at that moment.
 */
import { tellUnstored } from '../device/deviceSetting';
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
import { standing } from './standing';
import { createStoredFeed, type LocalRecords, localRecords, readDeleted, readProfile } from './storedFeed';

/** Each write takes the whole list, so that all events of a moment share one. */
const TOGETHER_MS = 100;
/** Two tabs may write at the same time, neither of which has seen the other's. So long each one looks after its own changes. */
const LOOK_AFTER_MS = 3_000;

const MOST_IMAGES = 9;
const MOST_OF_A_COMMENT = 500;

export type NewPost = Omit<MomentPost, 'id' | 'createdAt' | 'likes' | 'comments'>;
export type NewComment = Omit<MomentComment, 'id' | 'createdAt'>;

type Deps = { store: Store; now(): number; records?: LocalRecords };

export function createMomentsStore({ store, now, records = localRecords }: Deps) {
  const stored = createStoredFeed(records);
  const deleted = createDeletedMoments(records);
  let changes: { id: string; change: FeedChange; storedAt: number }[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** Whoever handed in an event that is not stored yet. */
  let waiting: (() => void)[] = [];

  const me = () => store.get().myIdentity?.did ?? '';
  const getState = () => store.get().moments;
  /** What the user is deleting right now. */
  let leaving: readonly string[] = [];
  const known = () => {
    const all = deleted.load();
    return leaving.length ? describeDeleted([...all.names, ...leaving]) : all;
  };
  const stand = (feed: Feed): Feed => standing(feed, known(), me());
  function show(feed: Feed): void {
    const { posts, notices } = stand({
      posts: newestPosts(feed.posts, me()),
      notices: newestNotices(feed.notices),
    });
    store.set('moments', (old) => ({ ...old, posts, notices, deleted: deleted.own() }));
  }

  /** Shows what is stored now. True when that is not quite what this tab knows. */
  function catchUp(): boolean {
    const news = stored.news();
    if (!news) {
      const known = getState();
      const feed = stand(known);
      if (feed !== known || known.deleted !== deleted.own()) show(feed);
      return feed !== known;
    }
    changes = news === 'cleared' ? [] : changes.filter(({ storedAt }) => now() - storedAt < LOOK_AFTER_MS);
    const theirs = stored.load(me());
    const feed = stand(changes.reduce((all, { id, change }) => (stored.isKnown(id) ? all : change(all)), theirs));
    show(feed);
    return feed !== theirs;
  }

  /** False when it finds no room. It then holds in this tab, for as long as that is open. */
  function save(): boolean {
    clearTimeout(timer);
    timer = undefined;
    catchUp();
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

  /** Shows it at once. False when it changes nothing. */
  function begin(change: FeedChange): boolean {
    const wasBehind = catchUp();
    const next = stand(change(getState()));
    if (next === getState()) return wasBehind;
    changes.push({ id: randomHex(4), change, storedAt: Number.POSITIVE_INFINITY });
    show(next);
    return true;
  }
  const apply = (change: FeedChange): boolean => begin(change) && save();

  /** Whatever brings it back later. False when it was not there. */
  function forget(names: readonly string[]): boolean {
    deleted.add(names);
    return catchUp();
  }

  /** A field that is undefined goes. False, and the user reads it, where there is no room: it then holds in this tab alone. */
  function updateProfile(patch: Partial<MomentsProfile>): boolean {
    const profile = { ...stored.loadProfile(), ...patch };
    const isKept = stored.saveProfile(profile);
    store.set('moments', (old) => ({ ...old, profile }));
    if (!isKept) tellUnstored();
    return isKept;
  }

  return {
    /** Reads what is stored, and follows the other tabs. The undo forgets it: the next account must not see it. */
    start(): () => void {
      const loadProfile = () => store.set('moments', (old) => ({ ...old, profile: stored.loadProfile() }));
      const follow = () => catchUp() && save();
      show(stored.load(me()));
      loadProfile();
      const leave = records.follow(() => {
        loadProfile();
        follow();
      });
      // They may say what was deleted on another device.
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

    /** The user's own album and its cover. */
    pack: (): unknown => ({
      posts: getState().posts.filter(({ authorDid }) => sameDid(authorDid, me())),
      profile: { ...getState().profile, deleted: deleted.own() },
    }),

    /**
     * Adds the own posts that are not here. Before the first start of their account they are only stored. Fails where there is no room
     * for them, and adds none then.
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
        hasRoom = !begin(add) || save();
        if (!hasRoom) apply(all(...news.map(removePost)));
      } else {
        stored.saveProfile(next);
        hasRoom = stored.save(standing(add(stored.load(owner)), deleted.load(), owner), owner, []) !== null;
      }
      if (!hasRoom) throw new ErrorForUser('common.storageFull');
    },

    /** Null when the device has no room for it. */
    createPost({ text, images, location, ...post }: NewPost): MomentPost | null {
      const createdAt = now();
      const created: MomentPost = {
        id: newMomentId('mom', createdAt),
        ...post,
        text: text.trim(),
        images: images.slice(0, MOST_IMAGES),
        location: location?.trim() || undefined,
        likes: [],
        comments: [],
        createdAt,
      };
      if (apply(addPost(created))) return created;
      apply(removePost(created));
      return null;
    },

    /** A post, or what is said under it, is out of sight until the answer is called: whatever was not deleted by then is back. */
    hide(ref: PostRef, word?: CommentRef): () => void {
      const post = findPost(getState().posts, ref);
      const name = deletedName(me(), ref, word);
      leaving = [...leaving, name];
      show(getState());
      return () => {
        leaving = leaving.filter((one) => one !== name);
        if (post) apply(mergePost(post));
      };
    },

    deletePost: (ref: PostRef): void => void (forget([deletedName(me(), ref)]) && save()),
    deletedAmong<P extends PostRef>(posts: readonly P[]): P[] {
      const { names } = deleted.load();
      return posts.filter((post) => names.has(deletedName(me(), post)));
    },

    /** Null where the post is gone. `isFirst`: the user likes it, and has not taken that back before. */
    toggleLike(ref: PostRef, did: Did, name: string): { liked: boolean; like: MomentLike; isFirst?: boolean } | null {
      const post = findPost(getState().posts, ref);
      if (!post) return null;
      const given = post.likes.find((one) => sameDid(one.did, did));
      if (given) {
        if (forget([deletedName(me(), ref, likeRef(did, given.createdAt))])) save();
        return { liked: false, like: given };
      }
      const endedAt = likesEndedAt(known(), me(), ref, did);
      const one = { did, name, createdAt: Math.max(now(), (endedAt ?? 0) + 1) };
      apply(like(ref, one));
      return { liked: true, like: one, isFirst: endedAt === undefined };
    },

    /** Null for a blank text, and where the post is gone. */
    addComment(ref: PostRef, comment: NewComment): MomentComment | null {
      const text = comment.text.trim().slice(0, MOST_OF_A_COMMENT);
      if (!text || !findPost(getState().posts, ref)) return null;
      const createdAt = now();
      const created = { id: newMomentId('cmt', createdAt), ...comment, text, createdAt };
      apply(addComment(ref, created));
      return findPost(getState().posts, ref) ? created : null;
    },

    /** What somebody said under it. */
    deleteWord: (ref: PostRef, word: CommentRef): void => void (forget([deletedName(me(), ref, word)]) && save()),

    /** Once it has been uploaded. */
    replacePhoto: (ref: PostRef, cid: string, photo: MediaDescriptor): void =>
      void apply(replacePhoto(ref, cid, photo)),

    markAllNoticesRead(): void {
      if (getState().notices.some(({ read }) => !read)) apply(readNotices(getState().notices));
    },
    clearNotices: (): void => void apply(removeNotices(getState().notices)),

    /** Resolves once it is stored. */
    applyRemoteEvent(event: MomentsEvent, receipt: Receipt): Promise<void> {
      const hasChanged = isDeletion(event)
        ? forget(deletedBy(event, receipt, getState().posts))
        : begin(remoteChange(event, receipt));
      if (hasChanged) timer ??= setTimeout(save, TOGETHER_MS);
      return new Promise((done) => {
        if (timer === undefined) done();
        else waiting.push(done);
      });
    },

    /** The user's own that this friend may see, the newest first. Who else may is nobody's business. */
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
