/**
 * Remembers what was deleted in Moments, by ids without content, so that late deliveries and older copies of the account do not bring it
 * back. What was deleted of the user's own posts, or under them, is a part of the account, so that a backup does not publish a deleted post
 * again.
 */
import { type LocalName, readLocal, writeLocal } from '../../device/localStore';
import { normalizeDid, sameDid } from '../../foundation/did';
import { readList, readText } from '../../foundation/readers';
import type { Did, Time } from '../../foundation/records';

export const DELETED_POSTS_AND_COMMENTS_STORAGE_KEY = 'halvex_moments_deleted_v1';

/**
 * How many deletions in Moments are remembered. Each friend has a limit, so that nobody can displace the deletions of others. Deleted
 * comments on the user's own posts have a limit apart from the posts: if the app forgot that a post was deleted, a backup could publish it
 * again.
 */
const MAX_REMEMBERED_DELETED_OWN_POSTS = 600;
const MAX_REMEMBERED_DELETED_COMMENTS_AND_LIKES_ON_OWN_POSTS = 300;
const MAX_REMEMBERED_DELETED_POSTS_AND_COMMENTS_PER_POST_AUTHOR = 100;
const MAX_REMEMBERED_DELETIONS_PER_COMMENTER_AND_POST_AUTHOR = 20;
const MAX_REMEMBERED_DELETED_POSTS_AND_COMMENTS_OF_ALL_FRIENDS = 2_000;

type Ref = { id: string; authorDid: Did };

const partsOf = ({ authorDid, id }: Ref) => [normalizeDid(authorDid), id].map((part) => part.replaceAll(' ', '%20'));

/**
 * The id under which the app remembers that a post was deleted, or a comment or like under it. It contains the DID of the post's author,
 * except for the user's own posts.
 */
export function deletedName(me: Did, post: Ref, word?: Ref): string {
  const parts = partsOf(post).slice(sameDid(post.authorDid, me) ? 1 : 0);
  return [...parts, ...(word ? partsOf(word) : [])].join(' ');
}

/** A like is identified by its time, because a person may take back a like and give another one. */
export const likeRef = (did: Did, at: Time): Ref => ({ id: `like_${at}`, authorDid: did });
const ID_OF_DELETED_LIKE_PATTERN = / like_(\d+)$/;

/** The deletions in Moments in a form that can be looked up quickly. */
export type Deleted = {
  names: ReadonlySet<string>;
  /** The ids of posts under which a comment or like was deleted. */
  thinned: ReadonlySet<string>;
  /**
   * For each post and person, the time of the latest like that was deleted. All likes of this person under the post up to this time are
   * deleted.
   */
  likesUntil: ReadonlyMap<string, Time>;
};

export function describeDeleted(all: Iterable<string>): Deleted {
  const names = new Set(all);
  const thinned = new Set<string>();
  const likesUntil = new Map<string, Time>();
  for (const name of names) {
    const parts = name.split(' ');
    if (parts.length < 3) continue;
    thinned.add(parts.slice(0, -2).join(' '));
    const [, at] = ID_OF_DELETED_LIKE_PATTERN.exec(name) ?? [];
    const whose = parts.slice(0, -1).join(' ');
    if (at) likesUntil.set(whose, Math.max(Number(at), likesUntil.get(whose) ?? 0));
  }
  return { names, thinned, likesUntil };
}

/** The time up to which this person's likes under this post are deleted. */
export const likesEndedAt = ({ likesUntil }: Deleted, me: Did, post: Ref, did: Did): Time | undefined =>
  likesUntil.get(deletedName(me, post, { id: '', authorDid: did }).trimEnd());

/**
 * Reads the DIDs in the id of a deletion in Moments. `owner` wrote the post, and is undefined for the user's own posts. `writer` wrote the
 * deleted comment or like.
 */
function peopleOf(name: string): { owner?: Did; writer?: Did } {
  const parts = name.split(' ');
  const owner = parts.length % 2 ? undefined : parts[0];
  return { owner, writer: parts.length > 2 ? parts.at(-2) : undefined };
}
const isOwn = (name: string) => !peopleOf(name).owner;

/** Returns the newest deletions in Moments, as many as may be remembered. Their order stays the same. */
function newest(names: readonly string[]): string[] {
  const counts = new Map<string, number>();
  const hasRoom = (name: string) => {
    const { owner, writer } = peopleOf(name);
    const shares: [string, number][] = owner
      ? [
          ['friends', MAX_REMEMBERED_DELETED_POSTS_AND_COMMENTS_OF_ALL_FRIENDS],
          [owner, MAX_REMEMBERED_DELETED_POSTS_AND_COMMENTS_PER_POST_AUTHOR],
        ]
      : [
          writer
            ? ['under own', MAX_REMEMBERED_DELETED_COMMENTS_AND_LIKES_ON_OWN_POSTS]
            : ['own', MAX_REMEMBERED_DELETED_OWN_POSTS],
        ];
    if (writer) shares.push([`${owner ?? 'own'} ${writer}`, MAX_REMEMBERED_DELETIONS_PER_COMMENTER_AND_POST_AUTHOR]);
    // Deleting a like also deletes all earlier likes of the same person under this post, so only the latest deletion is remembered.
    if (ID_OF_DELETED_LIKE_PATTERN.test(name)) shares.push([name.replace(ID_OF_DELETED_LIKE_PATTERN, ''), 1]);
    if (shares.some(([share, most]) => (counts.get(share) ?? 0) >= most)) return false;
    for (const [share] of shares) counts.set(share, (counts.get(share) ?? 0) + 1);
    return true;
  };
  return [...names].reverse().filter(hasRoom).reverse();
}

/**
 * Reads which of the user's own posts were deleted, and which comments and likes under them. The ids are sorted, so that all devices have
 * the same list.
 */
export const readDeletedMoments = (value: unknown): readonly string[] =>
  newest([...new Set(readList(value, Number.POSITIVE_INFINITY, readText))].filter(isOwn).sort());

function parseNames(stored: string | null): readonly string[] {
  try {
    return readList(JSON.parse(stored ?? '[]'), Number.POSITIVE_INFINITY, readText) ?? [];
  } catch {
    return [];
  }
}

type Place = { read(key: LocalName): string | null; write(key: LocalName, value: string): boolean };

export function createDeletedMoments({ read, write }: Place = { read: readLocal, write: writeLocal }) {
  let text: string | null = null;
  let deleted = describeDeleted([]);
  let own: readonly string[] = [];
  /**
   * Deletions in Moments that this tab has stored lately. Another tab may overwrite them, because it has not seen them yet; then they are
   * added again.
   */
  let latest: readonly string[] = [];
  let isStored = true;

  function know(all: readonly string[]): void {
    deleted = describeDeleted(all);
    const next = readDeletedMoments(all);
    if (next.join() !== own.join()) own = next;
  }

  function keep(all: readonly string[]): void {
    const next = [...readDeletedMoments(all), ...newest(all.filter((name) => !isOwn(name)))];
    know(next);
    isStored = write(DELETED_POSTS_AND_COMMENTS_STORAGE_KEY, JSON.stringify(next));
    text = read(DELETED_POSTS_AND_COMMENTS_STORAGE_KEY);
  }

  /** Reads all stored deletions in Moments, also those that other tabs have stored. */
  function load(): Deleted {
    const stored = read(DELETED_POSTS_AND_COMMENTS_STORAGE_KEY);
    // If the disk had no space for the list of deletions in Moments when this tab changed it, try to store it again.
    if (stored === text && !isStored) keep([...deleted.names]);
    if (stored === text) return deleted;
    text = stored;
    know(parseNames(stored));
    // Another tab may have overwritten the list of deletions in Moments, so add this tab's latest ones again. But if no list is stored, the
    // user has signed out, so add nothing.
    const missing = stored === null ? [] : latest.filter((name) => !deleted.names.has(name));
    latest = [];
    if (missing.length) keep([...deleted.names, ...missing]);
    return deleted;
  }

  return {
    load,

    add(more: readonly string[]): void {
      const known = load().names;
      const news = more.filter((name) => !known.has(name));
      if (!news.length) return;
      latest = [...latest, ...news];
      keep([...known, ...news]);
    },

    /**
     * The deletions of the user's own posts, and of comments and likes under them. They are synchronised with the account. Returns the same
     * list until it changes.
     */
    own(): readonly string[] {
      load();
      return own;
    },
  };
}

export type DeletedMoments = ReturnType<typeof createDeletedMoments>;
