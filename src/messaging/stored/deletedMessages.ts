/**
 * Remembers which messages the user has deleted, because they could come back: from another tab that still has them, from the disk if the
 * page closes at once, from the gateway, or from a backup.
 */
import { readLocalJson, writeLocalJson } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import { normalizeDid } from '../../foundation/did';
import { readList, readWhole } from '../../foundation/readers';
import type { Conversations, Did, MessageId } from '../../foundation/records';
import { byNormalDid } from './storedMap';

const DELETED_MESSAGES_KEY: LocalKey = 'halvex_deleted_messages_v1';
/**
 * For each conversation, the ids of this many deleted messages are kept one by one. The ids of earlier ones are only kept as ranges, which
 * are needed when an old backup is restored.
 */
const DELETED_MESSAGE_IDS_KEPT_ONE_BY_ONE_PER_CONVERSATION = 50;
const MAX_DELETED_MESSAGE_ID_RANGES_PER_CONVERSATION = 50;

type Thread = Conversations[Did];
type IdRange = readonly [from: MessageId, to: MessageId];
type Deleted = { ids: ReadonlySet<MessageId>; stretches: readonly IdRange[] };
const NOTHING_DELETED: Deleted = { ids: new Set(), stretches: [] };

/** Reads deleted message ids, which are stored as a list of numbers. Ranges come first, each as its first id and its negated last id. */
function read(stored: unknown): Deleted {
  const ids = new Set<MessageId>();
  const stretches: IdRange[] = [];
  let from = 0;
  for (const id of readList(stored, Number.POSITIVE_INFINITY, (id): number | undefined => readWhole(id)) ?? []) {
    if (id < 0) {
      stretches.push([from, -id]);
      ids.delete(from);
    } else ids.add(id);
    from = id;
  }
  return { ids, stretches };
}
const write = ({ ids, stretches }: Deleted, most: number) => [
  ...stretches.flatMap(([from, to]) => [from, -to]),
  ...[...ids].slice(-most),
];

/**
 * Joins two ranges of deleted message ids if they overlap, or if no message is left between them. `left` has the ids of the messages that
 * are left.
 */
function joinRanges(stretches: readonly IdRange[], left: readonly MessageId[] | null): IdRange[] {
  const joined: IdRange[] = [];
  for (const [from, to] of [...stretches].sort(([a], [b]) => a - b)) {
    const [start, end] = joined.at(-1) ?? [0, -1];
    const isOne = end >= from || (end > 0 && left && !left.some((id) => id > end && id < from));
    if (isOne) joined[joined.length - 1] = [start, Math.max(end, to)];
    else joined.push([from, to]);
  }
  return joined.slice(-MAX_DELETED_MESSAGE_ID_RANGES_PER_CONVERSATION);
}

export function createDeletedMessages() {
  const byDid = new Map<Did, Deleted>();
  /**
   * Conversations in which deleted messages are still on the disk. Until they are removed there, the ids of all of them have to be
   * remembered.
   */
  const unstored = new Set<Did>();

  /** Reads which messages were deleted, also in other tabs. */
  function load() {
    for (const [did, stored] of Object.entries(byNormalDid(readLocalJson(DELETED_MESSAGES_KEY), read))) {
      const { ids, stretches } = byDid.get(did) ?? stored;
      byDid.set(did, {
        ids: new Set([...ids, ...stored.ids]),
        stretches: joinRanges([...stretches, ...stored.stretches], null),
      });
    }
  }
  function save() {
    const all = [...byDid].map(([did, one]) => [
      did,
      write(one, unstored.has(did) ? one.ids.size : DELETED_MESSAGE_IDS_KEPT_ONE_BY_ONE_PER_CONVERSATION),
    ]);
    writeLocalJson(DELETED_MESSAGES_KEY, Object.fromEntries(all));
  }

  function omit<T extends Thread | undefined>(did: Did, thread: T): T | Thread {
    const ids = byDid.get(did)?.ids;
    return ids && thread?.some(({ id }) => ids.has(id)) ? thread.filter(({ id }) => !ids.has(id)) : thread;
  }

  return {
    omit,

    load,

    /** Returns a function that says whether the user has deleted a message. Used for messages from backups, which may be old. */
    findDeleted(): (did: Did, id: MessageId) => boolean {
      load();
      return (did, id) => {
        const { ids, stretches } = byDid.get(normalizeDid(did)) ?? NOTHING_DELETED;
        return ids.has(id) || stretches.some(([from, to]) => from <= id && id <= to);
      };
    },

    /** Notes that the user has deleted messages. `left`: the conversation without them. */
    add(did: Did, deleted: readonly MessageId[], left: Thread = []): void {
      load();
      const key = normalizeDid(did);
      const { ids, stretches } = byDid.get(key) ?? NOTHING_DELETED;
      const all = [...new Set([...ids, ...deleted])];
      const forgotten = all
        .slice(0, -DELETED_MESSAGE_IDS_KEPT_ONE_BY_ONE_PER_CONVERSATION)
        .map((id): IdRange => [id, id]);
      const leftIds = left.map(({ id }) => id);
      byDid.set(key, { ids: new Set(all), stretches: joinRanges([...stretches, ...forgotten], leftIds) });
      unstored.add(key);
      save();
    },

    /**
     * To be called when the deleted messages of these conversations are gone from the disk. From then on, only the latest of their ids are
     * kept one by one.
     */
    noteGoneFromDisk(dids: readonly Did[]): void {
      const gone = dids.filter((did) => unstored.delete(did));
      if (gone.some((did) => (byDid.get(did)?.ids.size ?? 0) > DELETED_MESSAGE_IDS_KEPT_ONE_BY_ONE_PER_CONVERSATION))
        save();
    },

    /** Forgets that these messages were deleted, because the user restores them. */
    forgive(did: Did, wanted: readonly MessageId[]): void {
      load();
      const key = normalizeDid(did);
      const { ids, stretches } = byDid.get(key) ?? NOTHING_DELETED;
      byDid.set(key, {
        ids: new Set([...ids].filter((id) => !wanted.includes(id))),
        stretches: stretches.filter(([from, to]) => !wanted.some((id) => from <= id && id <= to)),
      });
      save();
    },

    /** Empties this tab's copy of the list of deleted messages. The list in local storage stays. */
    clear(): void {
      byDid.clear();
      unstored.clear();
    },
  };
}
