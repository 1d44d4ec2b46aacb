/** Turns a post, comment, like or deletion that a friend has sent into a change of the feed. The sender always counts as its author. */
import { sameDid } from '../foundation/did';
import type { Did, MediaDescriptor } from '../foundation/records';
import { deletedName, likeRef } from '../messaging/stored/deletedMoments';
import type { MomentsEvent } from '../protocol/controls/momentsEvent';
import type { MomentComment, MomentPost } from '../protocol/moments';
import { isMentioned, maySee } from './audience';
import {
  addComment,
  addNotice,
  addPost,
  all,
  type FeedChange,
  findPost,
  isComment,
  like,
  mergePost,
} from './feedChanges';
import type { MomentNotice } from './momentsState';
import { newMomentId } from './newMomentId';

export type Sender = {
  did: Did;
  /** The name that this person gave themselves, not the user's private name for them. */
  name: string;
  avatar?: MediaDescriptor;
};

/**
 * `at` is the time at which the gateway accepted the friend's post, comment or like. If the sender names a later time, it is corrected to
 * `at`, because the sender's clock may be wrong.
 */
export type Receipt = { sender: Sender; me: Did; at: number };

const withTimeAtMost = <T extends { createdAt: number }>(one: T, at: number): T =>
  one.createdAt > at ? { ...one, createdAt: at } : one;

const fromSender = (post: MomentPost, { sender, at }: Receipt): MomentPost =>
  withTimeAtMost(
    {
      ...post,
      authorDid: sender.did,
      authorName: sender.name || post.authorName,
      authorAvatar: sender.avatar ?? post.authorAvatar,
      likes: post.likes.map((one) => withTimeAtMost(one, at)),
      comments: post.comments.map((one) => withTimeAtMost(one, at)),
    },
    at,
  );

const previewOf = ({ text, images }: MomentPost) => text || (images.length ? `[${images.length}张图片]` : '');

type News = Pick<MomentNotice, 'id' | 'kind' | 'createdAt'> & { previewText?: string };
const noticeOf = (post: MomentPost, { sender }: Receipt, news: News) =>
  addNotice({
    postId: post.id,
    actorDid: sender.did,
    actorName: sender.name,
    actorAvatar: sender.avatar,
    previewText: previewOf(post),
    previewImage: post.images[0],
    read: false,
    ...news,
  });

type EventOf<A extends MomentsEvent['action']> = Extract<MomentsEvent, { action: A }>;

function takePost({ post: sent }: EventOf<'post'>, receipt: Receipt): FeedChange {
  const post = fromSender(sent, receipt);
  const notice = noticeOf(post, receipt, {
    id: newMomentId('ntc', receipt.at),
    kind: isMentioned(post, receipt.me) ? 'mention' : 'post',
    createdAt: post.createdAt,
  });
  return (feed) => (findPost(feed.posts, post) ? feed : all(addPost(post), notice)(feed));
}

type Meant = { postId: string; postAuthorDid?: Did };
/** Whether a friend's comment, like or deletion is about this post. Always false for a post of the user that the friend may not see. */
const isMeant =
  ({ postId, postAuthorDid }: Meant, { sender, me }: Receipt) =>
  (post: MomentPost) =>
    post.id === postId &&
    (!postAuthorDid || sameDid(post.authorDid, postAuthorDid)) &&
    (!sameDid(post.authorDid, me) || maySee(post, sender.did));

const onPost =
  (event: Meant, receipt: Receipt, change: (post: MomentPost) => FeedChange): FeedChange =>
  (feed) =>
    all(...feed.posts.filter(isMeant(event, receipt)).map(change))(feed);

function takeLike(event: EventOf<'like'>, receipt: Receipt): FeedChange {
  const { sender, me } = receipt;
  const createdAt = Math.min(event.at, receipt.at);
  return onPost(event, receipt, (post) => {
    const liked = like(post, { did: sender.did, name: sender.name, createdAt });
    if (!sameDid(post.authorDid, me)) return liked;
    const id = `ntc_${createdAt}_${sender.did.slice(-6)}`;
    return all(liked, noticeOf(post, receipt, { id, kind: 'like', createdAt }));
  });
}

function takeComment(event: EventOf<'comment'>, receipt: Receipt): FeedChange {
  const { sender, me, at } = receipt;
  const comment: MomentComment = withTimeAtMost(
    { ...event.comment, authorDid: sender.did, authorName: sender.name || event.comment.authorName },
    at,
  );
  const { id, createdAt, text } = comment;
  return onPost(event, receipt, (post) => {
    if (post.comments.some(isComment(comment))) return all();
    const isForMe = sameDid(post.authorDid, me) || sameDid(comment.replyToDid, me);
    if (!isForMe) return addComment(post, comment);
    const noticeId = `ntc_${createdAt}_${sender.did.slice(-6)}_${id}`;
    const news = { id: noticeId, kind: 'comment', createdAt, previewText: text } as const;
    return all(addComment(post, comment), noticeOf(post, receipt, news));
  });
}

/**
 * Finds the comment that a person deletes. They can delete their own comments, and all comments under their own post. If their device does
 * not say who wrote the comment, their own comment is preferred.
 */
function commentDeletedBy({ commentId: id, commentAuthorDid }: EventOf<'del_comment'>, did: Did, post: MomentPost) {
  const own = { id, authorDid: did };
  if (!sameDid(post.authorDid, did)) return own;
  if (commentAuthorDid) return { id, authorDid: commentAuthorDid };
  return post.comments.find(isComment(own)) ?? post.comments.find((one) => one.id === id);
}

/** True if a friend's device reports that a post, comment or like was deleted. */
export const isDeletion = (event: MomentsEvent): event is Deletion =>
  ['delete', 'del_comment', 'del_like'].includes(event.action) || (event.action === 'like' && !event.liked);

/**
 * The ids of the posts, comments and likes that the sender has deleted, made by `deletedName`. Leaves out those that the sender may not
 * delete.
 */
export function deletedBy(event: Deletion, receipt: Receipt, posts: readonly MomentPost[]): string[] {
  const { sender, me } = receipt;
  const theirs = { id: event.postId, authorDid: sender.did };
  if (event.action === 'delete') return [deletedName(me, theirs)];
  if (event.action === 'del_like') return [deletedName(me, theirs, likeRef(event.likeAuthorDid, event.likedAt))];
  return posts.filter(isMeant(event, receipt)).flatMap((post) => {
    const like = post.likes.find(({ did }) => sameDid(did, sender.did));
    const word =
      event.action === 'like' ? like && likeRef(like.did, like.createdAt) : commentDeletedBy(event, sender.did, post);
    return word ? [deletedName(me, post, word)] : [];
  });
}

/** Accepts only the sender's own posts from their answer to a request for posts. */
function takeAnswer({ posts }: EventOf<'sync_resp'>, receipt: Receipt): FeedChange {
  const theirs = posts.filter(
    ({ authorDid, visibility }) => sameDid(authorDid, receipt.sender.did) && visibility !== 'private',
  );
  return all(...theirs.map((post) => mergePost(fromSender(post, receipt))));
}

type Deletion = EventOf<'delete' | 'del_comment' | 'del_like' | 'like'>;

export function remoteChange(event: MomentsEvent, receipt: Receipt): FeedChange {
  switch (event.action) {
    case 'post':
      return event.post.visibility === 'private' ? all() : takePost(event, receipt);
    case 'sync_resp':
      return takeAnswer(event, receipt);
    case 'like':
      return takeLike(event, receipt);
    case 'comment':
      return takeComment(event, receipt);
    default:
      return all();
  }
}
