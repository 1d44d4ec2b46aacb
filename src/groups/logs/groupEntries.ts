/** The groups of this device: stored one by one, changed in one transaction each, and shown alike by all tabs. */
import type { KvRecordKey } from '../../device/kv';
import { normalizeDid, sameDid } from '../../foundation/did';
import { readFields } from '../../foundation/readers';
import type { Did, GroupId, GroupRecord } from '../../foundation/records';
import { findContact, findGroup, upsertGroupContact } from '../../messaging/contactList';
import { inTurn } from '../../messaging/inTurn';
import type { GroupDeps } from '../createGroups';
import { type GroupEntry, isIn, newEntry, shownRecord } from './groupEntry';

export const GROUPS_KEY = 'halvex_groups_v1';
const keyOf = (id: GroupId): KvRecordKey => `${GROUPS_KEY}:${id}`;

/** Fields that came later are filled in. */
function readEntry(stored: unknown): GroupEntry | undefined {
  const fields = readFields(stored) as Partial<GroupEntry> | null;
  return fields && typeof fields.id === 'string' && readFields(fields.log) ? newEntry(fields.id, fields) : undefined;
}

type Change = (entry: GroupEntry | undefined) => GroupEntry | undefined;

export function createGroupEntries({ store, kv }: Pick<GroupDeps, 'store' | 'kv'>) {
  const entries = new Map<GroupId, GroupEntry>();
  const next = inTurn();
  let me: Did = '';

  /** The record, and with it the group's entry in the contact list: a deleted chat comes back only with the user themselves. */
  function show(entry: GroupEntry) {
    const old = findGroup(store.get().groups, entry.id);
    const record = shownRecord(entry, me);
    if (!record && !old) return;
    const isNew = !old || (record && isIn(record, me) && !isIn(old, me));
    store.together(() => {
      store.set('groups', (all) => {
        const others = record ? all : all.filter((group) => group !== old);
        if (!record) return others;
        return old ? all.map((group) => (group === old ? record : group)) : [...all, record];
      });
      store.set('contacts', (all) => {
        if (!record) return all.filter((contact) => !sameDid(contact.did, entry.id));
        return isNew || findContact(all, entry.id) ? upsertGroupContact(all, record, me) : all;
      });
    });
  }

  function note(entry: GroupEntry) {
    entries.set(entry.id, entry);
    show(entry);
  }

  return {
    me: () => me,
    get: (id: GroupId): GroupEntry | undefined => entries.get(normalizeDid(id)),
    all: (): GroupEntry[] => [...entries.values()],

    /** Everything stored. What the contact list says of groups is stored with it. */
    async load(did: Did): Promise<void> {
      me = normalizeDid(did);
      const stored = await kv.getMany({ prefix: `${GROUPS_KEY}:` });
      entries.clear();
      const records: GroupRecord[] = [];
      for (const value of stored.values()) {
        const entry = readEntry(value);
        const record = entry && shownRecord(entry, me);
        if (entry) entries.set(entry.id, entry);
        if (record) records.push(record);
      }
      store.set('groups', records);
    },

    /** Another tab has changed it. */
    reread: (id: GroupId): Promise<void> =>
      next(async () => {
        const entry = readEntry(await kv.get(keyOf(id)));
        if (entry) note(entry);
      }),

    /** Shown at once, and stored by the next `update`. */
    note,

    /** Applies `change` to what is stored now. The same entry, or none, writes nothing. */
    update: (groupId: GroupId, change: Change): Promise<GroupEntry | undefined> =>
      next(async () => {
        const id = normalizeDid(groupId);
        let entry: GroupEntry | undefined;
        await kv.update(keyOf(id), (stored) => {
          const old = readEntry(stored);
          entry = change(old);
          return entry === old ? undefined : entry;
        });
        if (entry) note(entry);
        return entry;
      }),
  };
}

export type GroupEntries = ReturnType<typeof createGroupEntries>;
