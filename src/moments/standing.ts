/** What of a feed still stands there. Everything that is shown or stored has come through here, from wherever it arrived. */
import { sameDid } from '../foundation/did';
import type { Did } from '../foundation/records';
import { deletedName, thinnedPosts } from '../messaging/stored/deletedMoments';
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

/** `deleted`: the names of what the user or its author has deleted. The same feed when all of it stands. */
export function standing(feed: Feed, deleted: ReadonlySet<string>, me: Did): Feed {
  const thinned = thinnedPosts(deleted);
  const withoutWords = (post: MomentPost): MomentPost => {
    if (!thinned.has(deletedName(me, post))) return post;
    const comments = those(post.comments, (one) => !deleted.has(deletedName(me, post, one)));
    return comments === post.comments ? post : { ...post, comments: [...comments] };
  };
  let posts = those(feed.posts, (post) => !deleted.has(deletedName(me, post)));
  const thinner = posts.map(withoutWords);
  if (thinner.some((post, i) => post !== posts[i])) posts = thinner;
  const notices = those(feed.notices, (notice) => isThere(notice, { posts }));
  return posts === feed.posts && notices === feed.notices ? feed : { posts, notices };
}
