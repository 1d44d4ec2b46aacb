/**
 * How much of the feed is kept. It shares one small storage with the blocklist and the app lock, which must not run out of room
 * because a friend posts a lot. The user's own album lies nowhere else: it stays, and what others wrote goes.
 */
import { normalizeDid, sameDid } from '../foundation/did';
import type { Did } from '../foundation/records';
import type { MomentComment, MomentPost } from '../protocol/moments';
import type { MomentNotice } from './momentsState';

/** So many posts of the user are kept, and as many of all others together. */
const MOST_POSTS = 300;
const MOST_NOTICES = 100;
/** Posts may take so many of the five million characters or so that the browser gives the whole app. */
export const MOST_CHARACTERS = 1_500_000;
const MOST_CHARACTERS_OF_NOTICES = 300_000;
/** Where there is too little room, so much of it belongs to one person. What they have beyond that goes first. */
const SHARE = 1 / 3;
/** So much of it the newest posts of friends have, however large the user's album is. */
const SHARE_OF_FRIENDS = 1 / 10;

const newestFirst = <T extends { createdAt: number }>(list: readonly T[]) =>
  [...list].sort((a, b) => b.createdAt - a.createdAt);

type Measure<T> = { whose(entry: T): Did; sizeOf?(entry: T): number };

/** Each of the two with the oldest at its beginning. */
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
    (sum > SHARE * room ? beyond : within).push(entry);
  }
  return { beyond: beyond.reverse(), within: within.reverse() };
}

/** What has to go until `excess` is gone. */
function firstToGo<T extends { createdAt: number }>(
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
  const gone = firstToGo(others, others.length - MOST_POSTS, MOST_POSTS, byAuthor);
  let left = MOST_POSTS;
  return newestFirst(posts).filter((post) => (isOwn(post) ? left-- > 0 : !gone.has(post)));
}

/** Each has photos of a friend's, whose description can be long. */
export function newestNotices(notices: readonly MomentNotice[]): readonly MomentNotice[] {
  const tooMany = firstToGo(notices, notices.length - MOST_NOTICES, MOST_NOTICES, byActor);
  const kept = newestFirst(notices).filter((notice) => !tooMany.has(notice));
  const sizeOf = (notice: MomentNotice) => jsonOf(notice).length;
  const excess = sum(kept.map(sizeOf)) - MOST_CHARACTERS_OF_NOTICES;
  const tooLong = firstToGo(kept, excess, MOST_CHARACTERS_OF_NOTICES, { ...byActor, sizeOf });
  return kept.filter((notice) => !tooLong.has(notice));
}

const texts = new WeakMap<object, string>();
/** Each change writes the whole list, of which it has touched one entry. */
export function jsonOf(entry: MomentPost | MomentNotice): string {
  const text = texts.get(entry) ?? JSON.stringify(entry);
  texts.set(entry, text);
  return text;
}

/** With the comma behind it. */
const sizeOf = (value: unknown) => JSON.stringify(value).length + 1;
const sum = (sizes: readonly number[]) => sizes.reduce((all, one) => all + one, 0);

/** Without these words that were said there, the first ones first, until `excess` characters are gone. */
function without(posts: readonly MomentPost[], field: 'comments' | 'likes', words: readonly unknown[], excess: number) {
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
 * As many of the posts, the newest first, as fit into so many characters. What one friend has said in plenty goes first, then the oldest
 * posts of others, which can be asked for again, but for a share; then the oldest likes, the oldest comments, and the rest of others. The
 * same list when nothing has to go, or nothing more can.
 */
export function fitPosts(posts: readonly MomentPost[], me: Did, room: number): readonly MomentPost[] {
  const sizeOfPost = (post: MomentPost) => jsonOf(post).length + 1;
  const sizeOfAll = (list: readonly MomentPost[]) => sum(list.map(sizeOfPost));
  const isOfOthers = ({ authorDid }: Pick<MomentPost, 'authorDid'>) => !sameDid(authorDid, me);
  let excess = sizeOfAll(posts) + 1 - room;
  if (excess <= 0) return posts;
  let kept = posts;
  function dropWords(field: 'comments' | 'likes', words: readonly unknown[]) {
    ({ kept, excess } = without(kept, field, words, excess));
  }
  function dropPosts(share: number) {
    const others = kept.filter(isOfOthers);
    const most = Math.min(excess, sizeOfAll(others) - share * room);
    const gone = firstToGo<MomentPost>(others, most, room, { ...byAuthor, sizeOf: sizeOfPost });
    if (gone.size) kept = kept.filter((post) => !gone.has(post));
    excess -= sizeOfAll([...gone]);
  }
  const oldest = (field: 'comments' | 'likes') =>
    newestFirst<{ createdAt: number }>(kept.flatMap((post) => [...post[field]])).reverse();

  const words = posts.flatMap(({ comments }) => comments).filter(isOfOthers);
  dropWords('comments', splitByShare(words, room, { ...byAuthor, sizeOf }).beyond);
  dropPosts(SHARE_OF_FRIENDS);
  dropWords('likes', oldest('likes'));
  dropWords('comments', oldest('comments'));
  dropPosts(0);
  return kept;
}
