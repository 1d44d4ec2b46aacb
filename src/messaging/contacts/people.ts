/** Everybody whom the user knows, as one piece that leaves the device with the account and comes back with it. */
import { QUOR_DID_PREFIX } from '../../foundation/did';
import { readFields } from '../../foundation/readers';
import type { Contact, Did, People } from '../../foundation/records';
import { joinKnown, normalizeVerifiedPeers } from '../stored/contactStore';
import type { Lasting } from '../stored/lastingRecords';
import { mergeContacts } from '../stored/mergeContacts';
import { joinOwnProfile, readOwnProfile } from '../stored/profileStore';
import { storedBlocklist } from './blocklist';
import { storedRequests } from './friendRequests';

/** The assistant's chats stay on the device. */
const travels = ({ did }: Contact) => did.startsWith(QUOR_DID_PREFIX) && !did.includes(':agent:');

/** Takes any value: an older version may have written it. */
export function readPeople(value: unknown): People {
  const { contacts, blocked, requests, verified, self } = readFields(value) ?? {};
  const profile = readOwnProfile(Array.isArray(self) ? self[0] : null);
  return {
    contacts: mergeContacts(Array.isArray(contacts) ? contacts : []).filter(travels),
    blocked: storedBlocklist.read(blocked),
    requests: storedRequests.read(requests),
    verified: normalizeVerifiedPeers(verified),
    self: Object.keys(profile).length ? [profile] : [],
  };
}

type One = Lasting & { did: Did; ts?: number };
const timeOf = ({ updatedAt, ts }: One) => updatedAt ?? ts ?? 0;

/** `records` without those that the `others` have overtaken. */
function endedBy<T extends One>(
  records: readonly T[],
  others: readonly One[],
  isOver: (other: number, own: number) => boolean,
) {
  const times = new Map(others.filter((one) => !one.isDeleted).map((one) => [one.did, timeOf(one)]));
  return records.map((one): T => {
    const at = times.get(one.did);
    if (one.isDeleted || at === undefined || !isOver(at, timeOf(one))) return one;
    return { ...one, isDeleted: true, updatedAt: Math.max(at, timeOf(one)) + 1 };
  });
}

/** A copy with what this device knows better. One device may have blocked whom another befriended: the later holds there, too. */
export function joinPeople(copy: People, own: People): People {
  const known = joinKnown(copy, own);
  const blocked = endedBy(
    storedBlocklist.join(copy.blocked, own.blocked),
    known.contacts,
    (befriended, blocked) => befriended > blocked,
  );
  const isLater = (other: number, own: number) => other >= own;
  const contacts = endedBy(known.contacts, blocked, isLater);
  const requests = storedRequests.join(copy.requests, own.requests);
  return {
    contacts,
    blocked,
    requests: endedBy(requests, [...contacts, ...blocked], isLater),
    verified: known.verified,
    self: [...copy.self, ...own.self].length ? [joinOwnProfile(copy.self[0] ?? {}, own.self[0] ?? {})] : [],
  };
}
