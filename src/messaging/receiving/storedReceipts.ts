/**
 * How far receipts have to go, and how far they went: ids of messages, per person and per group and member. What is due stays so
 * until the gateway has it, however often the app starts meanwhile. Local storage, since a page that is closed has time for
 * nothing else.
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

/** The tab in which the user reads writes "read", the leading one the others: none writes over another's work. */
const NAMES = {
  /** That a message was read, as far as the gateway knows it. */
  told: LAST_RECEIPT_KEY,
  read: `${DUE_RECEIPTS_KEY}:read`,
  arrived: `${DUE_RECEIPTS_KEY}:arrived`,
} as const satisfies Record<string, LocalName>;

/**
 * Members of groups are many, and the blocklist and the app lock need the same room. Those go whose entry was changed longest ago; what
 * was told stays longer than what was read, or it would be told again.
 */
const MOST_KEPT: Partial<Record<keyof typeof NAMES, number>> = { read: 1_000, told: 2_000 };

export type ReceiptMap = Readonly<Record<string, MessageId>>;

const normalize = (map: unknown): ReceiptMap =>
  byNormalDid<MessageId>(map, (value, earlier) => {
    const id = readTime(value);
    return id === undefined ? earlier : Math.max(id, earlier ?? id);
  });

export function createStoredReceipts() {
  /** Receipts for which there was no room. */
  const unwritten: Partial<Record<keyof typeof NAMES, ReceiptMap>> = {};
  /** As they were read last: every message that comes asks. */
  const known: Partial<Record<keyof typeof NAMES, { text: string | null; map: ReceiptMap }>> = {};

  function load(name: keyof typeof NAMES): ReceiptMap {
    const text = readLocal(NAMES[name]);
    if (known[name]?.text !== text) known[name] = { text, map: normalize(parseFields(text ?? '')) };
    return unwritten[name] ?? known[name]!.map;
  }

  function save(name: keyof typeof NAMES, map: ReceiptMap) {
    const text = JSON.stringify(map);
    const isWritten = writeLocal(NAMES[name], text);
    unwritten[name] = isWritten ? undefined : map;
    if (isWritten) known[name] = { text, map };
  }

  /** Receipts cover everything before, so none goes back. */
  function raiseAll(name: keyof typeof NAMES, receipts: ReceiptMap): void {
    const map = load(name);
    const news = Object.entries(receipts).filter(([key, upTo]) => upTo > (map[key] ?? 0));
    if (!news.length) return;
    const changed = new Map(news);
    const others = Object.entries(map).filter(([key]) => !changed.has(key));
    save(name, Object.fromEntries([...others, ...news].slice(-(MOST_KEPT[name] ?? Number.POSITIVE_INFINITY))));
  }

  return {
    load,
    raiseAll,
    raise: (name: keyof typeof NAMES, key: string, upTo: MessageId): void => raiseAll(name, { [key]: upTo }),

    /** Unless it has been raised meanwhile. */
    settle(name: keyof typeof NAMES, key: string, upTo: MessageId): void {
      const { [key]: due, ...others } = load(name);
      if (due !== undefined && due <= upTo) save(name, others);
    },
  };
}

/** More than a conversation keeps unread. */
const MOST_SEEN = 10_000;
const seenName = (did: Did) => `${DUE_RECEIPTS_KEY}:seen:${did}` as const;
const seenIn = (name: LocalName) => readList(readLocalJson(name), MOST_SEEN, readTime) ?? [];

/**
 * Rows that the user has read, by conversation, while what is stored may still call them unread. Each by its id: what comes later may have
 * a smaller one.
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
