/**
 * Signed records of changed contacts, for the user's other devices. The latest change of a contact counts. This is only a simulation:
 * nothing sends the records, and the dialog only counts the contacts in a record. The contact's field `archived` is missing in the records,
 * and has to be added before they are really sent.
 */
import { appEventBus } from '../../../foundation/appEventBus';
import { normalizeDid } from '../../../foundation/did';
import type { Contact, Did } from '../../../foundation/records';
import { signRecord } from '../signRecord';
import { type Origin, SyncEngine, type SyncRecord } from './SyncEngine';

/**
 * Turns local contact changes into signed records and merges such records into a list of contacts.
 * `contactLwwMap` holds the version of the last known change per contact, and both directions
 * share it: `noted` writes the versions of local changes and deletions, and `applyInboundSync`
 * compares each incoming entry with them through `isNews`. `seedFromLocalContacts` has to run
 * before the first incoming record if the times of existing contacts are to count. The engine does
 * not store the contacts themselves, so the caller passes them in and receives the merged list.
 */
export type ContactSyncEntry = Pick<
  Contact,
  'did' | 'avatarEmoji' | 'remark' | 'tags' | 'starred' | 'blocked' | 'isDeleted'
> & { name?: string; updatedAt: number; lamport: number };
export type ContactSyncRecord = SyncRecord & {
  /**
   * Merging does not depend on this value, which is only passed on to the result and the event.
   * Whether a contact is deleted is decided by `isDeleted` in each entry.
   */
  action: 'upsert' | 'delete' | 'batch_snapshot';
  contacts: ContactSyncEntry[];
  timestamp: number;
};
export type ContactSyncOutcome = {
  result:
    | {
        applied: false;
        reason: (typeof REASONS_FOR_REFUSING_CONTACTS_OF_SIMULATED_DEVICE)[keyof typeof REASONS_FOR_REFUSING_CONTACTS_OF_SIMULATED_DEVICE];
      }
    | { applied: true; action: ContactSyncRecord['action']; updatedCount: number; ignoredCount: number };
  /**
   * The whole list after merging, not just the changed contacts. If the record is refused, it is
   * the very array that the caller passed in.
   */
  updatedContacts: readonly Contact[];
};

const SIMULATED_CONTACT_SYNC_RECORD_ID_PREFIXES = {
  upsert: 'sync_ct_',
  delete: 'sync_ct_del_',
  batch_snapshot: 'sync_ct_snap_',
} as const;

const REASONS_FOR_REFUSING_CONTACTS_OF_SIMULATED_DEVICE = {
  own: 'self_reflection',
  revoked: 'revoked_device',
  forged: 'invalid_signature',
} as const;

type Version = { updatedAt: number; lamport: number };

export class ContactsSyncEngine extends SyncEngine<ContactSyncRecord> {
  /** When each contact was last changed, on any device. Older changes are ignored. */
  private readonly contactLwwMap = new Map<Did, Version>();

  /**
   * Seeds with clock 0, so an entry with the same `updatedAt` and a clock of 1 or more still
   * counts as news. A contact without a time gets 0 and gives way to any later time. Versions
   * already held for these contacts are overwritten.
   */
  seedFromLocalContacts(contacts: readonly Contact[]): void {
    for (const { did, updatedAt = 0 } of contacts)
      if (normalizeDid(did)) this.contactLwwMap.set(normalizeDid(did), { updatedAt, lamport: 0 });
  }

  createContactUpdateSync(origin: Origin, contact: Contact): ContactSyncRecord {
    const { name, avatarEmoji, starred, blocked } = contact;
    // Trims the tags, then drops blank and repeated ones: `[' work', 'work', ' ']` becomes
    // `['work']`. Missing tags stay undefined, which `merged` reads as no change, whereas an empty
    // list clears the tags.
    const tags = contact.tags && [...new Set(contact.tags.map((tag) => tag.trim()).filter(Boolean))];
    const fields = { name, avatarEmoji, remark: contact.remark?.trim(), tags, starred, blocked, isDeleted: false };
    return this.noted(this.make('upsert', origin, [{ did: contact.did, ...fields }]));
  }

  /**
   * The entry carries no name or other details. The receiver keeps its own copy of these and only
   * marks the contact as deleted.
   */
  createContactDeleteSync(origin: Origin, did: Did): ContactSyncRecord {
    return this.noted(this.make('delete', origin, [{ did, isDeleted: true }]));
  }

  /**
   * Keeps each contact's own `updatedAt`, so that an old contact in a snapshot does not beat a
   * newer change elsewhere. Not passed through `noted`, since a snapshot is no change of the
   * contacts.
   */
  createFullContactsSnapshotSync(origin: Origin, contacts: readonly Contact[]): ContactSyncRecord {
    const entries = contacts.map(
      ({ did, name, avatarEmoji, remark, tags, starred, blocked, updatedAt, isDeleted }) => ({
        ...{ did, name, avatarEmoji, remark: remark?.trim(), tags, starred, blocked, updatedAt },
        isDeleted: Boolean(isDeleted),
      }),
    );
    return this.make('batch_snapshot', origin, entries);
  }

  applyInboundSync(record: ContactSyncRecord, localContacts: readonly Contact[], secret?: string): ContactSyncOutcome {
    const { originDeviceId, action, lamportClock, syncId } = record;
    const doubt = this.doubtAbout(record, secret);
    if (doubt)
      return {
        result: { applied: false, reason: REASONS_FOR_REFUSING_CONTACTS_OF_SIMULATED_DEVICE[doubt] },
        updatedContacts: localContacts,
      };
    // One more than the higher of both clocks: 3 here and 7 in the record give 8.
    this.localLamportClock = Math.max(this.localLamportClock, lamportClock) + 1;

    // Works on shallow copies under normalised DIDs, so the caller's contacts are not altered and
    // differently written forms of a DID meet in one entry.
    const working = new Map(localContacts.map((contact) => [normalizeDid(contact.did), { ...contact }]));
    let [updatedCount, ignoredCount] = [0, 0];
    for (const entry of record.contacts) {
      const did = normalizeDid(entry.did);
      if (!did || !this.isNews(did, entry)) {
        ignoredCount++;
        continue;
      }
      // Noted even if the contact is unknown here. After the deletion of an unknown contact, an
      // older upsert that arrives late is therefore ignored and does not bring the contact back.
      this.contactLwwMap.set(did, { updatedAt: entry.updatedAt, lamport: entry.lamport });
      const own = working.get(did);
      // Counts as neither updated nor ignored, so the two counts can add up to less than the
      // number of entries.
      if (entry.isDeleted && !own) continue;
      working.set(
        did,
        entry.isDeleted ? { ...own!, isDeleted: true, updatedAt: entry.updatedAt } : merged(did, entry, own),
      );
      updatedCount++;
    }
    this.noteSynced(updatedCount);
    appEventBus.emit('companion:contacts_synced', { syncId, action, originDeviceId, updatedCount });
    return { result: { applied: true, action, updatedCount, ignoredCount }, updatedContacts: [...working.values()] };
  }

  getSyncStats = () => ({
    deviceId: this.deviceId,
    lamportClock: this.localLamportClock,
    trackedContactsCount: this.contactLwwMap.size,
    totalSyncedCount: this.totalSyncedCount,
    lastSyncTimestamp: this.lastSyncTimestamp,
  });

  private isNews(did: Did, { updatedAt, lamport }: ContactSyncEntry): boolean {
    const known = this.contactLwwMap.get(did);
    if (!known) return true;
    // The time decides first and the clock only breaks ties. Against a known version of time 100
    // and clock 4, time 101 with clock 1 wins, time 100 needs clock 5, and an identical version is
    // ignored.
    return updatedAt > known.updatedAt || (updatedAt === known.updatedAt && lamport > known.lamport);
  }

  protected signatureOf(record: Omit<ContactSyncRecord, 'signature'>, secret: string): string {
    const { syncId, accountDid, originDeviceId, action, lamportClock: lamport } = record;
    const contacts = record.contacts.map((entry) => {
      // This `lamport` belongs to the entry and hides the record's `lamport` of the same name,
      // which is signed separately below. The fields are listed one by one to fix their order in
      // the signed text.
      const { did, name, avatarEmoji, remark, tags, starred, blocked, updatedAt, lamport, isDeleted } = entry;
      return { did, name, avatarEmoji, remark, tags, starred, blocked, updatedAt, lamport, isDeleted };
    });
    return signRecord([JSON.stringify({ syncId, accountDid, originDeviceId, action, contacts, lamport })], secret);
  }

  private make(
    action: ContactSyncRecord['action'],
    origin: Origin,
    entries: readonly (Omit<ContactSyncEntry, 'lamport' | 'updatedAt'> & { updatedAt?: number })[],
  ): ContactSyncRecord {
    const timestamp = this.deps.now();
    const head = this.head(SIMULATED_CONTACT_SYNC_RECORD_ID_PREFIXES[action], timestamp, origin);
    // Every entry gets the clock of its record. An entry without its own time, as in an update or
    // a deletion, gets the time of the record.
    const contacts = entries.map((entry) => ({
      ...entry,
      did: normalizeDid(entry.did),
      updatedAt: entry.updatedAt ?? timestamp,
      lamport: head.lamportClock,
    }));
    return this.signed({ ...head, action, contacts, timestamp }, origin);
  }

  private noted(record: ContactSyncRecord): ContactSyncRecord {
    for (const { did, updatedAt, lamport } of record.contacts) this.contactLwwMap.set(did, { updatedAt, lamport });
    return record;
  }
}

/**
 * `||` keeps the own name and emoji if the incoming ones are blank, while `??` lets a blank remark
 * or a false flag replace the own value. Group data, pinning, muting and expiry come from the own
 * contact, since entries do not carry them.
 */
function merged(did: Did, entry: ContactSyncEntry, own?: Contact): Contact {
  const { avatarRef, isGroup, memberDids, pinned, pinnedAt, muted, expireAfterSec } = own ?? {};
  return {
    did,
    name: entry.name || own?.name || did.slice(0, 10),
    avatarEmoji: entry.avatarEmoji || own?.avatarEmoji || '👤',
    ...{ avatarRef, isGroup, memberDids },
    remark: entry.remark ?? own?.remark,
    tags: entry.tags ?? own?.tags,
    starred: entry.starred ?? own?.starred,
    blocked: entry.blocked ?? own?.blocked,
    ...{ pinned, pinnedAt, muted, expireAfterSec },
    updatedAt: entry.updatedAt,
    isDeleted: false,
  };
}
