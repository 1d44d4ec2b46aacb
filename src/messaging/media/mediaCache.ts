/**
 * Keeps what was shown or sent, decrypted, so that it is there at once the next time. Files lie in the private file store, small
 * ones in records where pages cannot write files. What was not looked at for longest makes room.
 */
import type { Kv, KvRecordKey } from '../../device/kv';
import type { PrivateFiles } from '../../device/privateFiles';
import type { StorageEstimate } from '../../device/storageQuota';
import { sha256Hex } from '../../foundation/bytes';
import { readFields, readNumber } from '../../foundation/readers';
import type { MediaDescriptor } from '../../foundation/records';

const CACHE_KEY = 'halvex_media_cache_v1';
const MOST_BYTES = 500 * 1_048_576;
const MOST_RECORD_BYTES = 1_048_576;
/** Of what the browser allows all of this app: from here on nothing is fetched by itself. */
const FULL = 0.9;
/** From here on room is made, down to the second. */
const CROWDED = 0.6;
const ROOMY = 0.55;
/** Looking at a picture is noted with the next ones. */
const NOTE_PAUSE_MS = 2_000;

type Entry = { size: number; lastAccess: number };
type Index = Record<string, Entry>;
/** The key belongs to the name: nobody gets the bytes who knows only where they lie. */
type Named = Pick<MediaDescriptor, 'cid' | 'key'>;

type Deps = {
  kv: Kv;
  files: PrivateFiles;
  now(): number;
  estimate(): Promise<StorageEstimate>;
};

const readIndex = (stored: unknown): Index =>
  Object.fromEntries(
    Object.entries(readFields(stored) ?? {}).flatMap(([name, value]) => {
      const [size, lastAccess] = [readNumber(readFields(value)?.size), readNumber(readFields(value)?.lastAccess)];
      return size === undefined || lastAccess === undefined ? [] : [[name, { size, lastAccess }]];
    }),
  );

const nameOf = ({ cid, key }: Named) => sha256Hex(`${cid.trim().toLowerCase()}\0${key}`);
const recordOf = (name: string): KvRecordKey => `${CACHE_KEY}:${name}`;

export function createMediaCache({ kv, files, now, estimate }: Deps) {
  const looked = new Map<string, number>();

  const update = (change: (index: Index) => void) =>
    kv.update(CACHE_KEY, (stored) => {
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
    }, NOTE_PAUSE_MS);
  }

  async function removeNamed(names: readonly string[]): Promise<void> {
    await update((index) => {
      for (const name of names) delete index[name];
    });
    await kv.delete(names.map(recordOf));
    await Promise.all(names.map(files.remove));
  }

  /** Counts what it frees: the browser's estimate lags behind. */
  async function makeRoom(): Promise<void> {
    const [{ usage, quota }, stored] = await Promise.all([estimate(), kv.get(CACHE_KEY)]);
    const entries = Object.entries(readIndex(stored)).sort(([, a], [, b]) => a.lastAccess - b.lastAccess);
    const held = entries.reduce((sum, [, { size }]) => sum + size, 0);
    // Some browsers do not say what they allow.
    const isCrowded = quota > 0 && usage >= CROWDED * quota;
    if (!isCrowded && held <= MOST_BYTES) return;
    const excess = Math.max(isCrowded ? usage - ROOMY * quota : 0, held - 0.8 * MOST_BYTES);
    let freed = 0;
    const old = entries.filter(([, { size }]) => {
      if (freed >= excess) return false;
      freed += size;
      return true;
    });
    if (old.length) await removeNamed(old.map(([name]) => name));
  }

  return {
    async get(media: Named): Promise<Blob | null> {
      const name = nameOf(media);
      const content = (await files.find(name)) ?? (await kv.get(recordOf(name)).catch(() => null));
      if (!(content instanceof Blob)) return null;
      noteLook(name);
      return content;
    },

    /** Never fails: what is not kept is fetched again. */
    async put(media: Named, content: Blob): Promise<void> {
      try {
        const name = nameOf(media);
        // First: what lies there unnoted would never make room.
        await update((index) => {
          index[name] = { size: content.size, lastAccess: now() };
        });
        if (!(await files.write(name, content))) {
          if (content.size > MOST_RECORD_BYTES) return await removeNamed([name]);
          await kv.put(recordOf(name), content);
        }
        await makeRoom();
      } catch (error) {
        console.warn('[MediaCache] not kept', error);
      }
    },

    remove: async (...media: Named[]): Promise<void> => removeNamed(media.map(nameOf)),

    /** Whether files may be fetched that nobody asked for. */
    async hasRoom(): Promise<boolean> {
      return (await estimate()).usageRatio < FULL;
    },

    /** For the screen that shows what the app keeps. */
    async stats(): Promise<{ count: number; bytes: number }> {
      const entries = Object.values(readIndex(await kv.get(CACHE_KEY)));
      return { count: entries.length, bytes: entries.reduce((sum, { size }) => sum + size, 0) };
    },

    /** When the account ends, and what is stored goes as a whole. */
    forget: (): void => looked.clear(),

    /** For the user who wants the room back. */
    async clear(): Promise<void> {
      await removeNamed(Object.keys(readIndex(await kv.get(CACHE_KEY))));
    },
  };
}

export type MediaCache = ReturnType<typeof createMediaCache>;
