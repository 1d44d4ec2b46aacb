/**
 * What takes somebody their say: they are put out, leave, are no admin any longer, or have handed the group on. Whoever makes such a
 * change names all members of whom they had read. What was done behind their back is void then, be it because the gateway filed it
 * late or because it was brought back from a copy that knows nothing of this change yet: whom somebody who is put out has let in goes
 * with them, and whom they have put out comes back.
 */
import { normalizeDid } from '../../foundation/did';
import type { Did, Time } from '../../foundation/records';
import { type Group, listOf } from './bans';
import type { GroupChange } from './groupChange';
import { type Notes, noteOf, toPlain, withNotes } from './notes';
import { withoutMember } from './reduceGroup';
import { groupRoleOf, MAX_GROUP_MEMBERS } from './roles';

export type LastWord = Extract<GroupChange, { kind: 'kick' | 'leave' | 'admins' | 'transfer' }>;

/** When the gateway took the change that put somebody out, and who did it if it was not they themselves. */
export type Gone = { at: Time; seq: number; by?: Did };

/** What one member said in last words of one kind: the highest number that counted, and what was in vain. */
export type Said = { last: number; vain: readonly Vain[] };
type Vain = readonly [number: number, about: Did];

type Logged = {
  record?: Group;
  numbers: Notes<number>;
  went: Notes<Gone>;
  added: Notes<Did>;
  lastWords: Notes<Said>;
};

const KINDS: Readonly<Record<LastWord['kind'], true>> = { kick: true, leave: true, admins: true, transfer: true };
export const isLastWord = (change: GroupChange): change is LastWord => Object.hasOwn(KINDS, change.kind);

const knownIn = (change: GroupChange) => (isLastWord(change) ? change.known : undefined);

export const withKnown = (change: GroupChange, { record }: Pick<Logged, 'record'>): GroupChange =>
  isLastWord(change) ? { known: record?.members ?? [], ...change } : change;

export function withoutKnown(change: GroupChange): GroupChange {
  if (!isLastWord(change)) return change;
  const { known: _, ...bare } = change;
  return bare;
}

const slotOf = (kind: LastWord['kind'], by: Did) => `${kind} ${by}`;
const NOTHING: Said = { last: 0, vain: [] };
/**
 * So many words in vain are remembered for each member and kind. When there are more, all up to the oldest are over.
 */
const MOST_VAIN = 20;
/** An owner could otherwise use up the number of a handover by one to themselves. */
const aboutWhom = (change: LastWord): Did => (change.kind === 'transfer' ? normalizeDid(change.did) : '');

/**
 * A change counts once, since its number does. A last word also counts behind later numbers of its maker: else they could use up its
 * number once the gateway has lost it.
 */
export function isNew({ numbers, lastWords }: Logged, change: GroupChange, by: Did, number: number): boolean {
  if (number > (noteOf(numbers, by) ?? 0)) return true;
  if (!isLastWord(change) || !change.known) return false;
  const { last, vain } = noteOf(lastWords, slotOf(change.kind, by)) ?? NOTHING;
  const about = aboutWhom(change);
  return number > last && !vain.some((one) => one[0] === number && one[1] === about);
}

/** Removals hold for good, so that their order is all the same. What was in vain, or is void, is not to come again. */
export function lastWordsAfter(
  { numbers, lastWords }: Logged,
  change: GroupChange,
  { by, number, isVain, voided }: { by: Did; number: number; isVain: boolean; voided: readonly Did[] },
): Logged['lastWords'] {
  if (!isLastWord(change)) return lastWords;
  const next = new Map<string, Said>();
  const slot = slotOf(change.kind, by);
  const { last, vain } = noteOf(lastWords, slot) ?? NOTHING;
  if (isVain) {
    const all: Vain[] = [...vain, [number, aboutWhom(change)]];
    const [over = 0] = (all.length > MOST_VAIN && all.shift()) || [];
    next.set(slot, { last: Math.max(last, over), vain: all });
  } else if (change.kind !== 'kick') next.set(slot, { last: number, vain });
  for (const did of voided) next.set(slotOf('kick', did), { last: noteOf(numbers, did) ?? 0, vain: [] });
  return withNotes(lastWords, next);
}

/** Who has no say any more, or less of it. */
export function silencedBy({ members, createdBy, admins = [] }: Group, change: LastWord, by: Did): readonly Did[] {
  switch (change.kind) {
    case 'kick':
    case 'leave': {
      const did = change.kind === 'kick' ? normalizeDid(change.did) : by;
      // A plain member had none to lose: whom they put out as an admin stays out.
      return members.includes(did) && groupRoleOf(did, createdBy, admins) === 'member' ? [] : [did];
    }
    // Whoever held it by then.
    case 'transfer':
      return [by, createdBy];
    case 'admins': {
      const stay = new Set(change.dids.map(normalizeDid));
      return admins.filter((did) => !stay.has(did));
    }
  }
}

/** Whom somebody has put out who is still out, the last ones first. Whoever takes them their say can name these, too: then they are back. */
export const putOutBy = ({ went }: Pick<Logged, 'went'>, did: Did): readonly Did[] =>
  Object.entries(toPlain(went))
    .filter(([, gone]) => gone.by === did)
    .sort(([, one], [, other]) => other.seq - one.seq)
    .map(([gone]) => gone);

/** Whom they had put out, as members without a say, and whose removals are void by that. */
export function withReturned(
  { record, went, added }: Logged & { record: Group },
  change: GroupChange,
  by: Did,
): { record: Group; voided: readonly Did[] } {
  const known = knownIn(change);
  const silenced = new Set(known && silencedBy(record, change as LastWord, by));
  if (!silenced.size) return { record, voided: [] };
  const removerOf = (did: Did) => noteOf(went, did)?.by;
  const isBack = (did: Did) => silenced.has(removerOf(did) ?? '') && !silenced.has(did);
  const all = [...new Set(known)].filter((did) => isBack(did) && !record.members.includes(did));
  if (!all.length) return { record, voided: [] };
  // Nobody keeps them out by filling the group with others, who go now.
  const gone = change.kind === 'kick' ? normalizeDid(change.did) : change.kind === 'leave' ? by : '';
  const rest = withoutMember(record, gone);
  const { members } = change.kind === 'kick' ? withoutAddedBy(rest, added, gone, known!) : rest;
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
 * The members whom somebody has brought in, and whom these have, but for those who are `known`. They may have come by a link, which that
 * member's app opened for them.
 */
export const addedBy = (
  { record, added }: Pick<Logged, 'record' | 'added'>,
  did: Did,
  known: readonly Did[] = [],
): readonly Did[] => {
  const rest = record && new Set(withoutAddedBy(record, added, did, known).members);
  return rest ? record.members.filter((one) => one !== did && !rest.has(one)) : [];
};

/**
 * Without those whom somebody who is put out has added, and whom these have, but for those who are `known` or were appointed. So nobody
 * comes in by a change that was dated back to before a removal.
 */
export function withoutAddedBy(record: Group, added: Logged['added'], did: Did, known: readonly Did[]): Group {
  const mayGo = (one: Did) => !known.includes(one) && groupRoleOf(one, record.createdBy, record.admins) === 'member';
  const going = new Set([did]);
  for (const one of going)
    for (const member of record.members) if (noteOf(added, member) === one && mayGo(member)) going.add(member);
  if (going.size === 1) return record;
  const stays = ([one]: [Did, unknown]) => !going.has(one);
  return {
    ...record,
    members: record.members.filter((one) => !going.has(one)),
    mutedMembers: Object.fromEntries(Object.entries(record.mutedMembers ?? {}).filter(stays)),
  };
}
