/**
 * Changes that take away membership or rights: removing a member, leaving, choosing admins, and making somebody else the owner. Their
 * sender names all members whom they knew of. What the affected person did without the sender's knowledge is undone, even if the gateway
 * received the change late or lost it for a while: known members whom the affected person had removed come back, and if that person is
 * removed, so are the people whom they had added.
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
 * Protects a group against old changes that are sent again. For one sender and one kind of change, old changes with the number `last` or a
 * lower one are refused, and so are those in `vain`, which had no effect.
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
 * How many changes without effect are remembered for each sender and kind of change. When the oldest one is forgotten, all changes with its
 * number or a lower one are refused.
 */
const MAX_INEFFECTIVE_GROUP_CHANGES_REMEMBERED_TO_REFUSE_REPEATS = 20;
/**
 * The new owner whom this commit names; empty for other kinds of change. A change that had no effect is refused if it is sent again, and is
 * recognised by its number and this new owner. With the number alone, a former owner could sign a second change with the same number and
 * without effect. Members could then not send the first one again if the gateway has lost it.
 */
const aboutWhom = (change: Revocation): Did => (change.kind === 'transfer' ? normalizeDid(change.did) : '');

/**
 * Whether a commit is new, and not an old one that is sent to the gateway again. A new commit has a higher number than the sender's last
 * one. Changes that take away membership or rights may also have a lower number: if the gateway loses such a change, other members send it
 * to the gateway again, and its sender may have made further commits by then.
 */
export function isNewCommit({ numbers, lastWords }: Logged, change: GroupChange, by: Did, number: number): boolean {
  if (number > (getEntry(numbers, by) ?? 0)) return true;
  if (!isRevocation(change) || !change.known) return false;
  const { last, vain } = getEntry(lastWords, revocationKeyOf(change.kind, by)) ?? NO_PAST_REVOCATIONS;
  const about = aboutWhom(change);
  return number > last && !vain.some((one) => one[0] === number && one[1] === about);
}

/**
 * Remembers a change that takes away membership or rights. Nobody can then make it take effect by sending it to the gateway again. Removals
 * that took effect need no entry until they are undone.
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
    const [over = 0] = (all.length > MAX_INEFFECTIVE_GROUP_CHANGES_REMEMBERED_TO_REFUSE_REPEATS && all.shift()) || [];
    next.set(slot, { last: Math.max(last, over), vain: all });
  } else if (change.kind !== 'kick') next.set(slot, { last: number, vain });
  for (const did of voided) next.set(revocationKeyOf('kick', did), { last: getEntry(numbers, did) ?? 0, vain: [] });
  return withEntries(lastWords, next);
}

/**
 * The owner and admins who lose their rights by a change. A removed person who had already left counts, too, because they may have been an
 * admin before.
 */
export function losingRightsBy(
  { members, createdBy, admins = [] }: Group,
  change: Revocation,
  by: Did,
): readonly Did[] {
  switch (change.kind) {
    case 'kick':
    case 'leave': {
      const did = change.kind === 'kick' ? normalizeDid(change.did) : by;
      // Plain members lose no rights when they leave or are removed. People whom they removed earlier, when they still were admins, stay
      // out.
      return members.includes(did) && groupRoleOf(did, createdBy, admins) === 'member' ? [] : [did];
    }
    // An owner who hands over the group loses the rights of an owner. If somebody else has become the owner since, that person loses them,
    // too.
    case 'transfer':
      return [by, createdBy];
    case 'admins': {
      const stay = new Set(change.dids.map(normalizeDid));
      return admins.filter((did) => !stay.has(did));
    }
  }
}

/**
 * The people whom this member removed and who have not come back, latest first. A change that takes away this member's rights brings them
 * back if it lists them in `known`.
 */
export const removedBy = ({ went }: Pick<Logged, 'went'>, did: Did): readonly Did[] =>
  Object.entries(toPlainObject(went))
    .filter(([, gone]) => gone.by === did)
    .sort(([, one], [, other]) => other.seq - one.seq)
    .map(([gone]) => gone);

/**
 * If members lose their rights by this change, people whom they had removed come back as plain members, provided that the sender of the
 * change still counted these people as members. `voided`: the members who had removed them.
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
 * The members whom this person added, directly or through others, except the `known` ones. These include people who joined by the invite
 * link, if this person's app let them in.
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
