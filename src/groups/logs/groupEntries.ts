/** The groups that this device stores. Each change is one transaction, and the other tabs are told to read the group again. */
import type { KvRecordKey } from '../../device/kv';
import { normalizeDid, sameDid } from '../../foundation/did';
import { createQueue } from '../../foundation/queues';
import { readFields, readText } from '../../foundation/readers';
import type { Did, GroupId, GroupRecord } from '../../foundation/records';
import { findContact, findGroup, upsertGroupContact } from '../../messaging/contactList';
import { toRecord } from '../../protocol/groups/bans';
import { toImmutableMap, toPlainObject } from '../../protocol/groups/immutableMap';
import { hasOtherLogRules, readStoredLog, type StoredLog, toStoredLog } from '../../protocol/groups/storedLog';
import type { GroupDeps } from '../groupServices';
import { restartLog } from './followLog';
import { type GroupEntry, isActive, isIn, newEntry, shownRecord } from './groupEntry';
import type { ReadChange } from './missing';

export const GROUPS_KEY = 'halvex_groups_v1';
const keyOf = (id: GroupId): KvRecordKey => `${GROUPS_KEY}:${id}`;
const STORED_GROUPS_PREFIX: KvRecordKey = `${GROUPS_KEY}:did:`;

/**
 * The storage key for a commit in the form that its author has signed. This form is only needed if the gateway loses the commit, to hand it
 * in again.
 */
const signedKey = (group: GroupId, { by, id }: Pick<ReadChange, 'by' | 'id'>): KvRecordKey =>
  `${GROUPS_KEY}:signed:${group}:${by}:${id}`;
const signedIn = (entry: GroupEntry | undefined): Set<KvRecordKey> => {
  const all = entry ? [...entry.missing, ...entry.read] : [];
  return new Set(all.flatMap((one) => (one.digits === undefined ? [] : signedKey(entry!.id, one))));
};

/** A commit with its author, its id, and the data that the author has signed (`payload`). */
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
  numbersBefore: entry.numbersBefore && toPlainObject(entry.numbersBefore),
  standIn: entry.standIn && toRecord(entry.standIn),
});

type Deps = Pick<GroupDeps, 'store' | 'kv' | 'now'> & {
  /** Called after a group was stored, so that other tabs read it again. */
  written(id: GroupId): void;
  /** Called after a group has changed in memory, even if it is not stored yet. */
  noted(id: GroupId): void;
};

export function createGroupEntries({ store, kv, now, written, noted }: Deps) {
  const entries = new Map<GroupId, GroupEntry>();
  /** New groups that are not stored yet, perhaps because the disk is full. */
  const begun = new Map<GroupId, GroupEntry>();
  const next = createQueue();
  let me: Did = '';

  function readEntry(stored: unknown): GroupEntry | undefined {
    const { id, log, numbersBefore, ...more } = (readFields(stored) ?? {}) as Partial<StoredEntry>;
    if (typeof id !== 'string' || !log || !readFields(log)) return undefined;
    const entry = newEntry(id, {
      ...more,
      log: readStoredLog(log),
      numbersBefore: numbersBefore && toImmutableMap(numbersBefore),
    });
    return hasOtherLogRules(log) && isActive(entry) ? restartLog(entry, now()) : entry;
  }

  /** Returns the stored group, or a new one that is only in memory, because it is not stored yet. */
  const current = (id: GroupId, stored: GroupEntry | undefined): GroupEntry | undefined =>
    stored && isActive(stored) ? stored : (begun.get(id) ?? stored);

  /**
   * Updates the state `groups` and the group's entry in the contact list. If the user has deleted the chat, it stays deleted until the
   * user joins the group again.
   */
  function show(id: GroupId, entry: GroupEntry | undefined) {
    const old = findGroup(store.get().groups, id);
    const record = entry && shownRecord(entry, me);
    // Do nothing if the screens would show the same as before. That is so for most changes of a stored group.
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

    /** Loads all stored groups. Their entries in the contact list are loaded with that list. */
    async load(did: Did): Promise<void> {
      me = normalizeDid(did);
      const stored = await kv.getMany({ prefix: STORED_GROUPS_PREFIX });
      entries.clear();
      begun.clear();
      const records: GroupRecord[] = [];
      for (const value of stored.values()) {
        const entry = readEntry(value);
        const record = entry && shownRecord(entry, me);
        // Skip groups that another person had only mentioned, and whose log was still being read when the page was closed. They are
        // looked up again when somebody mentions them again.
        if (entry && entry.user.is !== 'spokenOf') entries.set(entry.id, entry);
        if (record) records.push(record);
      }
      store.set('groups', records);
    },

    /** Called when another tab has changed this group. Reads it again from the disk. */
    reread: (id: GroupId): Promise<void> =>
      next(async () => {
        note(id, current(id, readEntry(await kv.get(keyOf(id)))));
      }),

    /** Shows a new group at once. The next `update` stores it. */
    note(entry: GroupEntry): void {
      begun.set(entry.id, entry);
      note(entry.id, entry);
    },

    /** Stores a group before the account is opened on this device. The group is shown once the account is open. */
    keep: (entry: GroupEntry): Promise<unknown> =>
      next(() => kv.update(keyOf(entry.id), (stored) => (readEntry(stored) ? undefined : toStored(entry)))),

    /**
     * Applies `change` to the stored group. If it returns the same object, nothing is written; if it returns undefined, the group is
     * deleted.
     */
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
