/**
 * Stores which receipts have to be sent and which were sent. For each person, and for each member of a group, that is the id of the
 * latest message that the receipt covers. A receipt that has to be sent stays stored until the gateway has it, even after a restart. All
 * of this is in local storage, because a page that is being closed has no time to write to a database.
 */
import { redoIfOverwritten } from '../../device/editLocalJson';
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
export const RECEIPTS_TO_OTHERS_STORAGE_KEY_PREFIX = 'halvex_due_receipts_v1' satisfies LocalKey;

/**
 * The names under which receipts are kept in local storage. Every tab in which the user reads writes `read`, and only the leading tab writes
 * the other two.
 */
const DUE_AND_SENT_RECEIPTS_STORAGE_KEYS = {
  /** For each person, the latest message that is covered by a "read" receipt which the gateway has accepted. */
  told: LAST_RECEIPT_KEY,
  /** For each person, the latest message that the user has read. */
  read: `${RECEIPTS_TO_OTHERS_STORAGE_KEY_PREFIX}:read`,
  /** For each person who still has to get a "delivered" receipt, the latest message that it will cover. */
  arrived: `${RECEIPTS_TO_OTHERS_STORAGE_KEY_PREFIX}:arrived`,
} as const satisfies Record<string, LocalName>;

/**
 * Limits the number of stored receipts, because groups have many members, and the blocklist and the app lock need the same storage. If
 * there are more, those that changed longest ago are dropped. More entries are kept for receipts that were sent (`told`), because a
 * receipt whose entry is missing would be sent again.
 */
const MAX_RECEIPT_ENTRIES: Partial<Record<keyof typeof DUE_AND_SENT_RECEIPTS_STORAGE_KEYS, number>> = {
  read: 1_000,
  told: 2_000,
};

export type ReceiptMap = Readonly<Record<string, MessageId>>;

const normalize = (map: unknown): ReceiptMap =>
  byNormalDid<MessageId>(map, (value, earlier) => {
    const id = readTime(value);
    return id === undefined ? earlier : Math.max(id, earlier ?? id);
  });

export function createStoredReceipts() {
  /** Lists of receipts that could not be written, because local storage is full. They are kept in memory. */
  const unwritten: Partial<Record<keyof typeof DUE_AND_SENT_RECEIPTS_STORAGE_KEYS, ReceiptMap>> = {};
  /** A cache of the stored lists of receipts, because every arriving message needs them. */
  const known: Partial<
    Record<keyof typeof DUE_AND_SENT_RECEIPTS_STORAGE_KEYS, { text: string | null; map: ReceiptMap }>
  > = {};

  function load(name: keyof typeof DUE_AND_SENT_RECEIPTS_STORAGE_KEYS): ReceiptMap {
    const text = readLocal(DUE_AND_SENT_RECEIPTS_STORAGE_KEYS[name]);
    if (known[name]?.text !== text) known[name] = { text, map: normalize(parseFields(text ?? '')) };
    return unwritten[name] ?? known[name]!.map;
  }

  function save(name: keyof typeof DUE_AND_SENT_RECEIPTS_STORAGE_KEYS, map: ReceiptMap) {
    const text = JSON.stringify(map);
    const isWritten = writeLocal(DUE_AND_SENT_RECEIPTS_STORAGE_KEYS[name], text);
    unwritten[name] = isWritten ? undefined : map;
    if (isWritten) known[name] = { text, map };
  }

  /**
   * Stores up to which message the user's receipts have to be sent, or were sent. An entry is only replaced by one with a higher id,
   * because a receipt covers all earlier messages.
   */
  function raiseAll(name: keyof typeof DUE_AND_SENT_RECEIPTS_STORAGE_KEYS, receipts: ReceiptMap): void {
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
    raise: (name: keyof typeof DUE_AND_SENT_RECEIPTS_STORAGE_KEYS, key: string, upTo: MessageId): void =>
      raiseAll(name, { [key]: upTo }),

    /**
     * Stores up to which message of each person the user has read, and calls `then`. Does both again if another tab, in which the user reads
     * at the same time, overwrites the list.
     */
    raiseRead(receipts: ReceiptMap, then: () => void): void {
      const raise = () => {
        raiseAll('read', receipts);
        then();
      };
      raise();
      redoIfOverwritten(DUE_AND_SENT_RECEIPTS_STORAGE_KEYS.read, raise);
    },

    /**
     * Removes a person's receipt from the list of those that have to be sent, or that were sent, unless it covers a message after `upTo`.
     */
    removeUpTo(name: keyof typeof DUE_AND_SENT_RECEIPTS_STORAGE_KEYS, key: string, upTo: MessageId): void {
      const { [key]: due, ...others } = load(name);
      if (due !== undefined && due <= upTo) save(name, others);
    },
  };
}

export type StoredReceipts = ReturnType<typeof createStoredReceipts>;

/**
 * Some messages that the user has read may still be stored as unread, so local storage lists their ids. This is how many of these ids are
 * read from there. A conversation never has this many unread messages.
 */
const MAX_LOADED_IDS_OF_READ_MESSAGES_STILL_STORED_AS_UNREAD = 10_000;
const seenName = (did: Did) => `${RECEIPTS_TO_OTHERS_STORAGE_KEY_PREFIX}:seen:${did}` as const;
const seenIn = (name: LocalName) =>
  readList(readLocalJson(name), MAX_LOADED_IDS_OF_READ_MESSAGES_STILL_STORED_AS_UNREAD, readTime) ?? [];

/**
 * For each conversation, the messages that the user has read but that may still be stored as unread. Lists the ids of all of them,
 * because a message with a lower id may arrive later and still be unread.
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
