/** The signals between friends' devices about the Moments feed. */
import {
  type Fields,
  readBoolean,
  readDid,
  readFilledText,
  readLine,
  readList,
  readText,
  readTime,
} from '../../foundation/readers';
import type { Did, Time } from '../../foundation/records';
import { type MomentComment, type MomentPost, parseMomentComment, parseMomentPost, readMomentTime } from '../moments';
import { encodeControl } from './encodeControl';

/** How many Moments posts the answer to a friend's request contains at most. */
export const MAX_POSTS_SENT_PER_FEED_REQUEST = 20;

/**
 * Names a post by its id and author, because two authors may use the same id. Without an author, all posts with this id
 * are meant.
 */
type OnPost = { postId: string; postAuthorDid?: Did };

export type MomentsEvent = { kind: 'moments' } & (
  | { action: 'post'; post: MomentPost }
  | { action: 'sync_req'; since: Time; at: Time }
  | { action: 'sync_resp'; posts: MomentPost[]; at: Time }
  | ({ action: 'like'; liked: boolean; name?: string; at: Time } & OnPost)
  /**
   * A person has removed their like. Their device tells only the author of the post, by the signal `like`. The author's device then sends
   * `del_like` to everybody who can see the post.
   */
  | { action: 'del_like'; postId: string; likeAuthorDid: Did; likedAt: Time; at: Time }
  | ({ action: 'comment'; comment: MomentComment } & OnPost)
  | { action: 'delete'; postId: string; at: Time }
  | ({ action: 'del_comment'; commentId: string; commentAuthorDid?: Did; at: Time } & OnPost)
);

type WithoutKind<E> = E extends { kind: 'moments' } ? Omit<E, 'kind'> : never;
/** A Moments signal as the sender's app creates it. `kind` is added when the signal is encoded. */
export type NewMomentsEvent = WithoutKind<MomentsEvent>;

const withoutAudience = (post: MomentPost): MomentPost => ({
  ...post,
  visibleDids: undefined,
  excludedDids: undefined,
});

/** Encodes a Moments signal. The lists of people who may or may not see a post are removed, because only its author may know them. */
export function encodeMomentsControl(event: NewMomentsEvent): string {
  if (event.action === 'post') return encodeControl('moments', { ...event, post: withoutAudience(event.post) });
  if (event.action === 'sync_resp')
    return encodeControl('moments', { ...event, posts: event.posts.map(withoutAudience) });
  return encodeControl('moments', event);
}

const readId = (value: unknown) => readText(value, 64);

export function parseMomentsEvent(fields: Fields): MomentsEvent | null {
  const kind = 'moments';
  const [postId, at] = [readId(fields.postId), readMomentTime(fields.at)];
  const postAuthorDid = readDid(fields.postAuthorDid);
  switch (fields.action) {
    case 'post': {
      const post = parseMomentPost(fields.post, false);
      return post && { kind, action: 'post', post };
    }
    case 'sync_req':
      return { kind, action: 'sync_req', since: readTime(fields.since) ?? 0, at };
    case 'sync_resp': {
      const posts = readList(fields.posts, MAX_POSTS_SENT_PER_FEED_REQUEST, (post) => parseMomentPost(post, true));
      return posts ? { kind, action: 'sync_resp', posts, at } : null;
    }
    case 'delete':
      return postId && readFilledText(fields.postId) ? { kind, action: 'delete', postId, at } : null;
    case 'like': {
      const liked = readBoolean(fields.liked);
      if (postId === undefined || liked === undefined) return null;
      return { kind, action: 'like', postId, liked, name: readLine(fields.name, 32), at, postAuthorDid };
    }
    case 'del_like': {
      const [likeAuthorDid, likedAt] = [readDid(fields.likeAuthorDid), readTime(fields.likedAt)];
      if (!postId || !likeAuthorDid || likedAt === undefined) return null;
      return { kind, action: 'del_like', postId, likeAuthorDid, likedAt, at };
    }
    case 'comment': {
      const comment = parseMomentComment(fields.comment);
      return comment && postId !== undefined ? { kind, action: 'comment', postId, comment, postAuthorDid } : null;
    }
    case 'del_comment': {
      const [commentId, commentAuthorDid] = [readId(fields.commentId), readDid(fields.commentAuthorDid)];
      if (postId === undefined || commentId === undefined) return null;
      return { kind, action: 'del_comment', postId, commentId, commentAuthorDid, at, postAuthorDid };
    }
    default:
      return null;
  }
}
