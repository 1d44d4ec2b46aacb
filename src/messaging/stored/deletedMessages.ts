/**
 * What the user deleted lately. Another tab may still hold it and have it stored again, the page may be closed before it is gone
 * from the disk, and the gateway may bring once more what had just come. A backup may hold it for years.
 */
import { readLocalJson, writeLocalJson } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import { normalizeDid } from '../../foundation/did';
import { readList, readWhole } from '../../foundation/readers';
import type { Conversations, Did, MessageId } from '../../foundation/records';
import { byNormalDid } from './storedMap';

const DELETED_KEY: LocalKey = 'halvex_deleted_messages_v1';
/**
 * So many deleted messages are remembered one by one in each conversation. Older ones are gone everywhere but in
 * backups: of these it is known from where to where.
 */
const REMEMBERED = 50;
const MOST_STRETCHES = 50;

type Thread = Conversations[Did];
type Stretch = readonly [from: MessageId, to: MessageId];
type Deleted = { ids: ReadonlySet<MessageId>; stretches: readonly Stretch[] };
const NONE: Deleted = { ids: new Set(), stretches: [] };

/** Stored as numbers: first the stretches, whose end is negative. */
function read(stored: unknown): Deleted {
  const ids = new Set<MessageId>();
  const stretches: Stretch[] = [];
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

/** Two are one where nothing is `left` between them. */
function joinStretches(stretches: readonly Stretch[], left: readonly MessageId[] | null): Stretch[] {
  const joined: Stretch[] = [];
  for (const [from, to] of [...stretches].sort(([a], [b]) => a - b)) {
    const [start, end] = joined.at(-1) ?? [0, -1];
    const isOne = end >= from || (end > 0 && left && !left.some((id) => id > end && id < from));
    if (isOne) joined[joined.length - 1] = [start, Math.max(end, to)];
    else joined.push([from, to]);
  }
  return joined.slice(-MOST_STRETCHES);
}

export function createDeletedMessages() {
  const byDid = new Map<Did, Deleted>();
  /** Where the disk still has what was deleted: no part of it may be forgotten. */
  const unstored = new Set<Did>();

  /** Those of other pages too. */
  function load() {
    for (const [did, stored] of Object.entries(byNormalDid(readLocalJson(DELETED_KEY), read))) {
      const { ids, stretches } = byDid.get(did) ?? stored;
      byDid.set(did, {
        ids: new Set([...ids, ...stored.ids]),
        stretches: joinStretches([...stretches, ...stored.stretches], null),
      });
    }
  }
  function save() {
    const all = [...byDid].map(([did, one]) => [did, write(one, unstored.has(did) ? one.ids.size : REMEMBERED)]);
    writeLocalJson(DELETED_KEY, Object.fromEntries(all));
  }

  function omit<T extends Thread | undefined>(did: Did, thread: T): T | Thread {
    const ids = byDid.get(did)?.ids;
    return ids && thread?.some(({ id }) => ids.has(id)) ? thread.filter(({ id }) => !ids.has(id)) : thread;
  }

  return {
    omit,

    /** Before the first thread is read. */
    load,

    /** Says of messages from a backup whether the user has deleted them since. Reads once what all tabs know. */
    findDeleted(): (did: Did, id: MessageId) => boolean {
      load();
      return (did, id) => {
        const { ids, stretches } = byDid.get(normalizeDid(did)) ?? NONE;
        return ids.has(id) || stretches.some(([from, to]) => from <= id && id <= to);
      };
    },

    /** `left` is the conversation without them. */
    add(did: Did, deleted: readonly MessageId[], left: Thread = []): void {
      load();
      const key = normalizeDid(did);
      const { ids, stretches } = byDid.get(key) ?? NONE;
      const all = [...new Set([...ids, ...deleted])];
      const forgotten = all.slice(0, -REMEMBERED).map((id): Stretch => [id, id]);
      const leftIds = left.map(({ id }) => id);
      byDid.set(key, { ids: new Set(all), stretches: joinStretches([...stretches, ...forgotten], leftIds) });
      unstored.add(key);
      save();
    },

    /** These conversations are stored as they are now. */
    settle(dids: readonly Did[]): void {
      const settled = dids.filter((did) => unstored.delete(did));
      if (settled.some((did) => (byDid.get(did)?.ids.size ?? 0) > REMEMBERED)) save();
    },

    /** The user wants them back. */
    forgive(did: Did, wanted: readonly MessageId[]): void {
      load();
      const key = normalizeDid(did);
      const { ids, stretches } = byDid.get(key) ?? NONE;
      byDid.set(key, {
        ids: new Set([...ids].filter((id) => !wanted.includes(id))),
        stretches: stretches.filter(([from, to]) => !wanted.some((id) => from <= id && id <= to)),
      });
      save();
    },

    /** The next account begins without them. */
    clear(): void {
      byDid.clear();
      unstored.clear();
    },
  };
}
