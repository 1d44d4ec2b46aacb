/**
 * What was deleted in Moments, by names without a word of it: whatever arrives late or comes from an older copy is held against them.
 * Those of the user's own album go wherever the account goes, so that no backup publishes a deleted post again.
 */
import { type LocalName, readLocal, writeLocal } from '../../device/localStore';
import { normalizeDid, sameDid } from '../../foundation/did';
import { readList, readText } from '../../foundation/readers';
import type { Did, Time } from '../../foundation/records';

export const DELETED_KEY = 'halvex_moments_deleted_v1';

/**
 * Each owner of an album has room of their own, the user the most, and whoever writes under it takes no more than a part of that. What was
 * said under the user's posts takes none from the posts: a backup would publish these again.
 */
const MOST_OF_OWN = 600;
const MOST_UNDER_OWN = 300;
const MOST_OF_FRIEND = 100;
const MOST_OF_WRITER = 20;
const MOST_OF_FRIENDS = 2_000;

type Ref = { id: string; authorDid: Did };

const partsOf = ({ authorDid, id }: Ref) => [normalizeDid(authorDid), id].map((part) => part.replaceAll(' ', '%20'));

/** Of a post, or of what somebody said under it. Posts of the user's own go without their DID. */
export function deletedName(me: Did, post: Ref, word?: Ref): string {
  const parts = partsOf(post).slice(sameDid(post.authorDid, me) ? 1 : 0);
  return [...parts, ...(word ? partsOf(word) : [])].join(' ');
}

/** A like goes by when it was given: whoever takes it back may give another one. */
export const likeRef = (did: Did, at: Time): Ref => ({ id: `like_${at}`, authorDid: did });
const LIKE = / like_(\d+)$/;

/** What the names say, once for each change of them. */
export type Deleted = {
  names: ReadonlySet<string>;
  /** Posts under which something is gone. */
  thinned: ReadonlySet<string>;
  /** By post and person: no like that was given until then stands. */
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
    const [, at] = LIKE.exec(name) ?? [];
    const whose = parts.slice(0, -1).join(' ');
    if (at) likesUntil.set(whose, Math.max(Number(at), likesUntil.get(whose) ?? 0));
  }
  return { names, thinned, likesUntil };
}

/** No like of theirs that was given until then stands under the post. */
export const likesEndedAt = ({ likesUntil }: Deleted, me: Did, post: Ref, did: Did): Time | undefined =>
  likesUntil.get(deletedName(me, post, { id: '', authorDid: did }).trimEnd());

/** Whose album it was in, none for the own one, and who had written it there. */
function peopleOf(name: string): { owner?: Did; writer?: Did } {
  const parts = name.split(' ');
  const owner = parts.length % 2 ? undefined : parts[0];
  return { owner, writer: parts.length > 2 ? parts.at(-2) : undefined };
}
const isOwn = (name: string) => !peopleOf(name).owner;

/** Of the last ones as many as there is room for, in their order. */
function newest(names: readonly string[]): string[] {
  const counts = new Map<string, number>();
  const hasRoom = (name: string) => {
    const { owner, writer } = peopleOf(name);
    const shares: [string, number][] = owner
      ? [
          ['friends', MOST_OF_FRIENDS],
          [owner, MOST_OF_FRIEND],
        ]
      : [writer ? ['under own', MOST_UNDER_OWN] : ['own', MOST_OF_OWN]];
    if (writer) shares.push([`${owner ?? 'own'} ${writer}`, MOST_OF_WRITER]);
    // The last one says it of all before.
    if (LIKE.test(name)) shares.push([name.replace(LIKE, ''), 1]);
    if (shares.some(([share, most]) => (counts.get(share) ?? 0) >= most)) return false;
    for (const [share] of shares) counts.set(share, (counts.get(share) ?? 0) + 1);
    return true;
  };
  return [...names].reverse().filter(hasRoom).reverse();
}

/** Those of the own album stand alike on all devices, by their ids, which tell when each was made. */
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
  /** Another tab may write at the same moment, without having seen these. */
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
    isStored = write(DELETED_KEY, JSON.stringify(next));
    text = read(DELETED_KEY);
  }

  /** What all tabs know by now. */
  function load(): Deleted {
    const stored = read(DELETED_KEY);
    // There may be room for them by now.
    if (stored === text && !isStored) keep([...deleted.names]);
    if (stored === text) return deleted;
    text = stored;
    know(parseNames(stored));
    // Without any value, the account has left.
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

    /** What travels with the account. The same list until there is more. */
    own(): readonly string[] {
      load();
      return own;
    },
  };
}

export type DeletedMoments = ReturnType<typeof createDeletedMoments>;
