/**
 * Stores how far receipts are due, and how far they were sent: ids of messages, per person, and in groups per member. What is due stays
 * until the gateway has it, across restarts. It is in local storage, because a page that is being closed has no time for a database.
 */
import {
  type LocalName,
  localNames,
  readLocal,
  readLocalJson,
  removeLocal,
  writeLocal,
  writeLocalJson,
} from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import { parseFields, readList, readTime } from '../../foundation/readers';
import type { Did, MessageId } from '../../foundation/records';
import { byNormalDid } from '../stored/storedMap';

export const LAST_RECEIPT_KEY: LocalKey = 'halvex_last_receipt_v1';
export const DUE_RECEIPTS_KEY = 'halvex_due_receipts_v1' satisfies LocalKey;

/**
 * Each name is written by one tab only, so no tab overwrites another's changes: "read" by the tab in which the user reads, the others by
 * the leading tab.
 */
const RECEIPT_STORAGE_NAMES = {
  /** Receipts for messages that were read, as far as the gateway has them. */
  told: LAST_RECEIPT_KEY,
  read: `${DUE_RECEIPTS_KEY}:read`,
  arrived: `${DUE_RECEIPTS_KEY}:arrived`,
} as const satisfies Record<string, LocalName>;

/**
 * Limits the number of stored receipts, because groups have many members, and the blocklist and the app lock need the same storage.
 * Those that changed longest ago are dropped. Sent receipts stay longer than due ones, because they would otherwise be sent again.
 */
const MAX_RECEIPT_ENTRIES: Partial<Record<keyof typeof RECEIPT_STORAGE_NAMES, number>> = { read: 1_000, told: 2_000 };

export type ReceiptMap = Readonly<Record<string, MessageId>>;

const normalize = (map: unknown): ReceiptMap =>
  byNormalDid<MessageId>(map, (value, earlier) => {
    const id = readTime(value);
    return id === undefined ? earlier : Math.max(id, earlier ?? id);
  });

export function createStoredReceipts() {
  /** Receipts that did not fit into local storage. */
  const unwritten: Partial<Record<keyof typeof RECEIPT_STORAGE_NAMES, ReceiptMap>> = {};
  /** A cache of the stored receipts, because every message that arrives asks for them. */
  const known: Partial<Record<keyof typeof RECEIPT_STORAGE_NAMES, { text: string | null; map: ReceiptMap }>> = {};

  function load(name: keyof typeof RECEIPT_STORAGE_NAMES): ReceiptMap {
    const text = readLocal(RECEIPT_STORAGE_NAMES[name]);
    if (known[name]?.text !== text) known[name] = { text, map: normalize(parseFields(text ?? '')) };
    return unwritten[name] ?? known[name]!.map;
  }

  function save(name: keyof typeof RECEIPT_STORAGE_NAMES, map: ReceiptMap) {
    const text = JSON.stringify(map);
    const isWritten = writeLocal(RECEIPT_STORAGE_NAMES[name], text);
    unwritten[name] = isWritten ? undefined : map;
    if (isWritten) known[name] = { text, map };
  }

  /** Receipts cover all earlier messages, so an entry never goes back to a lower id. */
  function raiseAll(name: keyof typeof RECEIPT_STORAGE_NAMES, receipts: ReceiptMap): void {
    const map = load(name);
    const news = Object.entries(receipts).filter(([key, upTo]) => upTo > (map[key] ?? 0));
    if (!news.length) return;
    const changed = new Map(news);
    const others = Object.entries(map).filter(([key]) => !changed.has(key));
    save(
      name,
      Object.fromEntries([...others, ...news].slice(-(MAX_RECEIPT_ENTRIES[name] ?? Number.POSITIVE_INFINITY))),
    );
  }

  return {
    load,
    raiseAll,
    raise: (name: keyof typeof RECEIPT_STORAGE_NAMES, key: string, upTo: MessageId): void =>
      raiseAll(name, { [key]: upTo }),

    /** Removes an entry, unless it has been raised to a higher id meanwhile. */
    settle(name: keyof typeof RECEIPT_STORAGE_NAMES, key: string, upTo: MessageId): void {
      const { [key]: due, ...others } = load(name);
      if (due !== undefined && due <= upTo) save(name, others);
    },
  };
}

/** Higher than the number of unread messages that a conversation keeps. */
const MAX_SEEN_MESSAGES = 10_000;
const seenName = (did: Did) => `${DUE_RECEIPTS_KEY}:seen:${did}` as const;
const seenIn = (name: LocalName) => readList(readLocalJson(name), MAX_SEEN_MESSAGES, readTime) ?? [];

/**
 * Messages that the user has read but that may still be stored as unread, by conversation. All their ids are listed, because a later
 * message may have a lower id.
 */
export const seenRows = {
  all: (): [Did, readonly MessageId[]][] => {
    const start = seenName('');
    return localNames(start).map((name) => [name.slice(start.length), seenIn(name)]);
  },
  add: (did: Did, ids: readonly MessageId[]): void =>
    void writeLocalJson(seenName(did), [...new Set([...seenIn(seenName(did)), ...ids])]),
  remove(did: Did, ids: readonly MessageId[]): void {
    const gone = new Set(ids);
    const left = seenIn(seenName(did)).filter((id) => !gone.has(id));
    if (left.length) writeLocalJson(seenName(did), left);
    else removeLocal(seenName(did));
  },
};
