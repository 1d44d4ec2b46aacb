/**
 * Functions that change the posts and notices of the feed. Applying a change twice has no further effect, so a tab can apply its latest
 * changes again after another tab has written the feed.
 */
import { normalizeDid, sameDid, toDidSet } from '../foundation/did';
import type { Did, MediaDescriptor } from '../foundation/records';
import type { MomentComment, MomentLike, MomentPost } from '../protocol/moments';
import type { MomentNotice, MomentsState } from './momentsState';

export type Feed = Pick<MomentsState, 'posts' | 'notices'>;
/** A function that changes the feed. It returns the same object if nothing changes. */
export type FeedChange = (feed: Feed) => Feed;

/** A post or comment is identified by its id and its author, because ids are made by the authors' devices and could be equal. */
type Ref = { id: string; authorDid: Did };
const isOne = (ref: Ref) => (one: Ref) => one.id === ref.id && sameDid(one.authorDid, ref.authorDid);

export type PostRef = Pick<MomentPost, 'id' | 'authorDid'>;
export const isPost: (ref: PostRef) => (post: PostRef) => boolean = isOne;
export type CommentRef = Pick<MomentComment, 'id' | 'authorDid'>;
export const isComment: (ref: CommentRef) => (comment: CommentRef) => boolean = isOne;

export const findPost = (posts: readonly MomentPost[], ref: PostRef): MomentPost | undefined => posts.find(isPost(ref));

const changePost =
  (ref: PostRef, change: (post: MomentPost) => MomentPost): FeedChange =>
  (feed) => {
    const index = feed.posts.findIndex(isPost(ref));
    const post = feed.posts[index];
    const next = post && change(post);
    return next && next !== post ? { ...feed, posts: feed.posts.with(index, next) } : feed;
  };

export const addPost =
  (post: MomentPost): FeedChange =>
  (feed) =>
    findPost(feed.posts, post) ? feed : { ...feed, posts: [post, ...feed.posts] };

/** Removes a post that could not be stored because the local storage was full. */
export const removePost =
  (ref: PostRef): FeedChange =>
  (feed) =>
    findPost(feed.posts, ref) ? { ...feed, posts: feed.posts.filter((post) => !isPost(ref)(post)) } : feed;

/** Sorts by time, so that all devices show likes and comments in the same order. */
const byTime = (a: { createdAt: number }, b: { createdAt: number }) => a.createdAt - b.createdAt;
const sorted = <T extends { createdAt: number }>(known: readonly T[], news: readonly T[]) =>
  news.length ? [...known, ...news].sort(byTime) : (known as T[]);

export const like = (ref: PostRef, one: MomentLike): FeedChange =>
  changePost(ref, (post) =>
    post.likes.some(({ did }) => sameDid(did, one.did)) ? post : { ...post, likes: sorted(post.likes, [one]) },
  );

export const addComment = (ref: PostRef, comment: MomentComment): FeedChange =>
  changePost(ref, (post) =>
    post.comments.some(isComment(comment)) ? post : { ...post, comments: sorted(post.comments, [comment]) },
  );

/** Used when a photo that was only stored on this device has been uploaded. Replaces the local photo in its post by the uploaded one. */
export const replacePhoto = (ref: PostRef, cid: string, photo: MediaDescriptor): FeedChange =>
  changePost(ref, (post) =>
    post.images.some((image) => image.cid === cid)
      ? { ...post, images: post.images.map((image) => (image.cid === cid ? photo : image)) }
      : post,
  );

/** Merges a post that its author has sent again with the stored one: new likes and comments are added, and nothing is removed. */
export const mergePost =
  (post: MomentPost): FeedChange =>
  (feed) => {
    if (!findPost(feed.posts, post)) return addPost(post)(feed);
    return changePost(post, (known) => {
      const likers = toDidSet(known.likes.map(({ did }) => did));
      const likes = post.likes.filter(({ did }) => !likers.has(normalizeDid(did)));
      const comments = post.comments.filter((one) => !known.comments.some(isComment(one)));
      if (!likes.length && !comments.length) return known;
      return { ...known, likes: sorted(known.likes, likes), comments: sorted(known.comments, comments) };
    })(feed);
  };

export const addNotice =
  (notice: MomentNotice): FeedChange =>
  (feed) =>
    feed.notices.some(({ id }) => id === notice.id) ? feed : { ...feed, notices: [notice, ...feed.notices] };

const changeNotices =
  (ids: ReadonlySet<string>, change: (notice: MomentNotice) => readonly MomentNotice[]): FeedChange =>
  (feed) => {
    const notices = feed.notices.flatMap((notice) => (ids.has(notice.id) ? change(notice) : notice));
    const isSame = notices.length === feed.notices.length && notices.every((notice, i) => notice === feed.notices[i]);
    return isSame ? feed : { ...feed, notices };
  };

const idsOf = (notices: readonly MomentNotice[]) => new Set(notices.map(({ id }) => id));

/** Marks the feed's notices as read, but only those that the user has seen, not those that arrived meanwhile. */
export const readNotices = (seen: readonly MomentNotice[]): FeedChange =>
  changeNotices(idsOf(seen), (notice) => [notice.read ? notice : { ...notice, read: true }]);

export const removeNotices = (seen: readonly MomentNotice[]): FeedChange => changeNotices(idsOf(seen), () => []);

export const all =
  (...changes: readonly FeedChange[]): FeedChange =>
  (feed) =>
    changes.reduce((next, change) => change(next), feed);
