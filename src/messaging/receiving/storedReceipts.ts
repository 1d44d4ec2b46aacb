/**
 * How far receipts have to go, and how far they went: ids of messages, per person and per group and member. What is due stays so
 * until the gateway has it, however often the app starts meanwhile. Local storage, since a page that is closed has time for
 * nothing else.
 */
import { type LocalName, readLocalJson, writeLocalJson } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import { normalizeDid } from '../../foundation/did';
import { readWhole } from '../../foundation/readers';
import type { Did, GroupId, MessageId } from '../../foundation/records';
import { byNormalDid } from '../stored/storedMap';

export const LAST_RECEIPT_KEY: LocalKey = 'halvex_last_receipt_v1';
export const DUE_RECEIPTS_KEY = 'halvex_due_receipts_v1' satisfies LocalKey;

/** The tab in which the user reads writes "read" and "seen", the leading one the others: none writes over another's work. */
const NAMES = {
  /** That a message was read, as far as the gateway knows it. */
  told: LAST_RECEIPT_KEY,
  read: `${DUE_RECEIPTS_KEY}:read`,
  arrived: `${DUE_RECEIPTS_KEY}:arrived`,
  /** That it was read, while its row does not say so yet. */
  seen: `${DUE_RECEIPTS_KEY}:seen`,
} as const satisfies Record<string, LocalName>;

export type ReceiptMap = Readonly<Record<string, MessageId>>;

export const receiptKey = (peerDid: Did, groupId?: GroupId): string =>
  groupId ? `${normalizeDid(groupId)}:${normalizeDid(peerDid)}` : normalizeDid(peerDid);

export function readReceiptKey(key: string): { peerDid: Did; groupId?: GroupId } {
  const start = key.lastIndexOf('did:');
  return { peerDid: key.slice(start), groupId: key.slice(0, start).replace(/:$/, '') || undefined };
}

const normalize = (map: unknown): ReceiptMap =>
  byNormalDid<MessageId>(map, (value, earlier) => {
    const id = readWhole(value);
    return id === undefined ? earlier : Math.max(id, earlier ?? id);
  });

export function createStoredReceipts() {
  /** For which there was no room. */
  const unwritten: Partial<Record<keyof typeof NAMES, ReceiptMap>> = {};

  const load = (name: keyof typeof NAMES): ReceiptMap => unwritten[name] ?? normalize(readLocalJson(NAMES[name]));

  function save(name: keyof typeof NAMES, map: ReceiptMap) {
    unwritten[name] = writeLocalJson(NAMES[name], map) ? undefined : map;
  }

  /** Receipts cover everything before, so none goes back. */
  function raiseAll(name: keyof typeof NAMES, receipts: ReceiptMap): void {
    const map = load(name);
    const news = Object.entries(receipts).filter(([key, upTo]) => upTo > (map[key] ?? 0));
    if (news.length) save(name, { ...map, ...Object.fromEntries(news) });
  }

  return {
    load,
    raiseAll,
    raise: (name: keyof typeof NAMES, key: string, upTo: MessageId): void => raiseAll(name, { [key]: upTo }),

    /** Something older has come since. */
    lower(name: keyof typeof NAMES, key: string, upTo: MessageId): void {
      const map = load(name);
      if ((map[key] ?? 0) > upTo) save(name, { ...map, [key]: upTo });
    },

    /** Unless it has been raised meanwhile. */
    settle(name: keyof typeof NAMES, key: string, upTo: MessageId): void {
      const { [key]: due, ...others } = load(name);
      if (due !== undefined && due <= upTo) save(name, others);
    },
  };
}
