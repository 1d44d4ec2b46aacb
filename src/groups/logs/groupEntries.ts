/** The groups of this device: stored one by one, changed in one transaction each, and shown alike by all tabs. */
import type { KvRecordKey } from '../../device/kv';
import { normalizeDid, sameDid } from '../../foundation/did';
import { createQueue } from '../../foundation/queues';
import { readFields, readText } from '../../foundation/readers';
import type { Did, GroupId, GroupRecord } from '../../foundation/records';
import { findContact, findGroup, upsertGroupContact } from '../../messaging/contactList';
import { toRecord } from '../../protocol/groups/bans';
import { toNotes, toPlain } from '../../protocol/groups/notes';
import { isOfOtherRules, readStoredLog, type StoredLog, toStoredLog } from '../../protocol/groups/storedLog';
import type { GroupDeps } from '../groupServices';
import { startAgain } from './followLog';
import { type GroupEntry, isActive, isIn, newEntry, shownRecord } from './groupEntry';
import type { ReadChange } from './missing';

export const GROUPS_KEY = 'halvex_groups_v1';
const keyOf = (id: GroupId): KvRecordKey => `${GROUPS_KEY}:${id}`;
const EVERY_GROUP: KvRecordKey = `${GROUPS_KEY}:did:`;

/** Where a signed payload lies: it is read only when the gateway has lost it. */
const signedKey = (group: GroupId, { by, id }: Pick<ReadChange, 'by' | 'id'>): KvRecordKey =>
  `${GROUPS_KEY}:signed:${group}:${by}:${id}`;
const signedIn = (entry: GroupEntry | undefined): Set<KvRecordKey> => {
  const all = entry ? [...entry.missing, ...entry.read] : [];
  return new Set(all.flatMap((one) => (one.digits === undefined ? [] : signedKey(entry!.id, one))));
};

/** Whatever comes with a payload that has to be kept. */
type Signed = { by: { did: Did }; id?: string; payload?: string };
type Change = (entry: GroupEntry | undefined) => GroupEntry | undefined;

type StoredEntry = Omit<GroupEntry, 'log' | 'numbersBefore' | 'standIn'> & {
  log: StoredLog;
  standIn?: GroupRecord;
  numbersBefore?: StoredLog['numbers'];
};
const toStored = (entry: GroupEntry): StoredEntry => ({
  ...entry,
  log: toStoredLog(entry.log),
  numbersBefore: entry.numbersBefore && toPlain(entry.numbersBefore),
  standIn: entry.standIn && toRecord(entry.standIn),
});

type Deps = Pick<GroupDeps, 'store' | 'kv' | 'now'> & {
  /** Something else is stored now, which the other tabs do not know yet. */
  written(id: GroupId): void;
  /** It stands in memory now, or is gone. */
  noted(id: GroupId): void;
};

export function createGroupEntries({ store, kv, now, written, noted }: Deps) {
  const entries = new Map<GroupId, GroupEntry>();
  /** Begun here and not stored yet, for example because the disk is full. */
  const begun = new Map<GroupId, GroupEntry>();
  const next = createQueue();
  let me: Did = '';

  function readEntry(stored: unknown): GroupEntry | undefined {
    const { id, log, numbersBefore, ...more } = (readFields(stored) ?? {}) as Partial<StoredEntry>;
    if (typeof id !== 'string' || !log || !readFields(log)) return undefined;
    const entry = newEntry(id, {
      ...more,
      log: readStoredLog(log),
      numbersBefore: numbersBefore && toNotes(numbersBefore),
    });
    return isOfOtherRules(log) && isActive(entry) ? startAgain(entry, now()) : entry;
  }

  /** A group that was begun here holds, unless another tab has stored it meanwhile. */
  const current = (id: GroupId, stored: GroupEntry | undefined): GroupEntry | undefined =>
    stored && isActive(stored) ? stored : (begun.get(id) ?? stored);

  /** The record, and with it the group's entry in the contact list: a deleted chat comes back only with the user themselves. */
  function show(id: GroupId, entry: GroupEntry | undefined) {
    const old = findGroup(store.get().groups, id);
    const record = entry && shownRecord(entry, me);
    // Most changes of an entry are none of what is shown.
    if (!record ? !old : old && JSON.stringify(record) === JSON.stringify(old)) return;
    const isNew = !old || (record && isIn(record, me) && !isIn(old, me));
    store.together(() => {
      store.set('groups', (all) => {
        if (!record) return all.filter((group) => group !== old);
        return old ? all.map((group) => (group === old ? record : group)) : [...all, record];
      });
      store.set('contacts', (all) => {
        if (!record) return all.filter((contact) => !sameDid(contact.did, id));
        return isNew || findContact(all, id) ? upsertGroupContact(all, record, me) : all;
      });
    });
  }

  function note(id: GroupId, entry: GroupEntry | undefined) {
    if (entry) entries.set(id, entry);
    else entries.delete(id);
    show(id, entry);
    noted(id);
  }

  return {
    me: () => me,
    get: (id: GroupId): GroupEntry | undefined => entries.get(normalizeDid(id)),
    all: (): GroupEntry[] => [...entries.values()],

    /** Everything stored. What the contact list says of groups is stored with it. */
    async load(did: Did): Promise<void> {
      me = normalizeDid(did);
      const stored = await kv.getMany({ prefix: EVERY_GROUP });
      entries.clear();
      begun.clear();
      const records: GroupRecord[] = [];
      for (const value of stored.values()) {
        const entry = readEntry(value);
        const record = entry && shownRecord(entry, me);
        // What was looked up when the page ended is looked up again with the next word of it. Out of some the user has yet to go.
        if (entry && entry.user.is !== 'spokenOf') entries.set(entry.id, entry);
        if (record) records.push(record);
      }
      store.set('groups', records);
    },

    /** Another tab has changed it. */
    reread: (id: GroupId): Promise<void> =>
      next(async () => {
        note(id, current(id, readEntry(await kv.get(keyOf(id)))));
      }),

    /** Shown at once, and stored by the next `update`. */
    note(entry: GroupEntry): void {
      begun.set(entry.id, entry);
      note(entry.id, entry);
    },

    /** Stored for the session that begins next, and not shown. */
    keep: (entry: GroupEntry): Promise<unknown> =>
      next(() => kv.update(keyOf(entry.id), (stored) => (readEntry(stored) ? undefined : toStored(entry)))),

    /** Applies `change` to what is stored now. The same entry writes nothing, none deletes it. */
    update: (groupId: GroupId, change: Change, commits: readonly Signed[] = []): Promise<GroupEntry | undefined> =>
      next(async () => {
        const id = normalizeDid(groupId);
        const key = keyOf(id);
        let [old, entry]: (GroupEntry | undefined)[] = [];
        await kv.updateMany([key], (stored) => {
          old = readEntry(stored.get(key));
          entry = change(current(id, old));
          if (entry === old) return [];
          const [before, after] = [signedIn(old), signedIn(entry)];
          const came = commits.flatMap(({ by, id: commit = '', payload }): [KvRecordKey, string][] => {
            const key = signedKey(id, { by: by.did, id: commit });
            return payload && after.has(key) && !before.has(key) ? [[key, payload]] : [];
          });
          const gone = [...before].flatMap((key): [KvRecordKey, null][] => (after.has(key) ? [] : [[key, null]]));
          return [[key, entry ? toStored(entry) : null], ...came, ...gone];
        });
        begun.delete(id);
        note(id, entry);
        if (entry !== old) written(id);
        return entry;
      }),

    payloadOf: async (groupId: GroupId, change: ReadChange): Promise<string | undefined> =>
      readText(await kv.get(signedKey(normalizeDid(groupId), change))),
  };
}

export type GroupEntries = ReturnType<typeof createGroupEntries>;
