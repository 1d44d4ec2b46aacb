/**
 * Limits how much of the feed is stored. The feed is in local storage, which is small and must always have space for the blocklist and the
 * app lock. The user's own posts are stored nowhere else, so posts of others are deleted first.
 */
import { normalizeDid, sameDid } from '../foundation/did';
import type { Did } from '../foundation/records';
import type { MomentComment, MomentPost } from '../protocol/moments';
import type { MomentNotice } from './momentsState';

/** The number of stored posts: up to this many of the user, and up to this many of all other people together. */
const MAX_STORED_POSTS_OF_USER_OR_ALL_FRIENDS = 300;
const MAX_STORED_FEED_NOTICES = 100;
/** If all stored posts together have more characters, posts of friends are deleted. Browsers allow about five million for the whole app. */
export const DELETE_FRIENDS_POSTS_IF_FEED_EXCEEDS_CHARS = 1_500_000;
const MAX_CHARS_OF_ALL_STORED_FEED_NOTICES = 300_000;
/**
 * The posts, comments or notices of one person may fill this share of the storage space. If the storage is full, data that exceeds
 * this share is deleted first.
 */
const MAX_FEED_STORAGE_SHARE_PER_PERSON_IF_FULL = 1 / 3;
/** This share of the storage space is reserved for the newest posts of friends, even if the user's own posts are large. */
const FEED_STORAGE_SHARE_OF_FRIENDS_POSTS_DELETED_LAST = 1 / 10;

const newestFirst = <T extends { createdAt: number }>(list: readonly T[]) =>
  [...list].sort((a, b) => b.createdAt - a.createdAt);

type Measure<T> = { whose(entry: T): Did; sizeOf?(entry: T): number };

/**
 * Divides posts, comments or notices into two lists: `beyond` has those that exceed their author's share of the storage space, and `within`
 * has the rest. If something has to be deleted, `beyond` goes first. Both lists begin with the oldest.
 */
function splitByShare<T extends { createdAt: number }>(
  entries: readonly T[],
  room: number,
  { whose, sizeOf = () => 1 }: Measure<T>,
) {
  const sums = new Map<Did, number>();
  const [beyond, within]: [T[], T[]] = [[], []];
  for (const entry of newestFirst(entries)) {
    const did = normalizeDid(whose(entry));
    const sum = (sums.get(did) ?? 0) + sizeOf(entry);
    sums.set(did, sum);
    (sum > MAX_FEED_STORAGE_SHARE_PER_PERSON_IF_FULL * room ? beyond : within).push(entry);
  }
  return { beyond: beyond.reverse(), within: within.reverse() };
}

/**
 * The posts, comments or notices to delete so that the list shrinks by `excess`: first those that exceed their author's share of the
 * storage space, then the oldest.
 */
function entriesToDrop<T extends { createdAt: number }>(
  entries: readonly T[],
  excess: number,
  room: number,
  measure: Measure<T>,
): Set<T> {
  const gone = new Set<T>();
  if (excess <= 0) return gone;
  const { beyond, within } = splitByShare(entries, room, measure);
  for (const entry of [...beyond, ...within]) {
    if (excess <= 0) break;
    gone.add(entry);
    excess -= measure.sizeOf?.(entry) ?? 1;
  }
  return gone;
}

const byAuthor = { whose: ({ authorDid }: MomentPost | MomentComment) => authorDid };
const byActor = { whose: ({ actorDid }: MomentNotice) => actorDid };

export function newestPosts(posts: readonly MomentPost[], me: Did): readonly MomentPost[] {
  const isOwn = ({ authorDid }: MomentPost) => sameDid(authorDid, me);
  const others = posts.filter((post) => !isOwn(post));
  const gone = entriesToDrop(
    others,
    others.length - MAX_STORED_POSTS_OF_USER_OR_ALL_FRIENDS,
    MAX_STORED_POSTS_OF_USER_OR_ALL_FRIENDS,
    byAuthor,
  );
  let left = MAX_STORED_POSTS_OF_USER_OR_ALL_FRIENDS;
  return newestFirst(posts).filter((post) => (isOwn(post) ? left-- > 0 : !gone.has(post)));
}

/**
 * The feed's notices are limited by their total length as well as by their number, because they contain descriptions of friends' photos,
 * which can be long.
 */
export function newestNotices(notices: readonly MomentNotice[]): readonly MomentNotice[] {
  const tooMany = entriesToDrop(notices, notices.length - MAX_STORED_FEED_NOTICES, MAX_STORED_FEED_NOTICES, byActor);
  const kept = newestFirst(notices).filter((notice) => !tooMany.has(notice));
  const sizeOf = (notice: MomentNotice) => jsonOf(notice).length;
  const excess = sum(kept.map(sizeOf)) - MAX_CHARS_OF_ALL_STORED_FEED_NOTICES;
  const tooLong = entriesToDrop(kept, excess, MAX_CHARS_OF_ALL_STORED_FEED_NOTICES, { ...byActor, sizeOf });
  return kept.filter((notice) => !tooLong.has(notice));
}

const texts = new WeakMap<object, string>();
/** The JSON of a post or notice. It is cached, because each time one of them changes, the whole list is written. */
export function jsonOf(entry: MomentPost | MomentNotice): string {
  const text = texts.get(entry) ?? JSON.stringify(entry);
  texts.set(entry, text);
  return text;
}

/** How many characters a comment or like takes in storage, with the comma after it. */
const sizeOf = (value: unknown) => JSON.stringify(value).length + 1;
const sum = (sizes: readonly number[]) => sizes.reduce((all, one) => all + one, 0);

/** Removes the given comments or likes, in their order, until the posts are shorter by `excess` characters. */
function withoutOldest(
  posts: readonly MomentPost[],
  field: 'comments' | 'likes',
  words: readonly unknown[],
  excess: number,
) {
  const gone = new Set<unknown>();
  for (const word of words) {
    if (excess <= 0) break;
    gone.add(word);
    excess -= sizeOf(word);
  }
  const trimmed = posts.map((post) =>
    post[field].some((word) => gone.has(word))
      ? { ...post, [field]: (post[field] as readonly unknown[]).filter((word) => !gone.has(word)) }
      : post,
  );
  return { kept: gone.size ? trimmed : posts, excess };
}

/**
 * Deletes parts of the feed until it fits into `room` characters. Returns the same list if it fits already. Deletes first the comments of
 * people who exceed their share of the storage, and then the oldest posts of others, except for the share that is reserved for them. If
 * that is not enough, deletes the oldest likes, the oldest comments, and then the remaining posts of others.
 */
export function fitPosts(posts: readonly MomentPost[], me: Did, room: number): readonly MomentPost[] {
  const sizeOfPost = (post: MomentPost) => jsonOf(post).length + 1;
  const sizeOfAll = (list: readonly MomentPost[]) => sum(list.map(sizeOfPost));
  const isOfOthers = ({ authorDid }: Pick<MomentPost, 'authorDid'>) => !sameDid(authorDid, me);
  let excess = sizeOfAll(posts) + 1 - room;
  if (excess <= 0) return posts;
  let kept = posts;
  function dropCommentsOrLikes(field: 'comments' | 'likes', words: readonly unknown[]) {
    ({ kept, excess } = withoutOldest(kept, field, words, excess));
  }
  function dropPosts(share: number) {
    const others = kept.filter(isOfOthers);
    const most = Math.min(excess, sizeOfAll(others) - share * room);
    const gone = entriesToDrop<MomentPost>(others, most, room, { ...byAuthor, sizeOf: sizeOfPost });
    if (gone.size) kept = kept.filter((post) => !gone.has(post));
    excess -= sizeOfAll([...gone]);
  }
  const oldest = (field: 'comments' | 'likes') =>
    newestFirst<{ createdAt: number }>(kept.flatMap((post) => [...post[field]])).reverse();

  const words = posts.flatMap(({ comments }) => comments).filter(isOfOthers);
  dropCommentsOrLikes('comments', splitByShare(words, room, { ...byAuthor, sizeOf }).beyond);
  dropPosts(FEED_STORAGE_SHARE_OF_FRIENDS_POSTS_DELETED_LAST);
  dropCommentsOrLikes('likes', oldest('likes'));
  dropCommentsOrLikes('comments', oldest('comments'));
  dropPosts(0);
  return kept;
}
