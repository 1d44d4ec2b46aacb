/**
 * A cache of decrypted photos and files that were shown or sent. They are stored as private files, or small ones as database records in
 * browsers that cannot write files. To make room, the least recently seen files are deleted first. Files that the user has sent are never
 * deleted automatically, because the gateway deletes what nobody has fetched for 90 days, so there may be no other copy.
 */
import type { Kv, KvRecordKey } from '../../device/kv';
import type { PrivateFiles } from '../../device/privateFiles';
import type { StorageEstimate } from '../../device/storageQuota';
import { readBlob, storeBlob } from '../../device/storedBlob';
import { sha256Hex } from '../../foundation/bytes';
import { readFields, readNumber } from '../../foundation/readers';
import type { MediaDescriptor } from '../../foundation/records';

const MEDIA_CACHE_STORAGE_KEY = 'halvex_media_cache_v1';
const DELETE_CACHED_FILES_ABOVE_TOTAL_BYTES = 500 * 1_048_576;
const MAX_CACHED_FILE_BYTES_IF_FILE_SYSTEM_FAILS = 1_048_576;
/** If the app uses more than this share of its storage quota, no files are loaded automatically. */
const NO_AUTO_DOWNLOAD_ABOVE_USED_STORAGE_SHARE = 0.9;
/** If the app uses more than this share of its storage quota, cached files are deleted. */
const DELETE_CACHED_FILES_ABOVE_USED_STORAGE_SHARE = 0.6;
const USED_STORAGE_SHARE_AFTER_DELETING_CACHED_FILES = 0.55;
/** The cache notes in memory when each file was last seen, and stores these times together after this delay. */
const CACHED_FILE_ACCESS_TIMES_SAVE_DELAY_MS = 2_000;
/** A clean-up asks the gateway whether it still has the cached files, and asks about this many at the same time. */
const MAX_PARALLEL_CHECKS_IF_GATEWAY_HAS_CACHED_FILE = 4;
/** If a clean-up of the media cache could not free enough, the next one waits this long. */
const MIN_DELAY_AFTER_INSUFFICIENT_MEDIA_CACHE_CLEANUP_MS = 3_600_000;

/** An entry of the media cache. `stays`: no gateway has this file, so the cache never deletes it automatically. */
type Entry = { size: number; lastAccess: number; stays?: true };
type Index = Record<string, Entry>;
/** The name of a cached file is made from its address and its key, so somebody who knows only the address cannot read it. */
type Named = Pick<MediaDescriptor, 'cid' | 'key'>;

export type Freed = { count: number; bytes: number };
/** The result of a clean-up. `left`: files that should have been deleted, but may not exist anywhere else. */
export type Cleaned = Freed & { left: Freed };

/**
 * Whether the cache may delete a file: never one that the user has sent, and others only if no message shows them any more or the gateway
 * still has them. Throws if this cannot be found out now.
 */
export type MayGo = (name: string, lastAccess: number) => Promise<boolean>;

type Deps = {
  kv: Kv;
  files: PrivateFiles;
  now(): number;
  estimate(): Promise<StorageEstimate>;
  /** Returns a function that says whether the cache may delete a file. Called once for each clean-up of the media cache. */
  mayGo(): Promise<MayGo>;
  /** The names under which the cache stores the files that the user has sent. */
  ownNames(): ReadonlySet<string>;
};

const readIndex = (stored: unknown): Index =>
  Object.fromEntries(
    Object.entries(readFields(stored) ?? {}).flatMap(([name, value]) => {
      const [size, lastAccess] = [readNumber(readFields(value)?.size), readNumber(readFields(value)?.lastAccess)];
      if (size === undefined || lastAccess === undefined) return [];
      return [[name, { size, lastAccess, ...(readFields(value)?.stays === true && { stays: true }) }]];
    }),
  );

/** Whether the file was never uploaded. Instead of an address at a gateway, it then has a name with one of these prefixes. */
const isOnlyHere = ({ cid }: Named) => /^(local_|cover_|waiting-)/.test(cid.trim());
/** Returns as many entries from the beginning of the list as are needed to free this many bytes. */
function upTo(entries: readonly [string, Entry][], bytes: number): [string, Entry][] {
  let sum = 0;
  return entries.filter(([, { size }]) => {
    if (sum >= bytes) return false;
    sum += size;
    return true;
  });
}
const sumUp = (entries: readonly [string, Entry][]): Freed => ({
  count: entries.length,
  bytes: entries.reduce((sum, [, { size }]) => sum + size, 0),
});

/** The name under which the media cache stores a file. */
export const nameOf = ({ cid, key }: Named) => sha256Hex(`${cid.trim().toLowerCase()}\0${key}`);
const recordOf = (name: string): KvRecordKey => `${MEDIA_CACHE_STORAGE_KEY}:${name}`;

export function createMediaCache({ kv, files, now, estimate, mayGo, ownNames }: Deps) {
  const looked = new Map<string, number>();
  /** The automatic clean-up of the cache that is running now, and when a clean-up last failed to free enough space. */
  let running: Promise<Freed> | null = null;
  let failedAt = Number.NEGATIVE_INFINITY;

  const update = (change: (index: Index) => void) =>
    kv.update(MEDIA_CACHE_STORAGE_KEY, (stored) => {
      const index = readIndex(stored);
      change(index);
      return index;
    });

  function noteLook(name: string) {
    looked.set(name, now());
    if (looked.size > 1) return;
    setTimeout(() => {
      const news = [...looked];
      looked.clear();
      if (!news.length) return;
      void update((index) => {
        for (const [name, lastAccess] of news) if (index[name]) index[name].lastAccess = lastAccess;
      }).catch(() => undefined);
    }, CACHED_FILE_ACCESS_TIMES_SAVE_DELAY_MS);
  }

  /** Update the index of the cache last, because a full disk accepts this write only after files were deleted. */
  async function removeNamed(names: readonly string[]): Promise<void> {
    await kv.delete(names.map(recordOf));
    await Promise.all(names.map(files.remove));
    await update((index) => {
      for (const name of names) delete index[name];
    });
  }

  /** Cached files that were uploaded to a gateway, the least recently seen first. */
  async function uploaded(): Promise<[string, Entry][]> {
    const entries = Object.entries(readIndex(await kv.get(MEDIA_CACHE_STORAGE_KEY))).filter(([, { stays }]) => !stays);
    return entries.sort(([, a], [, b]) => a.lastAccess - b.lastAccess);
  }
  async function uploadedOwnLast(): Promise<[string, Entry][]> {
    const [entries, own] = [await uploaded(), ownNames()];
    return entries.sort(([a], [b]) => Number(own.has(a)) - Number(own.has(b)));
  }

  /** Deletes cached files in their order until `enough` bytes are free, but only those that the check by `mayGo` allows. */
  async function deleteConfirmed(
    entries: readonly [string, Entry][],
    enough = Number.POSITIVE_INFINITY,
  ): Promise<Freed> {
    const gone: [string, Entry][] = [];
    try {
      const check = entries.length ? await mayGo() : async () => false;
      for (
        let i = 0;
        i < entries.length && sumUp(gone).bytes < enough;
        i += MAX_PARALLEL_CHECKS_IF_GATEWAY_HAS_CACHED_FILE
      ) {
        const some = entries.slice(i, i + MAX_PARALLEL_CHECKS_IF_GATEWAY_HAS_CACHED_FILE);
        const answers = await Promise.all(some.map(([name, { lastAccess }]) => check(name, lastAccess)));
        const confirmed = some.filter((_, n) => answers[n]);
        const going = upTo(confirmed, enough - sumUp(gone).bytes);
        if (going.length) await removeNamed(going.map(([name]) => name));
        gone.push(...going);
      }
    } catch (error) {
      console.warn('[MediaCache] not cleaned any further', error);
    }
    return sumUp(gone);
  }

  /**
   * How many bytes a clean-up of the cache has to free. The clean-up then adds up the sizes of the deleted files, because the browser's
   * estimate changes late.
   */
  const excessOf = (entries: readonly [string, Entry][], { usage, quota }: StorageEstimate) =>
    Math.max(
      quota && usage - USED_STORAGE_SHARE_AFTER_DELETING_CACHED_FILES * quota,
      sumUp(entries).bytes - 0.8 * DELETE_CACHED_FILES_ABOVE_TOTAL_BYTES,
    );

  async function clean(entries: readonly [string, Entry][], enough: number): Promise<Cleaned> {
    const freed = await deleteConfirmed(entries, enough);
    return { ...freed, left: sumUp(upTo(await uploadedOwnLast(), enough - freed.bytes)) };
  }

  async function makeRoom(): Promise<Freed> {
    const [room, all] = await Promise.all([estimate(), uploaded()]);
    const isCrowded = room.quota > 0 && room.usage >= DELETE_CACHED_FILES_ABOVE_USED_STORAGE_SHARE * room.quota;
    const isNeeded = (entries: typeof all) => isCrowded || sumUp(entries).bytes > DELETE_CACHED_FILES_ABOVE_TOTAL_BYTES;
    if (!isNeeded(all)) return { count: 0, bytes: 0 };
    const own = ownNames();
    const others = all.filter(([name]) => !own.has(name));
    const excess = isNeeded(others) ? excessOf(others, room) : 0;
    const freed = await deleteConfirmed(others, excess);
    if (!freed.count || freed.bytes < excess) failedAt = now();
    return freed;
  }

  async function makeRoomWhenCrowded(): Promise<Freed> {
    if (!running && Math.abs(now() - failedAt) < MIN_DELAY_AFTER_INSUFFICIENT_MEDIA_CACHE_CLEANUP_MS)
      return { count: 0, bytes: 0 };
    running ??= makeRoom().finally(() => {
      running = null;
    });
    return running;
  }

  return {
    async get(media: Named): Promise<Blob | null> {
      const name = nameOf(media);
      const content = (await files.find(name)) ?? readBlob(await kv.get(recordOf(name)).catch(() => null));
      if (!content) return null;
      noteLook(name);
      return content;
    },

    /** Adds a file to the media cache. Never rejects, because a file that is not cached can be fetched again. */
    async put(media: Named, content: Blob): Promise<void> {
      try {
        const name = nameOf(media);
        // Write the index of the cache before the file, because a file that is missing in the index would never be deleted.
        await update((index) => {
          index[name] = { size: content.size, lastAccess: now(), ...(isOnlyHere(media) && { stays: true }) };
        });
        if (!(await files.write(name, content))) {
          if (content.size > MAX_CACHED_FILE_BYTES_IF_FILE_SYSTEM_FAILS) return await removeNamed([name]);
          await storeBlob(content, (stored) => kv.put(recordOf(name), stored));
        }
        // Do not wait until old files are deleted, so that the new one can be shown at once.
        void makeRoomWhenCrowded().catch((error) => console.warn('[MediaCache] not cleaned', error));
      } catch (error) {
        console.warn('[MediaCache] not kept', error);
      }
    },

    remove: async (...media: Named[]): Promise<void> => removeNamed(media.map(nameOf)),

    /** Whether there is enough storage to load files automatically. */
    async hasRoom(): Promise<boolean> {
      return (await estimate()).usageRatio < NO_AUTO_DOWNLOAD_ABOVE_USED_STORAGE_SHARE;
    },

    /** How much the media cache stores, for the storage panel. */
    stats: async (): Promise<Freed> => sumUp(Object.entries(readIndex(await kv.get(MEDIA_CACHE_STORAGE_KEY)))),
    makeRoomWhenCrowded,

    /** How many bytes the old files take that the storage panel offers to delete. */
    async old(): Promise<Freed> {
      const entries = await uploaded();
      return sumUp(upTo(entries, excessOf(entries, await estimate())));
    },
    async clearOld(): Promise<Cleaned> {
      const entries = await uploadedOwnLast();
      return clean(entries, excessOf(entries, await estimate()));
    },
    /** Deletes all cached files that can be fetched again. */
    clear: async (): Promise<Cleaned> => clean(await uploadedOwnLast(), Number.POSITIVE_INFINITY),
    /** Deletes cached files that may not exist anywhere else, after the user has agreed. */
    async clearUnconfirmed(bytes: number): Promise<Cleaned> {
      const entries = upTo(await uploadedOwnLast(), bytes);
      if (entries.length) await removeNamed(entries.map(([name]) => name));
      return { ...sumUp(entries), left: { count: 0, bytes: 0 } };
    },

    /** Called when the account is deleted from this device together with the whole cache. */
    forget: (): void => looked.clear(),
  };
}

export type MediaCache = ReturnType<typeof createMediaCache>;
