/** What of a feed still stands there. Everything that is shown or stored has come through here, from wherever it arrived. */
import { sameDid } from '../foundation/did';
import type { Did } from '../foundation/records';
import { type Deleted, deletedName, likesEndedAt } from '../messaging/stored/deletedMoments';
import type { MomentPost } from '../protocol/moments';
import type { Feed } from './feedChanges';
import type { MomentNotice } from './momentsState';

/** The same list when all stay. */
function those<T>(list: readonly T[], stays: (entry: T) => boolean): readonly T[] {
  const kept = list.filter(stays);
  return kept.length === list.length ? list : kept;
}

/** What the user was told of is there, and so it may stand among the notices. */
function isThere({ kind, postId, actorDid, id }: MomentNotice, { posts }: Pick<Feed, 'posts'>): boolean {
  const isTheirs = { like: hasLike, comment: hasComment, post: isAuthor, mention: isAuthor }[kind];
  return posts.some((post) => post.id === postId && isTheirs(post, actorDid, id));
}
const isAuthor = ({ authorDid }: MomentPost, did: Did) => sameDid(authorDid, did);
const hasLike = ({ likes }: MomentPost, did: Did) => likes.some((one) => sameDid(one.did, did));
const hasComment = ({ comments }: MomentPost, did: Did, noticeId: string) =>
  comments.some((one) => sameDid(one.authorDid, did) && noticeId.endsWith(`_${one.id}`));

/** `deleted`: what the user or its author has deleted. The same feed when all of it stands. */
export function standing(feed: Feed, deleted: Deleted, me: Did): Feed {
  const { names, thinned } = deleted;
  const withoutWords = (post: MomentPost): MomentPost => {
    if (!thinned.has(deletedName(me, post))) return post;
    const comments = those(post.comments, (one) => !names.has(deletedName(me, post, one)));
    const likes = those(post.likes, (one) => one.createdAt > (likesEndedAt(deleted, me, post, one.did) ?? -1));
    if (comments === post.comments && likes === post.likes) return post;
    return { ...post, comments: [...comments], likes: [...likes] };
  };
  let posts = those(feed.posts, (post) => !names.has(deletedName(me, post)));
  const thinner = posts.map(withoutWords);
  if (thinner.some((post, i) => post !== posts[i])) posts = thinner;
  const notices = those(feed.notices, (notice) => isThere(notice, { posts }));
  return posts === feed.posts && notices === feed.notices ? feed : { posts, notices };
}
