/**
 * Keeps what was shown or sent, decrypted, so that it is there at once the next time. Files lie in the private file store, small
 * ones in records where pages cannot write files. What was not looked at for longest makes room. What the user has sent never does so by
 * itself, because the gateway deletes what nobody has looked at for 90 days, and there may be no other copy.
 */
import type { Kv, KvRecordKey } from '../../device/kv';
import type { PrivateFiles } from '../../device/privateFiles';
import type { StorageEstimate } from '../../device/storageQuota';
import { readBlob, storeBlob } from '../../device/storedBlob';
import { sha256Hex } from '../../foundation/bytes';
import { readFields, readNumber } from '../../foundation/readers';
import type { MediaDescriptor } from '../../foundation/records';

const CACHE_KEY = 'halvex_media_cache_v1';
const MOST_BYTES = 500 * 1_048_576;
const MOST_RECORD_BYTES = 1_048_576;
/** Once the app has taken this share of what the browser allows it, nothing is fetched by itself. */
const FULL = 0.9;
/** From here on room is made, down to the second. */
const CROWDED = 0.6;
const ROOMY = 0.55;
/** Looking at a picture is noted with the next ones. */
const NOTE_PAUSE_MS = 2_000;
/** The gateway is asked about so many files at a time. */
const ASKED_AT_ONCE = 4;
/** Where too little could go, it is not asked again with each new photo. */
const TRY_AGAIN_MS = 3_600_000;

/** `stays`: no gateway has it. */
type Entry = { size: number; lastAccess: number; stays?: true };
type Index = Record<string, Entry>;
/** The key belongs to the name: nobody gets the bytes who knows only where they lie. */
type Named = Pick<MediaDescriptor, 'cid' | 'key'>;

export type Freed = { count: number; bytes: number };
/** `left`: what was to go as well, but nobody says that it can be fetched again. */
export type Cleaned = Freed & { left: Freed };

/** Whether nobody misses a file if it goes from here. Fails where that cannot be found out right now. */
export type MayGo = (name: string, lastAccess: number) => Promise<boolean>;

type Deps = {
  kv: Kv;
  files: PrivateFiles;
  now(): number;
  estimate(): Promise<StorageEstimate>;
  /** Made anew for each cleaning. */
  mayGo(): Promise<MayGo>;
  /** The names of what the user has sent. */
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

/** A file that was never uploaded has no address at a gateway, but one of these. */
const isOnlyHere = ({ cid }: Named) => /^(local_|cover_|waiting-)/.test(cid.trim());
/** The first ones that have so many bytes together. */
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

/** Under which the cache keeps it. */
export const nameOf = ({ cid, key }: Named) => sha256Hex(`${cid.trim().toLowerCase()}\0${key}`);
const recordOf = (name: string): KvRecordKey => `${CACHE_KEY}:${name}`;

export function createMediaCache({ kv, files, now, estimate, mayGo, ownNames }: Deps) {
  const looked = new Map<string, number>();
  /** The cleaning that goes on by itself, and when the last one was in vain. */
  let running: Promise<Freed> | null = null;
  let failedAt = Number.NEGATIVE_INFINITY;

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

  /** The index comes last: a full disk takes it only once there is room. */
  async function removeNamed(names: readonly string[]): Promise<void> {
    await kv.delete(names.map(recordOf));
    await Promise.all(names.map(files.remove));
    await update((index) => {
      for (const name of names) delete index[name];
    });
  }

  /** What a gateway had once, the longest unseen first. */
  async function uploaded(): Promise<[string, Entry][]> {
    const entries = Object.entries(readIndex(await kv.get(CACHE_KEY))).filter(([, { stays }]) => !stays);
    return entries.sort(([, a], [, b]) => a.lastAccess - b.lastAccess);
  }
  async function uploadedOwnLast(): Promise<[string, Entry][]> {
    const [entries, own] = [await uploaded(), ownNames()];
    return entries.sort(([a], [b]) => Number(own.has(a)) - Number(own.has(b)));
  }

  /** In their order, until so much is free. What nobody confirms stays. */
  async function letGo(entries: readonly [string, Entry][], enough = Number.POSITIVE_INFINITY): Promise<Freed> {
    const gone: [string, Entry][] = [];
    try {
      const check = entries.length ? await mayGo() : async () => false;
      for (let i = 0; i < entries.length && sumUp(gone).bytes < enough; i += ASKED_AT_ONCE) {
        const some = entries.slice(i, i + ASKED_AT_ONCE);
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

  /** Counts what it frees: the browser's estimate lags behind. */
  const excessOf = (entries: readonly [string, Entry][], { usage, quota }: StorageEstimate) =>
    // Some browsers do not say what they allow.
    Math.max(quota && usage - ROOMY * quota, sumUp(entries).bytes - 0.8 * MOST_BYTES);

  async function clean(entries: readonly [string, Entry][], enough: number): Promise<Cleaned> {
    const freed = await letGo(entries, enough);
    return { ...freed, left: sumUp(upTo(await uploadedOwnLast(), enough - freed.bytes)) };
  }

  async function makeRoom(): Promise<Freed> {
    const [room, all] = await Promise.all([estimate(), uploaded()]);
    const isCrowded = room.quota > 0 && room.usage >= CROWDED * room.quota;
    const isNeeded = (entries: typeof all) => isCrowded || sumUp(entries).bytes > MOST_BYTES;
    if (!isNeeded(all)) return { count: 0, bytes: 0 };
    const own = ownNames();
    const others = all.filter(([name]) => !own.has(name));
    const excess = isNeeded(others) ? excessOf(others, room) : 0;
    const freed = await letGo(others, excess);
    if (!freed.count || freed.bytes < excess) failedAt = now();
    return freed;
  }

  async function makeRoomWhenCrowded(): Promise<Freed> {
    if (!running && Math.abs(now() - failedAt) < TRY_AGAIN_MS) return { count: 0, bytes: 0 };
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

    /** Never fails: what is not kept is fetched again. */
    async put(media: Named, content: Blob): Promise<void> {
      try {
        const name = nameOf(media);
        // First: what lies there unnoted would never make room.
        await update((index) => {
          index[name] = { size: content.size, lastAccess: now(), ...(isOnlyHere(media) && { stays: true }) };
        });
        if (!(await files.write(name, content))) {
          if (content.size > MOST_RECORD_BYTES) return await removeNamed([name]);
          await storeBlob(content, (stored) => kv.put(recordOf(name), stored));
        }
        // Whoever waits for the file need not wait for that.
        void makeRoomWhenCrowded().catch((error) => console.warn('[MediaCache] not cleaned', error));
      } catch (error) {
        console.warn('[MediaCache] not kept', error);
      }
    },

    remove: async (...media: Named[]): Promise<void> => removeNamed(media.map(nameOf)),

    /** Whether files may be fetched that nobody asked for. */
    async hasRoom(): Promise<boolean> {
      return (await estimate()).usageRatio < FULL;
    },

    /** The screen that shows what the app keeps asks for this. */
    stats: async (): Promise<Freed> => sumUp(Object.entries(readIndex(await kv.get(CACHE_KEY)))),
    makeRoomWhenCrowded,

    /** The oldest, as far as the user may want to have them go. */
    async old(): Promise<Freed> {
      const entries = await uploaded();
      return sumUp(upTo(entries, excessOf(entries, await estimate())));
    },
    async clearOld(): Promise<Cleaned> {
      const entries = await uploadedOwnLast();
      return clean(entries, excessOf(entries, await estimate()));
    },
    /** Gives the user the room back. What exists only here stays. */
    clear: async (): Promise<Cleaned> => clean(await uploadedOwnLast(), Number.POSITIVE_INFINITY),
    /** What was `left`, once the user has read that it may be lost. */
    async clearUnconfirmed(bytes: number): Promise<Cleaned> {
      const entries = upTo(await uploadedOwnLast(), bytes);
      if (entries.length) await removeNamed(entries.map(([name]) => name));
      return { ...sumUp(entries), left: { count: 0, bytes: 0 } };
    },

    /** When the account ends, and what is stored goes as a whole. */
    forget: (): void => looked.clear(),
  };
}

export type MediaCache = ReturnType<typeof createMediaCache>;
