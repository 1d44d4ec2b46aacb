/** Who a text to a group calls by name. */
import { didShortCode, withoutDid } from '../../foundation/did';
import { givenName } from '../../foundation/displayNames';
import type { Contact, Did } from '../../foundation/records';
import { displayNameForDid } from '../contactList';

export type MentionCandidate = { did: Did; labels: readonly string[] };

const EVERYONE = /@(所有人|all\b)/iy;

/**
 * Whom a text calls: the longest name behind each "@" counts, so "@Anna" does not call Ann. Everybody may be called, too, and somebody
 * by name besides.
 */
export function callsIn(text: string, candidates: readonly MentionCandidate[]): { everybody: boolean; dids: Did[] } {
  const labels = new Set(candidates.flatMap((one) => one.labels).filter(Boolean));
  const lengths = [...new Set([...labels].map(({ length }) => length))].sort((a, b) => b - a);
  const called = new Set<string>();
  let everybody = false;
  for (let at = text.indexOf('@'); at >= 0; at = text.indexOf('@', at + 1)) {
    EVERYONE.lastIndex = at;
    const forAll = EVERYONE.exec(text)?.[1]?.length ?? 0;
    const length = lengths.find((one) => labels.has(text.slice(at + 1, at + 1 + one))) ?? 0;
    if (length > forAll) called.add(text.slice(at + 1, at + 1 + length));
    else if (forAll) everybody = true;
  }
  const dids = candidates.flatMap((one) => (one.labels.some((label) => called.has(label)) ? [one.did] : []));
  return { everybody, dids };
}

export function mentionedDids(text: string, candidates: readonly MentionCandidate[]): Did[] {
  const { everybody, dids } = callsIn(text, candidates);
  return everybody ? candidates.map(({ did }) => did) : dids;
}

/** Where names say nothing: whether all are called. */
export const mentionsEveryone = (text: string): boolean => callsIn(text, []).everybody;

/** How a name is written behind an "@": without the mark that strangers' names carry here. */
export const callName = (name: string): string => name.trim().replace(/^[@~]+/, '');

/** What somebody may be called in a text. The composer offers the first, which everybody knows. */
export const callsOf = (contacts: readonly Contact[], did: Did): string[] => [
  callName(givenName(did, contacts)),
  callName(displayNameForDid(contacts, did)),
  didShortCode(did).slice(0, 6),
];

/** The others in a group. */
export const mentionCandidates = (members: readonly Did[], me: Did, contacts: readonly Contact[]): MentionCandidate[] =>
  withoutDid(members, me).map((did) => ({ did, labels: callsOf(contacts, did) }));
