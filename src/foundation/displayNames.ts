/** The names by which the app shows people and groups, in the current language. */
import { contactByDid } from './contactByDid';
import { didShortCode, isAgentDid, sameDid } from './did';
import { normalizeGroupName } from './groupName';
import type { Contact, Did, Identity } from './records';
import { translate } from './translate';

const DEFAULT_NICK_PATTERN = /^QuorUser(?:-([0-9a-f]{1,8}))?$/i;
const CHINESE_DEFAULT_NICK_PATTERN = /^新用户(?:-[0-9a-f]{1,8})?$/i;
/** Matches names that the app made for people without one, in English or Chinese. */
const NAME_MADE_FROM_DID_PATTERN = /^(?:User|用户) ([0-9a-f]{6})$/;
const ANONYMOUS_NAMES: readonly string[] = ['', '有人', 'Someone'];

/**
 * Matches invisible characters, and characters that reverse the text around them. Some invisible characters are allowed, because they join
 * emoji, flags and letters of some scripts.
 */
const INVISIBLE_CHARACTERS_REMOVED_FROM_NAMES = /(?!\u200c|\u200d|\ufe0f|[\u{e0020}-\u{e007f}])[\p{DI}\p{Cc}\u2800]/gu;

/**
 * A name without invisible characters, or an empty text if nothing is left. Otherwise people could have a blank name, or reverse the text
 * of a question that contains their name.
 */
function readableName(name: string | null | undefined): string {
  const trimmed = (name ?? '').replace(INVISIBLE_CHARACTERS_REMOVED_FROM_NAMES, '').trim();
  return /[^\p{DI}\s]/u.test(trimmed) ? trimmed : '';
}

export function isDefaultNickname(name: string | null | undefined): boolean {
  const trimmed = (name ?? '').trim();
  return !trimmed || DEFAULT_NICK_PATTERN.test(trimmed) || CHINESE_DEFAULT_NICK_PATTERN.test(trimmed);
}

export function displayNickname(name: string | null | undefined): string {
  const trimmed = readableName(name);
  const code = NAME_MADE_FROM_DID_PATTERN.exec(trimmed)?.[1];
  if (code) return translate('groupSys.userFallback', { code });
  const standard = DEFAULT_NICK_PATTERN.exec(trimmed);
  if (standard?.[1]) return translate('identity.defaultNickSuffix', { code: standard[1] });
  return standard || !trimmed ? translate('identity.defaultNick') : trimmed;
}

/** Marks the name of a stranger with "~", so that nobody can pass for a friend. */
export const strangerName = (nickname: string): string => `~${nickname}`;
const withoutStrangerMark = (name: string): string => name.replace(/^~/, '');

/** The name that is shown for a person whose name is unknown, made from their DID. */
export function didFallbackName(did: string): string {
  if (isAgentDid(did)) return translate('ai.name');
  const code = didShortCode(did).slice(0, 6);
  return code ? translate('groupSys.userFallback', { code }) : translate('groupSys.someone');
}

/** The name to show for a person. If it is missing or a DID, a name is made from the DID. */
export function formatDisplayName(name: string | null | undefined, did?: string): string {
  const trimmed = readableName(name);
  return !trimmed || /^did:/i.test(trimmed) ? didFallbackName(did || trimmed) : displayNickname(trimmed);
}

export const groupDisplayName = (name: string | null | undefined): string =>
  normalizeGroupName(name) || translate('groupSys.defaultName');

/** The name to show for a member in notices about a group. */
export function memberDisplayName(name: string | null | undefined): string {
  const trimmed = (name ?? '').trim();
  return ANONYMOUS_NAMES.includes(trimmed) ? translate('groupSys.someone') : formatDisplayName(trimmed);
}

type Named = Pick<Contact, 'did' | 'name' | 'remark' | 'isGroup'>;

/** The name to show for a contact: the user's own name for them, if there is one. */
export const contactDisplayName = (contact: Named): string =>
  contact.remark?.trim() || (contact.isGroup ? groupDisplayName(contact.name) : displayNickname(contact.name));

export const contactOrDidName = (contact: Named | null | undefined, did: string): string =>
  contact ? contactDisplayName(contact) : didFallbackName(did);

export function senderDisplayName(
  did: Did,
  contacts: readonly Named[],
  me?: Pick<Identity, 'did' | 'nickname'> | null,
): string {
  if (me && sameDid(me.did, did)) return displayNickname(me.nickname);
  return contactOrDidName(contactByDid(contacts, did), did);
}

/**
 * The name of a person as other people may be told it: the one that they chose, without the "~" for strangers. What the user calls them is
 * private.
 */
export function givenName(
  did: Did,
  contacts: readonly Named[],
  me?: Pick<Identity, 'did' | 'nickname'> | null,
): string {
  const contact = contactByDid(contacts, did);
  const named = contact && { ...contact, name: withoutStrangerMark(contact.name), remark: undefined };
  return senderDisplayName(did, named ? [named] : [], me);
}
