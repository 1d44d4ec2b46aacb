/**
 * Whoever was removed stays on the list of their group, and thousands may stand there. So they are notes while its log is read, and a list
 * where it is stored and shown.
 */
import type { Did, GroupRecord } from '../../foundation/records';
import { type Notes, noteOf, toNotes, toPlain, withNotes } from './notes';

type Bans = readonly Did[] | Notes<true>;

/** A group while its log is read. */
export type Group = Omit<GroupRecord, 'bannedDids'> & { bannedDids: Bans };

/** `did` as it is compared. */
export const isBanned = (bans: Bans, did: Did): boolean =>
  'latest' in bans ? noteOf(bans, did) === true : bans.includes(did);

export function withBan(bans: Bans, did: Did): Bans {
  const notes = 'latest' in bans ? bans : toNotes(Object.fromEntries(bans.map((one) => [one, true as const])));
  return withNotes(notes, [[did, true]]);
}

export const listOf = (bans: Bans): Did[] => ('latest' in bans ? Object.keys(toPlain(bans)) : [...bans]);

/** As it is stored and shown. */
export const toRecord = (group: Group): GroupRecord => ({ ...group, bannedDids: listOf(group.bannedDids) });
