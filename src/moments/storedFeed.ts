/** Reads and writes the feed in local storage, as three records. Each record is written as a whole. Long texts of friends are cut off. */
import { type LocalName, readLocal, writeLocal } from '../device/localStore';
import { readBoolean, readDid, readFields, readList, readOneOf, readText, readTime } from '../foundation/readers';
import type { Did } from '../foundation/records';
import { DELETED_POSTS_AND_COMMENTS_STORAGE_KEY, readDeletedMoments } from '../messaging/stored/deletedMoments';
import { readMediaDescriptor } from '../protocol/media';
import { parseStoredMoment } from '../protocol/moments';
import type { Feed } from './feedChanges';
import { DELETE_FRIENDS_POSTS_IF_FEED_EXCEEDS_CHARS, fitPosts, jsonOf, newestNotices, newestPosts } from './feedLimits';
import { COVER_PICTURE_THEMES, emptyMoments, type MomentNotice, type MomentsProfile } from './momentsState';

const MOMENTS_POSTS_STORAGE_KEY = 'halvex_moments_posts_v1';
const MOMENTS_NOTICES_STORAGE_KEY = 'halvex_moments_notices_v1';
const MOMENTS_PROFILE_STORAGE_KEY = 'halvex_moments_profile_v1';

/**
 * The app stores the feed's posts and notices as two lists. With each list, it stores the ids of this many of the latest changes, so that a
 * tab recognises which of its own changes are in the list.
 */
const MAX_FEED_CHANGE_IDS_STORED_TO_DETECT_OVERWRITING = 50;
/**
 * If the browser refuses to store the posts because they are too long, comments, likes and posts of others are deleted until only this
 * share of the characters is left.
 */
const SHARE_OF_FEED_CHARACTERS_KEPT_PER_STORAGE_RETRY = 0.8;

export type LocalRecords = {
  read(key: LocalName): string | null;
  write(key: LocalName, value: string): boolean;
  /** Calls `tell` when another tab has changed the stored feed. Returns the function that stops this. */
  follow(tell: () => void): () => void;
};

export const localRecords: LocalRecords = {
  read: readLocal,
  write: writeLocal,
  follow(tell) {
    // A storage event without a key means that the whole local storage was cleared.
    const onStorage = ({ key }: StorageEvent) => {
      if (
        key === null ||
        [
          MOMENTS_POSTS_STORAGE_KEY,
          MOMENTS_NOTICES_STORAGE_KEY,
          MOMENTS_PROFILE_STORAGE_KEY,
          DELETED_POSTS_AND_COMMENTS_STORAGE_KEY,
        ].includes(key)
      )
        tell();
    };
    addEventListener('storage', onStorage);
    return () => removeEventListener('storage', onStorage);
  },
};

function parse(text: string | null): unknown {
  try {
    return JSON.parse(text ?? 'null');
  } catch {
    return null;
  }
}

function parseNotice(value: unknown): MomentNotice | null {
  const fields = readFields(value);
  const [id, postId, actorDid] = [readText(fields?.id), readText(fields?.postId), readDid(fields?.actorDid)];
  const kind = readOneOf(fields?.kind, ['post', 'mention', 'like', 'comment']);
  if (!fields || !id || !postId || !actorDid || !kind) return null;
  return {
    id,
    kind,
    postId,
    actorDid,
    actorName: readText(fields.actorName) ?? '',
    actorAvatar: readMediaDescriptor(fields.actorAvatar) ?? undefined,
    previewText: readText(fields.previewText) ?? '',
    previewImage: readMediaDescriptor(fields.previewImage) ?? undefined,
    createdAt: readTime(fields.createdAt) ?? 0,
    read: readBoolean(fields.read) ?? false,
  };
}

export function readProfile(stored: unknown): MomentsProfile {
  const { profile } = emptyMoments;
  const fields = readFields(stored);
  return {
    coverTheme: readOneOf(fields?.coverTheme, COVER_PICTURE_THEMES) ?? profile.coverTheme,
    coverMedia: readMediaDescriptor(fields?.coverMedia) ?? undefined,
    signature: readText(fields?.signature, 60) ?? profile.signature,
  };
}

/** Reads from a profile what was deleted of the user's own posts and under them, because backups store it there. */
export const readDeleted = (profile: unknown): readonly string[] => readDeletedMoments(readFields(profile)?.deleted);

export function createStoredFeed({ read, write }: Pick<LocalRecords, 'read' | 'write'>) {
  /** The stored posts and the stored notices, as this tab last read or wrote them. */
  const texts: Record<typeof MOMENTS_POSTS_STORAGE_KEY | typeof MOMENTS_NOTICES_STORAGE_KEY, string | null> = {
    [MOMENTS_POSTS_STORAGE_KEY]: null,
    [MOMENTS_NOTICES_STORAGE_KEY]: null,
  };
  /**
   * The ids of the latest changes that the stored posts contain, and of those that the stored notices contain. They show whether another
   * tab has overwritten one of this tab's changes.
   */
  const known: Record<keyof typeof texts, readonly string[]> = {
    [MOMENTS_POSTS_STORAGE_KEY]: [],
    [MOMENTS_NOTICES_STORAGE_KEY]: [],
  };

  const textOf = (entries: Feed['posts'] | Feed['notices'], changes: readonly string[]) =>
    `[${[...entries.map(jsonOf), JSON.stringify({ changes })].join(',')}]`;

  function put(key: keyof typeof texts, text: string, changes: readonly string[]): boolean {
    if (text !== read(key) && !write(key, text)) return false;
    texts[key] = text;
    known[key] = changes;
    return true;
  }

  const withLatest = (key: keyof typeof texts, changes: readonly string[]) =>
    [...new Set([...known[key], ...changes])].slice(-MAX_FEED_CHANGE_IDS_STORED_TO_DETECT_OVERWRITING);

  function take<T>(key: keyof typeof texts, readItem: (entry: unknown) => T | null): T[] {
    texts[key] = read(key);
    const entries = parse(texts[key]);
    const { changes } = readFields(Array.isArray(entries) ? entries.at(-1) : null) ?? {};
    known[key] = readList(changes, MAX_FEED_CHANGE_IDS_STORED_TO_DETECT_OVERWRITING, readText) ?? [];
    return readList(entries, Number.POSITIVE_INFINITY, readItem) ?? [];
  }

  function putPosts(posts: Feed['posts'], me: Did, changes: readonly string[]): Feed['posts'] | null {
    const latest = withLatest(MOMENTS_POSTS_STORAGE_KEY, changes);
    let kept = fitPosts(posts, me, DELETE_FRIENDS_POSTS_IF_FEED_EXCEEDS_CHARS);
    for (;;) {
      const text = textOf(kept, latest);
      if (put(MOMENTS_POSTS_STORAGE_KEY, text, latest)) return kept;
      const fewer = fitPosts(kept, me, SHARE_OF_FEED_CHARACTERS_KEPT_PER_STORAGE_RETRY * text.length);
      if (fewer === kept) return null;
      kept = fewer;
    }
  }

  return {
    /**
     * Returns "written" if another tab has changed the stored feed since this tab last read it, and "cleared" if it has deleted the feed
     * because the user signed out.
     */
    news(): 'written' | 'cleared' | null {
      const post = read(MOMENTS_POSTS_STORAGE_KEY);
      if (post === null && texts[MOMENTS_POSTS_STORAGE_KEY] !== null) return 'cleared';
      return post === texts[MOMENTS_POSTS_STORAGE_KEY] &&
        read(MOMENTS_NOTICES_STORAGE_KEY) === texts[MOMENTS_NOTICES_STORAGE_KEY]
        ? null
        : 'written';
    },

    load: (me: Did): Feed => ({
      posts: newestPosts(take(MOMENTS_POSTS_STORAGE_KEY, parseStoredMoment), me),
      notices: newestNotices(take(MOMENTS_NOTICES_STORAGE_KEY, parseNotice)),
    }),

    /** True if this change was already applied to the stored feed, even if it was reversed later, such as a like that was taken back. */
    isKnown: (change: string): boolean =>
      known[MOMENTS_POSTS_STORAGE_KEY].includes(change) && known[MOMENTS_NOTICES_STORAGE_KEY].includes(change),

    /** Stores as much of the feed as fits into the local storage. Returns null if even the user's own posts do not fit. */
    save({ posts, notices }: Feed, me: Did, changes: readonly string[]): Feed | null {
      const kept = putPosts(posts, me, changes);
      const latest = withLatest(MOMENTS_NOTICES_STORAGE_KEY, changes);
      put(MOMENTS_NOTICES_STORAGE_KEY, textOf(notices, latest), latest);
      return kept && { posts: kept, notices };
    },

    loadProfile: (): MomentsProfile => readProfile(parse(read(MOMENTS_PROFILE_STORAGE_KEY))),
    hasProfile: (): boolean => read(MOMENTS_PROFILE_STORAGE_KEY) !== null,
    saveProfile: (profile: MomentsProfile): boolean => write(MOMENTS_PROFILE_STORAGE_KEY, JSON.stringify(profile)),
  };
}
