/** Finds the people whom a group message mentions. */
import { didShortCode, withoutDid } from '../../foundation/did';
import { givenName } from '../../foundation/displayNames';
import type { Contact, Did } from '../../foundation/records';
import { displayNameForDid } from '../contactList';

export type MentionCandidate = { did: Did; labels: readonly string[] };

const MENTION_OF_EVERYONE = /@(所有人|all\b)/iy;

/** The people whom a text mentions. The longest name after each "@" counts, so "@Anna" does not mention Ann. "@all" mentions everybody. */
export function mentionsIn(text: string, candidates: readonly MentionCandidate[]): { everybody: boolean; dids: Did[] } {
  const labels = new Set(candidates.flatMap((one) => one.labels).filter(Boolean));
  const lengths = [...new Set([...labels].map(({ length }) => length))].sort((a, b) => b - a);
  const called = new Set<string>();
  let everybody = false;
  for (let at = text.indexOf('@'); at >= 0; at = text.indexOf('@', at + 1)) {
    MENTION_OF_EVERYONE.lastIndex = at;
    const forAll = MENTION_OF_EVERYONE.exec(text)?.[1]?.length ?? 0;
    const length = lengths.find((one) => labels.has(text.slice(at + 1, at + 1 + one))) ?? 0;
    if (length > forAll) called.add(text.slice(at + 1, at + 1 + length));
    else if (forAll) everybody = true;
  }
  const dids = candidates.flatMap((one) => (one.labels.some((label) => called.has(label)) ? [one.did] : []));
  return { everybody, dids };
}

export function mentionedDids(text: string, candidates: readonly MentionCandidate[]): Did[] {
  const { everybody, dids } = mentionsIn(text, candidates);
  return everybody ? candidates.map(({ did }) => did) : dids;
}

/** Whether a text mentions everybody in the group, for example by "@all". */
export const mentionsEveryone = (text: string): boolean => mentionsIn(text, []).everybody;

/** Returns a name as it is written after "@" in a mention: without the "~" that marks the names of strangers. */
export const mentionNameOf = (name: string): string => name.trim().replace(/^[@~]+/, '');

/** All names by which a text can mention this person. The composer offers the first one, because it is the name that all members see. */
export const mentionNamesOf = (contacts: readonly Contact[], did: Did): string[] => [
  mentionNameOf(givenName(did, contacts)),
  mentionNameOf(displayNameForDid(contacts, did)),
  didShortCode(did).slice(0, 6),
];

/** Everybody in a group whom the user can mention, which is all members but the user. */
export const mentionCandidates = (members: readonly Did[], me: Did, contacts: readonly Contact[]): MentionCandidate[] =>
  withoutDid(members, me).map((did) => ({ did, labels: mentionNamesOf(contacts, did) }));
