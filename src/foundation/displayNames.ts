/** The names that people, groups and senders are shown by. Texts are in the interface language of the moment. */
import { contactByDid } from './contactByDid';
import { didShortCode, isAgentDid, sameDid } from './did';
import { normalizeGroupName } from './groupName';
import type { Contact, Did, Identity } from './records';
import { translate } from './translate';

const DEFAULT_NICK_PATTERN = /^QuorUser(?:-([0-9a-f]{1,8}))?$/i;
const CHINESE_DEFAULT_NICK_PATTERN = /^新用户(?:-[0-9a-f]{1,8})?$/i;
/** What somebody was called whose name was unknown, in the language of that day. */
const FALLBACK_PATTERN = /^(?:User|用户) ([0-9a-f]{6})$/;
const ANONYMOUS_NAMES: readonly string[] = ['', '有人', 'Someone'];

/** Signs that show nothing, or turn the text around them. A few of them join emoji, flags and some scripts, and stay. */
const UNSEEN = /(?!\u200c|\u200d|\ufe0f|[\u{e0020}-\u{e007f}])[\p{DI}\p{Cc}\u2800]/gu;

/** What can be seen of a name: nobody may be a blank row, or write backwards over a question that names them. */
function readableName(name: string | null | undefined): string {
  const trimmed = (name ?? '').replace(UNSEEN, '').trim();
  return /[^\p{DI}\s]/u.test(trimmed) ? trimmed : '';
}

export function isDefaultNickname(name: string | null | undefined): boolean {
  const trimmed = (name ?? '').trim();
  return !trimmed || DEFAULT_NICK_PATTERN.test(trimmed) || CHINESE_DEFAULT_NICK_PATTERN.test(trimmed);
}

export function displayNickname(name: string | null | undefined): string {
  const trimmed = readableName(name);
  const code = FALLBACK_PATTERN.exec(trimmed)?.[1];
  if (code) return translate('groupSys.userFallback', { code });
  const standard = DEFAULT_NICK_PATTERN.exec(trimmed);
  if (standard?.[1]) return translate('identity.defaultNickSuffix', { code: standard[1] });
  return standard || !trimmed ? translate('identity.defaultNick') : trimmed;
}

/** A name that somebody gave themselves must not pass for a friend's. */
export const strangerName = (nickname: string): string => `~${nickname}`;
const withoutMark = (name: string): string => name.replace(/^~/, '');

/** Somebody whose name is unknown is called this. */
export function didFallbackName(did: string): string {
  if (isAgentDid(did)) return translate('ai.name');
  const code = didShortCode(did).slice(0, 6);
  return code ? translate('groupSys.userFallback', { code }) : translate('groupSys.someone');
}

/** A DID is nobody's name: it shows as the label of its owner. */
export function formatDisplayName(name: string | null | undefined, did?: string): string {
  const trimmed = readableName(name);
  return !trimmed || /^did:/i.test(trimmed) ? didFallbackName(did || trimmed) : displayNickname(trimmed);
}

export const groupDisplayName = (name: string | null | undefined): string =>
  normalizeGroupName(name) || translate('groupSys.defaultName');

/** Names that travel with group events are shown like this. */
export function memberDisplayName(name: string | null | undefined): string {
  const trimmed = (name ?? '').trim();
  return ANONYMOUS_NAMES.includes(trimmed) ? translate('groupSys.someone') : formatDisplayName(trimmed);
}

type Named = Pick<Contact, 'did' | 'name' | 'remark' | 'isGroup'>;

/** The user's own remark comes first. */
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
 * Whatever leaves this device bears the name that its owner gave, without the mark that strangers bear here. What the
 * user calls somebody is nobody else's business.
 */
export function givenName(
  did: Did,
  contacts: readonly Named[],
  me?: Pick<Identity, 'did' | 'nickname'> | null,
): string {
  const contact = contactByDid(contacts, did);
  const named = contact && { ...contact, name: withoutMark(contact.name), remark: undefined };
  return senderDisplayName(did, named ? [named] : [], me);
}
