/**
 * Whoever was removed stays on the list of their group, and thousands may stand there. So a longer list shares all that it has with the one
 * that it goes on from.
 */
import type { Did, GroupRecord } from '../../foundation/records';

class LongList {
  constructor(
    /** Both may hold more by now. */
    private readonly all: Did[],
    private readonly places: Map<Did, number>,
    private readonly length: number,
  ) {}

  has(did: Did): boolean {
    return (this.places.get(did) ?? this.length) < this.length;
  }

  and(did: Did): LongList {
    if (this.length < this.all.length) return toLongList([...this.list(), did]);
    this.places.set(did, this.all.push(did) - 1);
    return new LongList(this.all, this.places, this.length + 1);
  }

  list(): Did[] {
    return this.all.slice(0, this.length);
  }
}

const toLongList = (dids: readonly Did[]) =>
  new LongList([...dids], new Map(dids.map((did, place) => [did, place])), dids.length);

export type Bans = readonly Did[] | LongList;

/** A group while its log is read. */
export type Group = Omit<GroupRecord, 'bannedDids'> & { bannedDids: Bans };

/** `did` as it is compared. */
export const isBanned = (bans: Bans, did: Did): boolean =>
  bans instanceof LongList ? bans.has(did) : bans.includes(did);

/** Of somebody who is not there yet. */
export const withBan = (bans: Bans, did: Did): Bans => (bans instanceof LongList ? bans : toLongList(bans)).and(did);

export const listOf = (bans: Bans): Did[] => (bans instanceof LongList ? bans.list() : [...bans]);

/** As it is stored and shown. */
export const toRecord = (group: Group): GroupRecord => ({ ...group, bannedDids: listOf(group.bannedDids) });
