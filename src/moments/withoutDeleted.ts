/**
 * Removes deleted posts, comments, likes and notices from a feed. The feed passes through here whenever it is shown or stored, wherever its
 * parts came from.
 */
import { sameDid } from '../foundation/did';
import type { Did } from '../foundation/records';
import { type Deleted, deletedName, likesEndedAt } from '../messaging/stored/deletedMoments';
import type { MomentPost } from '../protocol/moments';
import type { Feed } from './feedChanges';
import type { MomentNotice } from './momentsState';

/** Filters a list, but returns the same list if nothing is removed. */
function filtered<T>(list: readonly T[], stays: (entry: T) => boolean): readonly T[] {
  const kept = list.filter(stays);
  return kept.length === list.length ? list : kept;
}

/** True if the post, like or comment that a notice is about still exists. */
function hasSubject({ kind, postId, actorDid, id }: MomentNotice, { posts }: Pick<Feed, 'posts'>): boolean {
  const isTheirs = { like: hasLike, comment: hasComment, post: isAuthor, mention: isAuthor }[kind];
  return posts.some((post) => post.id === postId && isTheirs(post, actorDid, id));
}
const isAuthor = ({ authorDid }: MomentPost, did: Did) => sameDid(authorDid, did);
const hasLike = ({ likes }: MomentPost, did: Did) => likes.some((one) => sameDid(one.did, did));
const hasComment = ({ comments }: MomentPost, did: Did, noticeId: string) =>
  comments.some((one) => sameDid(one.authorDid, did) && noticeId.endsWith(`_${one.id}`));

/** Removes everything from the feed that the user or other authors have deleted. Returns the same object if there was nothing to remove. */
export function withoutDeleted(feed: Feed, deleted: Deleted, me: Did): Feed {
  const { names, thinned } = deleted;
  const withoutDeletedCommentsAndLikes = (post: MomentPost): MomentPost => {
    if (!thinned.has(deletedName(me, post))) return post;
    const comments = filtered(post.comments, (one) => !names.has(deletedName(me, post, one)));
    const likes = filtered(post.likes, (one) => one.createdAt > (likesEndedAt(deleted, me, post, one.did) ?? -1));
    if (comments === post.comments && likes === post.likes) return post;
    return { ...post, comments: [...comments], likes: [...likes] };
  };
  let posts = filtered(feed.posts, (post) => !names.has(deletedName(me, post)));
  const thinner = posts.map(withoutDeletedCommentsAndLikes);
  if (thinner.some((post, i) => post !== posts[i])) posts = thinner;
  const notices = filtered(feed.notices, (notice) => hasSubject(notice, { posts }));
  return posts === feed.posts && notices === feed.notices ? feed : { posts, notices };
}
