/**
 * Reads and writes the feed in local storage. It has three records, and each is written as a whole. Texts of friends are read with limits.
 */
import { type LocalName, readLocal, writeLocal } from '../device/localStore';
import { readBoolean, readDid, readFields, readList, readOneOf, readText, readTime } from '../foundation/readers';
import type { Did } from '../foundation/records';
import { DELETED_MOMENTS_KEY, readDeletedMoments } from '../messaging/stored/deletedMoments';
import { readMediaDescriptor } from '../protocol/media';
import { parseStoredMoment } from '../protocol/moments';
import type { Feed } from './feedChanges';
import { fitPosts, jsonOf, MAX_STORED_POST_CHARS, newestNotices, newestPosts } from './feedLimits';
import { COVER_THEMES, emptyMoments, type MomentNotice, type MomentsProfile } from './momentsState';

const POSTS_KEY = 'halvex_moments_posts_v1';
const NOTICES_KEY = 'halvex_moments_notices_v1';
const PROFILE_KEY = 'halvex_moments_profile_v1';

/** The ids of the latest changes are stored at the end of each list, so that tabs recognise which of their changes it contains. */
const MAX_STORED_FEED_CHANGE_IDS = 50;
/** If the browser refuses to store a list because it is too long, the next attempt stores a list that is shorter by this factor. */
const FEED_SHRINK_FACTOR_PER_STORAGE_RETRY = 0.8;

export type LocalRecords = {
  read(key: LocalName): string | null;
  write(key: LocalName, value: string): boolean;
  /** Calls `tell` when another tab has changed one of the records. Returns the function that stops this. */
  follow(tell: () => void): () => void;
};

export const localRecords: LocalRecords = {
  read: readLocal,
  write: writeLocal,
  follow(tell) {
    // A storage event without a key means that the whole local storage was cleared.
    const onStorage = ({ key }: StorageEvent) => {
      if (key === null || [POSTS_KEY, NOTICES_KEY, PROFILE_KEY, DELETED_MOMENTS_KEY].includes(key)) tell();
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
    coverTheme: readOneOf(fields?.coverTheme, COVER_THEMES) ?? profile.coverTheme,
    coverMedia: readMediaDescriptor(fields?.coverMedia) ?? undefined,
    signature: readText(fields?.signature, 60) ?? profile.signature,
  };
}

/** Reads the list of deleted posts from a profile, because backups store it there. */
export const readDeleted = (profile: unknown): readonly string[] => readDeletedMoments(readFields(profile)?.deleted);

export function createStoredFeed({ read, write }: Pick<LocalRecords, 'read' | 'write'>) {
  /** The records as this tab last read or wrote them. */
  const texts: Record<typeof POSTS_KEY | typeof NOTICES_KEY, string | null> = {
    [POSTS_KEY]: null,
    [NOTICES_KEY]: null,
  };
  /** The ids of the latest changes that each stored list contains. */
  const known: Record<keyof typeof texts, readonly string[]> = { [POSTS_KEY]: [], [NOTICES_KEY]: [] };

  const textOf = (entries: Feed['posts'] | Feed['notices'], changes: readonly string[]) =>
    `[${[...entries.map(jsonOf), JSON.stringify({ changes })].join(',')}]`;

  function put(key: keyof typeof texts, text: string, changes: readonly string[]): boolean {
    if (text !== read(key) && !write(key, text)) return false;
    texts[key] = text;
    known[key] = changes;
    return true;
  }

  const withLatest = (key: keyof typeof texts, changes: readonly string[]) =>
    [...new Set([...known[key], ...changes])].slice(-MAX_STORED_FEED_CHANGE_IDS);

  function take<T>(key: keyof typeof texts, readItem: (entry: unknown) => T | null): T[] {
    texts[key] = read(key);
    const entries = parse(texts[key]);
    const { changes } = readFields(Array.isArray(entries) ? entries.at(-1) : null) ?? {};
    known[key] = readList(changes, MAX_STORED_FEED_CHANGE_IDS, readText) ?? [];
    return readList(entries, Number.POSITIVE_INFINITY, readItem) ?? [];
  }

  function putPosts(posts: Feed['posts'], me: Did, changes: readonly string[]): Feed['posts'] | null {
    const latest = withLatest(POSTS_KEY, changes);
    let kept = fitPosts(posts, me, MAX_STORED_POST_CHARS);
    for (;;) {
      const text = textOf(kept, latest);
      if (put(POSTS_KEY, text, latest)) return kept;
      const fewer = fitPosts(kept, me, FEED_SHRINK_FACTOR_PER_STORAGE_RETRY * text.length);
      if (fewer === kept) return null;
      kept = fewer;
    }
  }

  return {
    /** Says if another tab has written the feed since this tab last read it, or has cleared it because the user signed out. */
    news(): 'written' | 'cleared' | null {
      const post = read(POSTS_KEY);
      if (post === null && texts[POSTS_KEY] !== null) return 'cleared';
      return post === texts[POSTS_KEY] && read(NOTICES_KEY) === texts[NOTICES_KEY] ? null : 'written';
    },

    load: (me: Did): Feed => ({
      posts: newestPosts(take(POSTS_KEY, parseStoredMoment), me),
      notices: newestNotices(take(NOTICES_KEY, parseNotice)),
    }),

    /** True if the stored lists contain this change, or did so before another tab undid it. */
    isKnown: (change: string): boolean => known[POSTS_KEY].includes(change) && known[NOTICES_KEY].includes(change),

    /** Stores as much of the feed as fits into the local storage. Returns null if even the user's own posts do not fit. */
    save({ posts, notices }: Feed, me: Did, changes: readonly string[]): Feed | null {
      const kept = putPosts(posts, me, changes);
      const latest = withLatest(NOTICES_KEY, changes);
      put(NOTICES_KEY, textOf(notices, latest), latest);
      return kept && { posts: kept, notices };
    },

    loadProfile: (): MomentsProfile => readProfile(parse(read(PROFILE_KEY))),
    hasProfile: (): boolean => read(PROFILE_KEY) !== null,
    saveProfile: (profile: MomentsProfile): boolean => write(PROFILE_KEY, JSON.stringify(profile)),
  };
}
