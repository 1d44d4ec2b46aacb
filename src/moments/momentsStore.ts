/**
 * The only one that changes `moments` in the state, and what is stored of it. All tabs share the same records, and each writes them
 * whole: it applies its own changes to what is stored at that moment.
 */
import type { Store } from '../foundation/app';
import { randomHex } from '../foundation/bytes';
import { sameDid } from '../foundation/did';
import { ErrorForUser } from '../foundation/ErrorForUser';
import { readFields, readList } from '../foundation/readers';
import type { Did, MediaDescriptor } from '../foundation/records';
import { type MomentComment, type MomentPost, parseStoredMoment } from '../protocol/moments';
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
  type PostRef,
  readNotices,
  removeComment,
  removeNotices,
  removePost,
  replacePhoto,
  unlike,
} from './feedChanges';
import { newestNotices, newestPosts } from './feedLimits';
import { emptyMoments, type MomentsProfile } from './momentsState';
import { newMomentId } from './newMomentId';
import { type Receipt, remoteChange } from './remoteChange';
import { createStoredFeed, type LocalRecords, localRecords, MOST_DELETED, readProfile } from './storedFeed';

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
  let changes: { id: string; change: FeedChange; storedAt: number }[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** Whoever handed in an event that is not stored yet. */
  let waiting: (() => void)[] = [];

  const me = () => store.get().myIdentity?.did ?? '';
  const getState = () => store.get().moments;
  const show = ({ posts, notices }: Feed) =>
    store.set('moments', (old) => ({ ...old, posts: newestPosts(posts, me()), notices: newestNotices(notices) }));

  /** Shows what is stored now. True when another tab wrote it without what this one has changed lately. */
  function catchUp(): boolean {
    const news = stored.news();
    if (!news) return false;
    changes = news === 'cleared' ? [] : changes.filter(({ storedAt }) => now() - storedAt < LOOK_AFTER_MS);
    const theirs = stored.load(me());
    const feed = changes.reduce((all, { id, change }) => (stored.isKnown(id) ? all : change(all)), theirs);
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
    catchUp();
    const next = change(getState());
    if (next === getState()) return false;
    changes.push({ id: randomHex(4), change, storedAt: Number.POSITIVE_INFINITY });
    show(next);
    return true;
  }
  const apply = (change: FeedChange): boolean => begin(change) && save();

  /** A field that is undefined goes. */
  function updateProfile(patch: Partial<MomentsProfile>): void {
    const profile = { ...stored.loadProfile(), ...patch };
    stored.saveProfile(profile);
    store.set('moments', (old) => ({ ...old, profile }));
  }

  return {
    /** Reads what is stored, and follows the other tabs. The undo forgets it: the next account must not see it. */
    start(): () => void {
      const loadProfile = () => store.set('moments', (old) => ({ ...old, profile: stored.loadProfile() }));
      show(stored.load(me()));
      loadProfile();
      const leave = records.follow(() => {
        loadProfile();
        if (catchUp()) save();
      });
      return () => {
        leave();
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
      profile: getState().profile,
    }),

    /**
     * Adds the own posts that are not here. Before the first start of their account they are only stored. Fails where there is no room
     * for them, and adds none then.
     */
    takeIn(packed: unknown, owner: Did): void {
      const { posts, profile } = readFields(packed) ?? {};
      const [known, theirs] = [stored.loadProfile(), readProfile(profile)];
      const deleted = [...new Set([...(theirs.deleted ?? []), ...(known.deleted ?? [])])].slice(-MOST_DELETED);
      const next = { ...(stored.hasProfile() ? known : theirs), deleted };
      const own = readList(posts, Number.POSITIVE_INFINITY, parseStoredMoment) ?? [];
      const isHere = (post: MomentPost) => findPost(getState().posts, post) !== undefined;
      const news = own.filter((post) => sameDid(post.authorDid, owner) && !deleted.includes(post.id) && !isHere(post));
      const add = all(...news.map(addPost));
      let hasRoom = true;
      if (me()) {
        updateProfile(next);
        hasRoom = !begin(add) || save();
        if (!hasRoom) apply(all(...news.map(removePost)));
      } else {
        stored.saveProfile(next);
        hasRoom = stored.save(add(stored.load(owner)), owner, []) !== null;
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

    /** Answers the post that was there. */
    deletePost(ref: PostRef): MomentPost | undefined {
      const post = findPost(getState().posts, ref);
      if (sameDid(ref.authorDid, me()))
        updateProfile({ deleted: [...(stored.loadProfile().deleted ?? []), ref.id].slice(-MOST_DELETED) });
      apply(removePost(ref));
      return post;
    },

    toggleLike(ref: PostRef, did: Did, name: string): { liked: boolean; post?: MomentPost } {
      const known = findPost(getState().posts, ref);
      if (!known) return { liked: false };
      const liked = !known.likes.some((one) => sameDid(one.did, did));
      apply(liked ? like(ref, { did, name, createdAt: now() }) : unlike(ref, did));
      return { liked, post: findPost(getState().posts, ref) };
    },

    /** Null for a blank text, and where the post is gone. */
    addComment(ref: PostRef, comment: NewComment): { comment: MomentComment; post: MomentPost } | null {
      const text = comment.text.trim().slice(0, MOST_OF_A_COMMENT);
      if (!text || !findPost(getState().posts, ref)) return null;
      const createdAt = now();
      const created = { id: newMomentId('cmt', createdAt), ...comment, text, createdAt };
      apply(addComment(ref, created));
      const post = findPost(getState().posts, ref);
      return post ? { comment: created, post } : null;
    },

    deleteComment(ref: PostRef, comment: CommentRef): MomentPost | undefined {
      apply(removeComment(ref, comment));
      return findPost(getState().posts, ref);
    },

    /** Once it has been uploaded. */
    replacePhoto: (ref: PostRef, cid: string, photo: MediaDescriptor): void =>
      void apply(replacePhoto(ref, cid, photo)),

    markAllNoticesRead(): void {
      if (getState().notices.some(({ read }) => !read)) apply(readNotices(getState().notices));
    },
    clearNotices: (): void => void apply(removeNotices(getState().notices)),

    /** Resolves once it is stored. */
    applyRemoteEvent(event: Parameters<typeof remoteChange>[0], receipt: Receipt): Promise<void> {
      if (begin(remoteChange(event, receipt))) timer ??= setTimeout(save, TOGETHER_MS);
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
