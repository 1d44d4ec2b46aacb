/** All people whom the user knows, as one record that is synchronised with the account. */
import { sharedClock } from '../../foundation/clock';
import { contactByDid } from '../../foundation/contactByDid';
import { isChannelDid, isGroupDid, QUOR_DID_PREFIX } from '../../foundation/did';
import { readFields } from '../../foundation/readers';
import type { Contact, Did, People } from '../../foundation/records';
import { joinKnown, normalizeVerifiedPeers } from '../stored/contactStore';
import { readDeletedMoments } from '../stored/deletedMoments';
import { areAgreed } from '../stored/joinContact';
import type { Mergeable } from '../stored/mergeableRecords';
import { mergeContacts } from '../stored/mergeContacts';
import { joinOwnProfile, readOwnProfile } from '../stored/profileStore';
import { storedBlocklist } from './blocklist';
import { storedRequests } from './friendRequests';

/**
 * Whether a contact is synchronised with the account. False for the assistant and for channels, whose chats stay on the device. Backups
 * contain channels, too.
 */
const travels = ({ did }: Contact) => did.startsWith(QUOR_DID_PREFIX) && !did.includes(':agent:') && !isChannelDid(did);

/** Reads the people from a synchronised copy of the account, and leaves out what is invalid. */
export function readPeople(value: unknown): People {
  const { contacts, blocked, requests, verified, self, deletedMoments } = readFields(value) ?? {};
  const profile = readOwnProfile(Array.isArray(self) ? self[0] : null);
  const known = mergeContacts(Array.isArray(contacts) ? contacts : []).filter(travels);
  return {
    // In a synchronised contact, the field `isGroup` may be missing, because it can be derived from the DID.
    contacts: known.map((one) => (isGroupDid(one.did) && !one.isGroup ? { ...one, isGroup: true } : one)),
    blocked: storedBlocklist.read(blocked),
    requests: storedRequests.read(requests),
    verified: normalizeVerifiedPeers(verified),
    self: Object.keys(profile).length ? [profile] : [],
    deletedMoments: readDeletedMoments(deletedMoments),
  };
}

type One = Mergeable & { did: Did; since?: number; ts?: number };
/** When a record about a person was made. For a contact, that is when the contact was added. */
const timeOf = ({ since, updatedAt, ts }: One) => since ?? updatedAt ?? ts ?? 0;

/**
 * Marks those `records` as deleted that a later one in `others` contradicts: blocking a person ends the friendship, and befriending them
 * ends the block.
 */
function endedBy<T extends One>(
  records: readonly T[],
  others: readonly One[],
  isOver: (other: number, own: number) => boolean,
) {
  const times = new Map(others.filter((one) => !one.isDeleted).map((one) => [one.did, timeOf(one)]));
  return records.map((one): T => {
    const at = times.get(one.did);
    if (one.isDeleted || at === undefined || !isOver(at, timeOf(one))) return one;
    const updatedAt = Math.max(at, one.updatedAt ?? timeOf(one)) + 1;
    return { ...one, isDeleted: true, updatedAt, since: updatedAt === at + 1 ? undefined : at + 1 };
  });
}

/**
 * Removes the date of a timer for disappearing messages if it is in the future, because it comes from a clock that was ahead. Otherwise
 * this timer would replace all that are chosen later.
 */
function withoutFutureTimers(contacts: readonly Contact[]): readonly Contact[] {
  if (!sharedClock.isKnown()) return contacts;
  const now = sharedClock.now();
  return contacts.map((one) => ((one.expireSetAt ?? 0) > now ? { ...one, expireSetAt: undefined } : one));
}

/**
 * Joins the people in the synchronised copy of the account with those on this device. The later decision counts, so befriending can end a
 * block and the other way round. `seen` says which of the two has the newer names and photos.
 */
export function joinPeople(copy: People, own: People, seen: 'copy' | 'own' = 'own'): People {
  const known = joinKnown({ ...copy, contacts: withoutFutureTimers(copy.contacts) }, own, seen);
  const blocked = endedBy(
    storedBlocklist.join(copy.blocked, own.blocked),
    known.contacts,
    (befriended, blocked) => befriended > blocked,
  );
  const isLater = (other: number, own: number) => other >= own;
  const contacts = endedBy(known.contacts, blocked, isLater);
  const requests = storedRequests.join(copy.requests, own.requests);
  const [theirs = {}, mine = {}] = [copy.self[0], own.self[0]];
  const self = seen === 'own' ? joinOwnProfile(theirs, mine) : joinOwnProfile(mine, theirs);
  return {
    contacts,
    blocked,
    requests: endedBy(requests, [...contacts, ...blocked], isLater),
    verified: known.verified,
    self: Object.keys(self).length ? [self] : [],
    deletedMoments: readDeletedMoments([...copy.deletedMoments, ...own.deletedMoments]),
  };
}

/**
 * Whether two synchronised lists of the people whom the user knows are equal. Ignores their order, and the names and photos of contacts,
 * which each device receives itself.
 */
export function areAlike(one: People, other: People): boolean {
  const textOf = ({ contacts, ...others }: People) =>
    Object.entries(others)
      .flatMap(([part, records]) =>
        Object.entries(records).map(([key, record]) => JSON.stringify([part, record.did ?? key, record])),
      )
      .sort()
      .join();
  const areSame = (contact: Contact) => {
    const known = contactByDid(other.contacts, contact.did);
    return known !== undefined && areAgreed(contact, known);
  };
  return one.contacts.length === other.contacts.length && one.contacts.every(areSame) && textOf(one) === textOf(other);
}
