import type { AppState } from '../foundation/app';
import { contactByDid } from '../foundation/contactByDid';
import { contactOrDidName, displayNickname, strangerName } from '../foundation/displayNames';
import { readNickname } from '../foundation/nickname';
import type { Contact, Did } from '../foundation/records';

type Nicknames = Readonly<Record<Did, string>>;
const named = new WeakMap<Nicknames, WeakMap<readonly Contact[], readonly Contact[]>>();

/**
 * All people whom the app can name: contacts, and members of groups who are no contacts. Use this list wherever members of a group are
 * named. It stays the same object until contacts or nicknames change.
 */
export function selectNamed({ contacts, nicknames }: Pick<AppState, 'contacts' | 'nicknames'>): readonly Contact[] {
  const byContacts = named.get(nicknames) ?? new WeakMap();
  named.set(nicknames, byContacts);
  let all = byContacts.get(contacts);
  if (!all) {
    const strangers = Object.entries(nicknames).filter(([did]) => !contactByDid(contacts, did));
    all = strangers.length
      ? [...contacts, ...strangers.map(([did, nickname]) => ({ did, name: strangerName(nickname), unconfirmed: true }))]
      : contacts;
    byContacts.set(contacts, all);
  }
  return all;
}

/**
 * The name of a person who sent a signal. The name in the signal counts only for people who are unknown here, so that nobody can pretend to
 * be somebody else.
 */
export function nameFromSignal(state: Pick<AppState, 'contacts' | 'nicknames'>, did: Did, given = ''): string {
  const known = contactByDid(selectNamed(state), did);
  const own = readNickname(given)?.trim();
  return known || !own ? contactOrDidName(known, did) : displayNickname(strangerName(own));
}
