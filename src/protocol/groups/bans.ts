/**
 * The people who were removed from a group and cannot come back. There may be thousands, so they are an immutable map while the group's log
 * is read, and a list when they are stored or shown.
 */
import type { Did, GroupRecord } from '../../foundation/records';
import { getEntry, type ImmutableMap, toImmutableMap, toPlainObject, withEntries } from './immutableMap';

type Bans = readonly Did[] | ImmutableMap<true>;

/** A group while its log is read. The list of removed people may then be an immutable map. */
export type Group = Omit<GroupRecord, 'bannedDids'> & { bannedDids: Bans };

/** Whether this person was removed from the group. `did` must have the form that `normalizeDid` returns. */
export const isBanned = (bans: Bans, did: Did): boolean =>
  'latest' in bans ? getEntry(bans, did) === true : bans.includes(did);

export function withBan(bans: Bans, did: Did): Bans {
  const notes = 'latest' in bans ? bans : toImmutableMap(Object.fromEntries(bans.map((one) => [one, true as const])));
  return withEntries(notes, [[did, true]]);
}

export const listOf = (bans: Bans): Did[] => ('latest' in bans ? Object.keys(toPlainObject(bans)) : [...bans]);

/** The group in the form in which it is stored and shown, with a plain list of the removed people. */
export const toRecord = (group: Group): GroupRecord => ({ ...group, bannedDids: listOf(group.bannedDids) });
