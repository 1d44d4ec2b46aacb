/**
 * How much of the feed is kept. It shares one small storage with the blocklist and the app lock, which must not run out of room
 * because a friend posts a lot. The user's own album lies nowhere else: it stays, and what others wrote goes.
 */
import { sameDid } from '../foundation/did';
import type { Did } from '../foundation/records';
import type { MomentPost } from '../protocol/moments';
import type { MomentNotice } from './momentsState';

/** Of the user, and as many of all others. */
const MOST_POSTS = 300;
const MOST_NOTICES = 100;
/** Of the five million or so that the browser gives the whole app. */
export const MOST_CHARACTERS = 1_500_000;
const MOST_CHARACTERS_OF_NOTICES = 300_000;

const newestFirst = <T extends { createdAt: number }>(list: readonly T[]) =>
  [...list].sort((a, b) => b.createdAt - a.createdAt);

export function newestPosts(posts: readonly MomentPost[], me: Did): readonly MomentPost[] {
  const left = { own: MOST_POSTS, others: MOST_POSTS };
  return newestFirst(posts).filter(({ authorDid }) => left[sameDid(authorDid, me) ? 'own' : 'others']-- > 0);
}

/** Each has photos of a friend's, whose description can be long. */
export function newestNotices(notices: readonly MomentNotice[]): readonly MomentNotice[] {
  let room = MOST_CHARACTERS_OF_NOTICES;
  const fits = (notice: MomentNotice) => {
    room -= jsonOf(notice).length;
    return room >= 0;
  };
  return newestFirst(notices).slice(0, MOST_NOTICES).filter(fits);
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

/** Without the oldest words that were said there, until `excess` characters are gone. */
function withoutOldest(posts: readonly MomentPost[], field: 'comments' | 'likes', excess: number) {
  const words = posts.flatMap((post) => post[field] as readonly { createdAt: number }[]);
  const gone = new Set<unknown>();
  for (const word of words.sort((a, b) => a.createdAt - b.createdAt)) {
    if (excess <= 0) break;
    gone.add(word);
    excess -= sizeOf(word);
  }
  const trimmed = posts.map((post) =>
    post[field].some((word) => gone.has(word))
      ? { ...post, [field]: (post[field] as readonly unknown[]).filter((word) => !gone.has(word)) }
      : post,
  );
  return { trimmed, excess };
}

/**
 * As many of the posts, the newest first, as fit into so many characters: first the oldest of others go, then the oldest comments,
 * then the oldest likes. The same list when nothing has to go, or nothing more can.
 */
export function fitPosts(posts: readonly MomentPost[], me: Did, room: number): readonly MomentPost[] {
  let excess = sum(posts.map((post) => jsonOf(post).length + 1)) + 1 - room;
  if (excess <= 0) return posts;
  const gone = new Set<MomentPost>();
  for (const post of posts.toReversed()) {
    if (excess <= 0) break;
    if (sameDid(post.authorDid, me)) continue;
    gone.add(post);
    excess -= jsonOf(post).length + 1;
  }
  let kept: readonly MomentPost[] = gone.size ? posts.filter((post) => !gone.has(post)) : posts;
  for (const field of ['comments', 'likes'] as const) {
    if (excess <= 0 || !kept.some((post) => post[field].length)) continue;
    ({ trimmed: kept, excess } = withoutOldest(kept, field, excess));
  }
  return kept;
}
