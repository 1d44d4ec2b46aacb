/** Who a text to a group calls by name. */
import { didShortCode, withoutDid } from '../../foundation/did';
import { givenName } from '../../foundation/displayNames';
import type { Contact, Did } from '../../foundation/records';
import { displayNameForDid } from '../contactList';

export type MentionCandidate = { did: Did; labels: readonly string[] };

const EVERYONE = /@所有人|@all\b/i;

export const mentionsEveryone = (text: string): boolean => EVERYONE.test(text);

export const mentionedDids = (text: string, candidates: readonly MentionCandidate[]): Did[] =>
  candidates
    .filter(({ labels }) => mentionsEveryone(text) || labels.some((label) => label && text.includes(`@${label}`)))
    .map(({ did }) => did);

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
