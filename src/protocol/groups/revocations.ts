/**
 * Changes that take away membership or rights: removing a member, leaving, choosing admins, and making somebody else the owner. Their
 * sender names all members whom they knew of. What the affected person did without the sender's knowledge is undone, even if the gateway
 * received the change late or lost it for a while: people whom the affected person had added are removed, too, and members whom that person
 * had removed come back.
 */
import { normalizeDid } from '../../foundation/did';
import type { Did, Time } from '../../foundation/records';
import { type Group, listOf } from './bans';
import type { GroupChange } from './groupChange';
import { getEntry, type ImmutableMap, toPlainObject, withEntries } from './immutableMap';
import { withoutMember } from './reduceGroup';
import { groupRoleOf, MAX_GROUP_MEMBERS } from './roles';

export type Revocation = Extract<GroupChange, { kind: 'kick' | 'leave' | 'admins' | 'transfer' }>;

/** The commit by which a person left the group or was removed. `by` is only set if another member made it. */
export type Departure = { at: Time; seq: number; by?: Did };

/**
 * What is remembered of one member's changes of one kind: `last` is the highest number of a change that took effect, and `vain` lists
 * changes that had no effect.
 */
export type PastRevocations = { last: number; vain: readonly IneffectiveRevocation[] };
type IneffectiveRevocation = readonly [number: number, about: Did];

type Logged = {
  record?: Group;
  numbers: ImmutableMap<number>;
  went: ImmutableMap<Departure>;
  added: ImmutableMap<Did>;
  lastWords: ImmutableMap<PastRevocations>;
};

const REVOCATION_KINDS: Readonly<Record<Revocation['kind'], true>> = {
  kick: true,
  leave: true,
  admins: true,
  transfer: true,
};
export const isRevocation = (change: GroupChange): change is Revocation => Object.hasOwn(REVOCATION_KINDS, change.kind);

const knownIn = (change: GroupChange) => (isRevocation(change) ? change.known : undefined);

export const withKnownMembers = (change: GroupChange, { record }: Pick<Logged, 'record'>): GroupChange =>
  isRevocation(change) ? { known: record?.members ?? [], ...change } : change;

export function withoutKnownMembers(change: GroupChange): GroupChange {
  if (!isRevocation(change)) return change;
  const { known: _, ...bare } = change;
  return bare;
}

const revocationKeyOf = (kind: Revocation['kind'], by: Did) => `${kind} ${by}`;
const NO_PAST_REVOCATIONS: PastRevocations = { last: 0, vain: [] };
/**
 * How many changes without effect are remembered for each member and kind. If there are more, the oldest one is forgotten, and all changes
 * with its number or a lower one are refused.
 */
const MAX_GROUP_CHANGES_REMEMBERED_AGAINST_REPLAY = 20;
/**
 * If a change names a new owner, that person is remembered together with the change's number. Otherwise, after the gateway has lost the
 * change, the former owner could block it for good by a second change of this kind with the same number.
 */
const aboutWhom = (change: Revocation): Did => (change.kind === 'transfer' ? normalizeDid(change.did) : '');

/**
 * Whether a commit is new, and not an old one that is handed in again. A new commit has a higher number than the
 * sender's last one. Changes that take away membership or rights may also have a lower number: if the gateway loses
 * such a change, other members hand it in again, and its sender may have made further commits by then.
 */
export function isNewCommit({ numbers, lastWords }: Logged, change: GroupChange, by: Did, number: number): boolean {
  if (number > (getEntry(numbers, by) ?? 0)) return true;
  if (!isRevocation(change) || !change.known) return false;
  const { last, vain } = getEntry(lastWords, revocationKeyOf(change.kind, by)) ?? NO_PAST_REVOCATIONS;
  const about = aboutWhom(change);
  return number > last && !vain.some((one) => one[0] === number && one[1] === about);
}

/**
 * Remembers a change that takes away membership or rights, so that nobody can send it to the gateway again if it had no effect or was
 * undone. Removals that took effect are permanent and need no entry.
 */
export function rememberRevocation(
  { numbers, lastWords }: Logged,
  change: GroupChange,
  { by, number, isVain, voided }: { by: Did; number: number; isVain: boolean; voided: readonly Did[] },
): Logged['lastWords'] {
  if (!isRevocation(change)) return lastWords;
  const next = new Map<string, PastRevocations>();
  const slot = revocationKeyOf(change.kind, by);
  const { last, vain } = getEntry(lastWords, slot) ?? NO_PAST_REVOCATIONS;
  if (isVain) {
    const all: IneffectiveRevocation[] = [...vain, [number, aboutWhom(change)]];
    const [over = 0] = (all.length > MAX_GROUP_CHANGES_REMEMBERED_AGAINST_REPLAY && all.shift()) || [];
    next.set(slot, { last: Math.max(last, over), vain: all });
  } else if (change.kind !== 'kick') next.set(slot, { last: number, vain });
  for (const did of voided) next.set(revocationKeyOf('kick', did), { last: getEntry(numbers, did) ?? 0, vain: [] });
  return withEntries(lastWords, next);
}

/** The people who lose membership or rights by a change. */
export function losingRightsBy(
  { members, createdBy, admins = [] }: Group,
  change: Revocation,
  by: Did,
): readonly Did[] {
  switch (change.kind) {
    case 'kick':
    case 'leave': {
      const did = change.kind === 'kick' ? normalizeDid(change.did) : by;
      // If the person who leaves or is removed is a plain member, there is nothing to undo. People whom this person removed earlier, while
      // still an admin, stay out.
      return members.includes(did) && groupRoleOf(did, createdBy, admins) === 'member' ? [] : [did];
    }
    // Handing over the group takes away the rights of the sender, and also those of the present owner, if somebody else
    // owns the group by now.
    case 'transfer':
      return [by, createdBy];
    case 'admins': {
      const stay = new Set(change.dids.map(normalizeDid));
      return admins.filter((did) => !stay.has(did));
    }
  }
}

/**
 * The people whom this member removed and who have not come back, latest first. A change that removes this member and lists these people in
 * `known` brings them back.
 */
export const removedBy = ({ went }: Pick<Logged, 'went'>, did: Did): readonly Did[] =>
  Object.entries(toPlainObject(went))
    .filter(([, gone]) => gone.by === did)
    .sort(([, one], [, other]) => other.seq - one.seq)
    .map(([gone]) => gone);

/**
 * People who lose rights by this change may have removed members whom the sender of the change knew. Such members come back as plain
 * members. `voided`: the people who had removed them.
 */
export function withRemovalsUndone(
  { record, went, added }: Logged & { record: Group },
  change: GroupChange,
  by: Did,
): { record: Group; voided: readonly Did[] } {
  const known = knownIn(change);
  const silenced = new Set(known && losingRightsBy(record, change as Revocation, by));
  if (!silenced.size) return { record, voided: [] };
  const removerOf = (did: Did) => getEntry(went, did)?.by;
  const isBack = (did: Did) => silenced.has(removerOf(did) ?? '') && !silenced.has(did);
  const all = [...new Set(known)].filter((did) => isBack(did) && !record.members.includes(did));
  if (!all.length) return { record, voided: [] };
  // First remove the members who leave by this change, and then let others come back. Otherwise a removed person could keep the others out
  // by filling the group up to its maximum size.
  const gone = change.kind === 'kick' ? normalizeDid(change.did) : change.kind === 'leave' ? by : '';
  const rest = withoutMember(record, gone);
  const { members } = change.kind === 'kick' ? withoutMembersAddedBy(rest, added, gone, known!) : rest;
  const back = all.slice(0, MAX_GROUP_MEMBERS - members.length);
  if (!back.length) return { record, voided: [] };
  return {
    record: {
      ...record,
      members: [...record.members, ...back],
      bannedDids: listOf(record.bannedDids).filter((did) => !back.includes(did)),
    },
    voided: [...new Set(back.map((did) => removerOf(did)!))],
  };
}

/**
 * The members whom this person added, directly or through others, except the `known` ones. They may have joined by the
 * invite link, if this person's app let them in.
 */
export const addedBy = (
  { record, added }: Pick<Logged, 'record' | 'added'>,
  did: Did,
  known: readonly Did[] = [],
): readonly Did[] => {
  const rest = record && new Set(withoutMembersAddedBy(record, added, did, known).members);
  return rest ? record.members.filter((one) => one !== did && !rest.has(one)) : [];
};

/**
 * Removes the members whom a removed person had added, directly or through others, except `known` members and admins. Otherwise a removed
 * person could still add people by a commit that seems to be older than the removal.
 */
export function withoutMembersAddedBy(record: Group, added: Logged['added'], did: Did, known: readonly Did[]): Group {
  const mayGo = (one: Did) => !known.includes(one) && groupRoleOf(one, record.createdBy, record.admins) === 'member';
  const going = new Set([did]);
  for (const one of going)
    for (const member of record.members) if (getEntry(added, member) === one && mayGo(member)) going.add(member);
  if (going.size === 1) return record;
  const stays = ([one]: [Did, unknown]) => !going.has(one);
  return {
    ...record,
    members: record.members.filter((one) => !going.has(one)),
    mutedMembers: Object.fromEntries(Object.entries(record.mutedMembers ?? {}).filter(stays)),
  };
}
