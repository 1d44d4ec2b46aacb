/** Stores the contact list and the confirmed safety numbers. */
import type { Kv, KvRecords } from '../../device/kv';
import { sharedNow } from '../../foundation/clock';
import { normalizeDid, toDidSet } from '../../foundation/did';
import { createQueue } from '../../foundation/queues';
import type { Contact, Did, GroupId, People, VerifiedPeer } from '../../foundation/records';
import { dispatchWindowEvent } from '../../foundation/windowEvents';
import { storedContactFields } from './contactFields';
import { joinContact, laterDates, withDecisions } from './joinContact';
import { mergeableRecords } from './mergeableRecords';
import { mergeContacts } from './mergeContacts';
import { byNormalDid, storedMap } from './storedMap';
import { storedRecords } from './storedRecords';

export const CONTACTS_KEY = 'halvex_contacts_v1';
/** The storage key of the list of people whose safety number the user has compared. */
export const VERIFIED_KEY = 'halvex_verified_v1';

export type VerifiedPeers = Readonly<Record<Did, VerifiedPeer>>;

/**
 * The disappearing timer that was set last. If only one tab has changed the timer, that tab wins even with an earlier date: it may have
 * corrected a date from a time when the clock was ahead.
 */
function timerOf(mine: Contact, theirs: Contact, before: Contact | undefined): Contact {
  if (theirs.expireSetAt === before?.expireSetAt) return mine;
  if (before && mine.expireSetAt === before.expireSetAt) return theirs;
  return (theirs.expireSetAt ?? 0) > (mine.expireSetAt ?? 0) ? theirs : mine;
}

const records = storedRecords<Contact>(
  storedContactFields,
  (contact) => contact.did,
  (joined, mine, theirs, before) => {
    const { expireAfterSec, expireSetAt } = timerOf(mine, theirs, before);
    return {
      ...joined,
      expireAfterSec,
      expireSetAt,
      // If one of the tabs knows this person as a friend, they are a friend. The other tab may know them only from a message.
      unconfirmed: before ? joined.unconfirmed : mine.unconfirmed && theirs.unconfirmed,
      ...laterDates(mine, theirs),
    };
  },
);

export const joinContacts = records.join;

const isKnown = (contact: Contact) => !contact.unconfirmed;
/**
 * Whether a deleted contact stays in the stored list, marked as deleted. Strangers do not. Groups always do, because the user stays a
 * member when only the chat is deleted.
 */
const leavesMark = (contact: Contact) => isKnown(contact) || contact.isGroup === true;
const mergeable = mergeableRecords<Contact>(
  (contact) => contact.did,
  ({ did }) => ({ did, name: '' }),
);

/**
 * The stored contacts, and the marks of deleted ones. A deleted person who has written again is in both lists: as a stranger, and as
 * deleted.
 */
function readList(stored: unknown): { contacts: Contact[]; marks: Contact[] } {
  const entries: (Contact | null)[] = Array.isArray(stored) ? stored : [];
  const isMark = (entry: Contact | null) => entry?.isDeleted === true;
  return {
    contacts: mergeContacts(entries.filter((entry) => !isMark(entry))),
    marks: mergeContacts(entries.filter(isMark)),
  };
}

/** Reads the confirmed safety numbers. If there are several for one DID, the newest one wins. */
export const normalizeVerifiedPeers = (map: unknown): VerifiedPeers =>
  byNormalDid<VerifiedPeer>(map, (value, earlier) => {
    if (!value || typeof value !== 'object') return earlier;
    const peer = value as VerifiedPeer;
    return earlier && (earlier.verifiedAt || 0) > (peer.verifiedAt || 0) ? earlier : peer;
  });

export const verifiedRecordFor = (verified: VerifiedPeers, did: Did): VerifiedPeer | undefined =>
  verified[normalizeDid(did)];

/** The synchronised contacts, with marks of deleted ones, and the confirmed safety numbers. */
export type KnownPeople = Pick<People, 'contacts' | 'verified'>;

function readKnown(stored: KvRecords): KnownPeople {
  const { contacts, marks } = readList(stored.get(CONTACTS_KEY));
  return {
    contacts: [...contacts.filter(isKnown), ...marks],
    verified: normalizeVerifiedPeers(stored.get(VERIFIED_KEY)),
  };
}

/** Whether two stored lists have the same content in any order. */
const isAlike = (next: readonly unknown[], stored: unknown): boolean => {
  const textOf = (list: readonly unknown[]) =>
    list
      .map((one) => JSON.stringify(one))
      .sort()
      .join();
  return Array.isArray(stored) && textOf(next) === textOf(stored);
};

const didsOf = (contacts: readonly Contact[]) => toDidSet(contacts.map((contact) => contact.did));

/**
 * Joins the contacts in the synchronised copy of the account with those on this device. `seen` says which of the two has the newer names
 * and photos.
 */
export function joinKnown(copy: KnownPeople, own: KnownPeople, seen: 'copy' | 'own' = 'own'): KnownPeople {
  const contacts = mergeable.join(copy.contacts, own.contacts, (theirs, mine) => {
    const [knows, other] = seen === 'own' ? [mine, theirs] : [theirs, mine];
    // A contact without a date comes from a backup or link and has little more than a name, so prefer the fields of the other copy.
    return joinContact(theirs, mine, knows.updatedAt || !other.updatedAt ? knows : other);
  });
  const byDid = new Map(contacts.map((contact) => [contact.did, contact]));
  const verified = { ...own.verified };
  for (const [did, peer] of Object.entries(copy.verified))
    if ((verified[did]?.verifiedAt ?? 0) <= (peer.verifiedAt ?? 0)) verified[did] = peer;
  for (const [did, { verifiedAt = 0 }] of Object.entries(verified)) {
    const contact = byDid.get(did);
    if (contact?.isDeleted || verifiedAt <= (contact?.unverifiedAt ?? 0)) delete verified[did];
  }
  return { contacts, verified };
}

export function createContactStore({ kv, now = sharedNow }: { kv: Kv; now?(): number }) {
  /** The contact list as this tab last loaded or stored it. Null until it has loaded, and nothing may be stored before that. */
  let before: readonly Contact[] | null = null;
  const next = createQueue();
  const verified = storedMap(kv, VERIFIED_KEY, normalizeVerifiedPeers);

  return {
    async loadContacts(): Promise<readonly Contact[]> {
      const { contacts } = readList(await kv.get(CONTACTS_KEY));
      before ??= contacts;
      return contacts;
    },

    /**
     * Stores the changes that this tab has made to `contacts`. Resolves with the stored list, which also has the changes of other tabs and
     * the dates of all changes. If that list is equal to `contacts`, resolves with the object `contacts` itself. Sends an event only if
     * something has changed, because each event makes the app upload the encrypted copy of the account to the gateway.
     */
    saveContacts: (contacts: readonly Contact[]): Promise<readonly Contact[]> =>
      next(async () => {
        const loaded = before;
        if (!loaded) throw new Error('The stored contacts are not loaded');
        const mine = mergeContacts(contacts);
        let joined: readonly Contact[] = mine;
        let written = false;
        await kv.update(CONTACTS_KEY, (stored) => {
          const { contacts: theirs, marks } = readList(stored);
          joined = records.join(loaded, theirs, mine);
          const at = now();
          const all = mergeable.withMarks([...theirs.filter(leavesMark), ...marks], joined.filter(leavesMark), at);
          const byDid = new Map(all.map((contact) => [contact.did, contact]));
          const former = new Map(theirs.filter(leavesMark).map((contact) => [contact.did, contact]));
          const dated = (contact: Contact) => {
            const next = leavesMark(contact) && byDid.get(contact.did);
            if (!next) return contact;
            const old = former.get(contact.did);
            if (old) return withDecisions(old, next, at);
            // This person or group was just added to the contacts. The dates `since` and `decidedAt` may still be there from an earlier
            // time as a contact, so remove them.
            return next.since || next.decidedAt ? { ...next, since: undefined, decidedAt: undefined } : next;
          };
          const next = joined.map(dated);
          if (joined.some((contact, i) => contact !== next[i])) joined = next;
          written = !stored || !records.isAlike(joined, theirs);
          if (!written) return undefined;
          return [...joined, ...all.filter((contact) => contact.isDeleted)].map(records.toStored);
        });
        before &&= joined;
        if (written) dispatchWindowEvent('halvex:contacts:saved');
        return joined === mine ? contacts : joined;
      }),

    /**
     * Stores that the user takes back their request to join this group, so that all their devices know it. This is forgotten when the user
     * asks again or is added to the group.
     */
    async withdraw(group: GroupId): Promise<void> {
      const did = normalizeDid(group);
      await kv.update(CONTACTS_KEY, (stored) => {
        const { contacts, marks } = readList(stored);
        const isIt = (contact: Contact) => contact.did === did;
        const all = [...contacts, ...marks];
        const updatedAt = Math.max(now(), ...all.filter(isIt).map((old) => (old.updatedAt ?? 0) + 1));
        const mark = { did, name: '', isDeleted: true, isWithdrawn: true, updatedAt };
        return [...all.filter((contact) => !isIt(contact)), mark].map(records.toStored);
      });
      dispatchWindowEvent('halvex:contacts:saved');
    },

    /** The stored contacts. Null if no list is stored, as after signing out, which is different from an empty list. */
    async loadKnown(): Promise<KnownPeople | null> {
      const stored = await kv.getMany([CONTACTS_KEY, VERIFIED_KEY]);
      return stored.has(CONTACTS_KEY) ? readKnown(stored) : null;
    },

    /**
     * Joins the stored contacts with those in the synchronised copy of the account or in a backup. If a person is a friend in one of them
     * and a stranger in the other, the person is a friend. A person who was deleted on another device stays as a stranger if `isKept` says
     * that this device has a chat with them. Writes nothing if there is no change.
     */
    async restoreKnown(copy: KnownPeople, isKept: (did: Did) => boolean = () => false): Promise<void> {
      let isNews = false;
      await kv.updateMany([CONTACTS_KEY, VERIFIED_KEY], (stored) => {
        const { contacts, verified } = joinKnown(copy, readKnown(stored));
        const friends = didsOf(contacts.filter((contact) => !contact.isDeleted));
        const unknown = readList(stored.get(CONTACTS_KEY)).contacts.flatMap((contact) => {
          if (!isKnown(contact)) return contact;
          const isLeft = !friends.has(contact.did) && !contact.isGroup && isKept(contact.did);
          return isLeft ? { ...contact, unconfirmed: true } : [];
        });
        const strangers = unknown.filter((contact) => !friends.has(contact.did));
        const known = contacts.map((contact) => {
          const row = contact.isDeleted ? undefined : unknown.find(({ did }) => did === contact.did);
          if (!row) return contact;
          const { expireAfterSec, expireSetAt } = timerOf(contact, row, undefined);
          return { ...contact, expireAfterSec, expireSetAt };
        });
        const all = [...known, ...strangers].map(records.toStored);
        isNews =
          !isAlike(all, stored.get(CONTACTS_KEY)) ||
          !isAlike(Object.entries(verified), Object.entries(stored.get(VERIFIED_KEY) ?? {}));
        return isNews
          ? [
              [CONTACTS_KEY, all],
              [VERIFIED_KEY, verified],
            ]
          : [];
      });
      if (!isNews) return;
      dispatchWindowEvent('halvex:contacts:saved');
      dispatchWindowEvent('halvex:verified:saved');
    },

    loadVerified: verified.load,
    async saveVerified(peers: VerifiedPeers): Promise<void> {
      await verified.save(peers);
      dispatchWindowEvent('halvex:verified:saved');
    },
    async clearVerified(did: Did): Promise<void> {
      await kv.update(VERIFIED_KEY, (stored) => {
        const { [normalizeDid(did)]: peer, ...others } = normalizeVerifiedPeers(stored);
        return peer ? others : undefined;
      });
      dispatchWindowEvent('halvex:verified:saved');
    },

    forget() {
      before = null;
      verified.forget();
    },
  };
}

export type ContactStore = ReturnType<typeof createContactStore>;

declare module '../../foundation/app' {
  interface Services {
    contactStore: ContactStore;
  }
}
