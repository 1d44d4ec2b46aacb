/**
 * Stores conversations. Each tab writes only its own changes to what is stored now, and takes over the changes of other tabs. Each
 * conversation is a record of its own, so storing a message takes the same time however long the history is. Nothing is written before
 * everything has loaded, so a failed start never replaces the history by an empty one.
 */
import type { Kv, KvRecordKey, KvRecords } from '../../device/kv';
import { normalizeDid } from '../../foundation/did';
import { createQueue } from '../../foundation/queues';
import type { Conversations, Did } from '../../foundation/records';
import { CONTACTS_KEY, type ContactStore, VERIFIED_KEY } from './contactStore';
import { createDeletedMessages } from './deletedMessages';
import { normalizeDrafts } from './drafts';
import { isStoredAlike, joinThread, normalizeConversations, toStoredThread } from './storedConversations';
import { byNormalDid, storedMap } from './storedMap';
import { endKey, endOf, LAST_MESSAGES_OF_CHATS_STORAGE_KEY, readEnds } from './threadEnds';
import {
  findGone,
  type IsGone,
  REMOVED_MESSAGE_IDS_KEY,
  removedMessageIdsKey,
  withoutRemovedQuotes,
} from './withoutRemovedQuotes';

export const HISTORY_KEY = 'halvex_history_v1';
export const DRAFTS_KEY = 'halvex_drafts_v1';
export const AUTOMATIC_ENCRYPTION_SESSION_RESET_COUNTS_INDEXED_DB_KEY = 'halvex_auto_reset_v1';

/** How many conversations are read in one step. Between two steps, the page can draw. */
const CONVERSATIONS_LOADED_FROM_DISK_PER_BATCH = 16;
const AUTOMATIC_ENCRYPTION_SESSION_RESET_LIMIT_PERIOD_MS = 600_000;
const MAX_AUTOMATIC_ENCRYPTION_SESSION_RESETS_IN_TEN_MINUTES = 10;
const DAY_MS = 86_400_000;

export type UnreadCounts = Readonly<Record<Did, number>>;
export type AutoResetCounter = { count: number; windowStart: number };

export const unreadCountFor = (unread: UnreadCounts, did: Did): number => unread[normalizeDid(did)] ?? 0;

export const mergeAutoResetCounters = (map: unknown): Record<Did, AutoResetCounter> =>
  byNormalDid<AutoResetCounter>(map, (value, earlier) => {
    const { count, windowStart } = (value ?? {}) as Partial<AutoResetCounter>;
    if (typeof count !== 'number' || typeof windowStart !== 'number') return earlier;
    if (!earlier) return { count, windowStart };
    if (Math.abs(earlier.windowStart - windowStart) < DAY_MS)
      return { count: earlier.count + count, windowStart: Math.min(earlier.windowStart, windowStart) };
    return earlier.windowStart > windowStart ? earlier : { count, windowStart };
  });

const threadKey = (did: Did): KvRecordKey => `${HISTORY_KEY}:${did}`;

const withThread = (conversations: Conversations, did: Did, thread: Conversations[Did] | undefined): Conversations => {
  const { [did]: _, ...others } = conversations;
  return thread ? { ...others, [did]: thread } : others;
};

const readThreads = (records: KvRecords): Conversations =>
  normalizeConversations(
    Object.fromEntries([...records].map(([key, messages]) => [key.slice(threadKey('').length), messages])),
  );

const isQuotaExceeded = (error: unknown) => (error as Error | null)?.name === 'QuotaExceededError';

export function createHistoryStore({ kv, contactStore, now }: { kv: Kv; contactStore: ContactStore; now(): number }) {
  let known: Conversations | null = null;
  const next = createQueue();
  const listeners = new Set<(threads: Conversations) => void>();
  const quoteListeners = new Set<(did: Did, isGone: IsGone) => void>();
  const drafts = storedMap(kv, DRAFTS_KEY, normalizeDrafts);
  const deleted = createDeletedMessages();
  const isOver = (counter: AutoResetCounter) =>
    Math.abs(now() - counter.windowStart) > AUTOMATIC_ENCRYPTION_SESSION_RESET_LIMIT_PERIOD_MS;

  /** Reads records in batches. The next batch is already being read while the caller handles the present one. */
  async function* readInPieces(keys: readonly KvRecordKey[], first: () => Did | null): AsyncGenerator<KvRecords> {
    const left = new Set(keys);
    function read() {
      if (!left.size) return null;
      const wanted = threadKey(normalizeDid(first() ?? ''));
      const some = left.has(wanted) ? [wanted] : [...left].slice(0, CONVERSATIONS_LOADED_FROM_DISK_PER_BATCH);
      for (const key of some) left.delete(key);
      const piece = kv.getMany(some);
      // This promise is awaited only later. Without a handler until then, its error would count as unhandled.
      piece.catch(() => undefined);
      return piece;
    }
    for (let next = read(); next; ) {
      const piece = await next;
      next = read();
      yield piece;
    }
  }

  /**
   * Loads all conversations in batches. Before each batch, `first` may name a conversation that is needed soon, which is then read next.
   * Later saves find this tab's changes by comparing with what was loaded here.
   */
  async function* loadThreads(first: () => Did | null = () => null): AsyncGenerator<Conversations> {
    const keys = await kv.getKeys(threadKey(''));
    const loaded: Record<Did, Conversations[Did]> = {};
    deleted.load();
    for await (const records of readInPieces(keys, first)) {
      const threads = readThreads(records);
      Object.assign(loaded, threads);
      yield Object.fromEntries(Object.entries(threads).map(([did, thread]) => [did, deleted.omit(did, thread)]));
    }
    known ??= loaded;
  }

  const forget = () => {
    known = null;
    deleted.clear();
    for (const store of [drafts, contactStore]) store.forget();
  };

  return {
    ...contactStore,

    forget,

    /** Loads only the last messages of each conversation, for the list of chats until everything has loaded. */
    async loadEnds(): Promise<Conversations> {
      const threads = Object.entries(readEnds(await kv.getSmall(LAST_MESSAGES_OF_CHATS_STORAGE_KEY)));
      deleted.load();
      return Object.fromEntries(threads.map(([did, thread]) => [did, deleted.omit(did, thread)]));
    },

    loadThreads,
    async loadConversations(): Promise<Conversations> {
      const loaded: Record<Did, Conversations[Did]> = {};
      for await (const threads of loadThreads()) Object.assign(loaded, threads);
      return loaded;
    },

    /**
     * Writes the conversations that have changed, and reads those in `alsoRead`, which another tab has written. Resolves with all
     * conversations as they are now, including the changes of other tabs. If other tabs have changed nothing, resolves with the object
     * `conversations` itself.
     */
    saveConversations: (conversations: Conversations, alsoRead: Iterable<Did> = []): Promise<Conversations> =>
      next(async () => {
        const before = known;
        if (!before) throw new Error('The stored conversations are not loaded');
        const mine = normalizeConversations(conversations);
        const changed = Object.keys({ ...before, ...mine }).filter((did) => mine[did] !== before[did]);
        const dids = [...new Set([...changed, ...alsoRead])];
        if (!dids.length) return conversations;

        let joined = conversations;
        const written: Record<Did, Conversations[Did]> = {};
        const emptied = new Map<Did, IsGone>();
        let isNoting = false;
        const joinThreads = (records: KvRecords): [KvRecordKey, unknown][] =>
          dids.flatMap((did) => {
            const theirs = normalizeConversations({ [did]: records.get(threadKey(did)) })[did];
            const all = joinThread(before[did], deleted.omit(did, theirs), deleted.omit(did, mine[did]));
            const { thread, newNames, isGone } = withoutRemovedQuotes(
              all,
              theirs,
              records.get(removedMessageIdsKey(did)),
            );
            if (isGone) emptied.set(did, isGone);
            isNoting ||= newNames !== undefined;
            if (thread !== mine[did]) joined = withThread(joined, did, thread);
            if (theirs && thread && isStoredAlike(theirs, thread)) return [];
            if (theirs || thread) written[did] = thread ?? [];
            // If all messages of a conversation were removed, delete its record instead of storing an empty one, which a full disk would
            // refuse.
            const kept = thread && (thread.length || !theirs) ? thread : null;
            return [
              [threadKey(did), kept && toStoredThread(kept)],
              [endKey(did), kept && endOf(kept)],
              [removedMessageIdsKey(did), newNames],
            ];
          });
        const keys = [threadKey, removedMessageIdsKey].flatMap((keyOf) => dids.map(keyOf));
        await kv.updateMany(keys, joinThreads).catch((error) => {
          if (!isQuotaExceeded(error) || !isNoting) throw error;
          // If the disk has no space to note the ids of removed messages, remove the messages all the same.
          const isNote = ([key]: [KvRecordKey, unknown]) => key.startsWith(REMOVED_MESSAGE_IDS_KEY);
          return kv.updateMany(keys, (records) => joinThreads(records).filter((change) => !isNote(change)));
        });
        deleted.noteGoneFromDisk(dids);
        known &&= normalizeConversations(joined);
        if (Object.keys(written).length) for (const listener of [...listeners]) listener(written);
        for (const [did, isGone] of emptied) for (const listener of [...quoteListeners]) listener(did, isGone);
        return joined;
      }),

    /** Makes sure that everything stored survives a power cut. */
    flush: kv.flush,

    /** Marks messages as deleted. The next save removes them from the disk. */
    deleteForGood: deleted.add,
    findDeleted: deleted.findDeleted,
    findGone: async () => findGone(await kv.getSmall(REMOVED_MESSAGE_IDS_KEY)),
    forgiveDeleted: deleted.forgive,

    /**
     * The listener is called after each save that wrote something, with the written conversations. Returns a function that removes the
     * listener.
     */
    onThreadsWritten(listener: (threads: Conversations) => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },

    /**
     * The listener is called when the text of a message that was unsent or has expired was removed from replies, because replies in the
     * outbox may quote it, too. Returns a function that removes the listener.
     */
    onQuotesEmptied(listener: (did: Did, isGone: IsGone) => void): () => void {
      quoteListeners.add(listener);
      return () => void quoteListeners.delete(listener);
    },

    loadDrafts: drafts.load,
    saveDrafts: drafts.save,

    async canAutoReset(did: Did): Promise<boolean> {
      const counter = mergeAutoResetCounters(await kv.get(AUTOMATIC_ENCRYPTION_SESSION_RESET_COUNTS_INDEXED_DB_KEY))[
        normalizeDid(did)
      ];
      return !counter || isOver(counter) || counter.count < MAX_AUTOMATIC_ENCRYPTION_SESSION_RESETS_IN_TEN_MINUTES;
    },

    async recordAutoReset(did: Did): Promise<void> {
      const key = normalizeDid(did);
      if (!key) return;
      await kv.update(AUTOMATIC_ENCRYPTION_SESSION_RESET_COUNTS_INDEXED_DB_KEY, (stored) => {
        const counters = mergeAutoResetCounters(stored);
        const old = counters[key];
        counters[key] = old && !isOver(old) ? { ...old, count: old.count + 1 } : { count: 1, windowStart: now() };
        return counters;
      });
    },

    async clearAutoReset(did: Did): Promise<void> {
      await kv.update(AUTOMATIC_ENCRYPTION_SESSION_RESET_COUNTS_INDEXED_DB_KEY, (stored) => {
        const { [normalizeDid(did)]: counter, ...others } = mergeAutoResetCounters(stored);
        return counter ? others : undefined;
      });
    },

    /** Deletes all conversations and contacts when the user signs out. Later saves write nothing. */
    async clearAll(): Promise<void> {
      forget();
      const owned = [
        CONTACTS_KEY,
        VERIFIED_KEY,
        'halvex_backup_meta_v1',
        AUTOMATIC_ENCRYPTION_SESSION_RESET_COUNTS_INDEXED_DB_KEY,
        DRAFTS_KEY,
      ] as const;
      const perThread = [HISTORY_KEY, LAST_MESSAGES_OF_CHATS_STORAGE_KEY, REMOVED_MESSAGE_IDS_KEY] as const;
      await Promise.allSettled([...perThread.map((prefix) => kv.delete({ prefix })), kv.delete(owned)]);
    },
  };
}

export type HistoryStore = ReturnType<typeof createHistoryStore>;

declare module '../../foundation/app' {
  interface Services {
    historyStore: HistoryStore;
  }
}
