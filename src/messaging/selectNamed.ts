import type { AppState } from '../foundation/app';
import { contactByDid } from '../foundation/contactByDid';
import { contactOrDidName, displayNickname, strangerName } from '../foundation/displayNames';
import { readNickname } from '../foundation/nickname';
import type { Contact, Did } from '../foundation/records';

type Nicknames = Readonly<Record<Did, string>>;
const named = new WeakMap<Nicknames, WeakMap<readonly Contact[], readonly Contact[]>>();

/**
 * Everybody whom the app can name: the contacts, and members of groups who are none. To be handed wherever somebody in a group is
 * named; it stays the same until one of the two changes.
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

/** Nobody passes for another: what somebody calls themselves in a signal counts only where nobody here knows them. */
export function nameFromSignal(state: Pick<AppState, 'contacts' | 'nicknames'>, did: Did, given = ''): string {
  const known = contactByDid(selectNamed(state), did);
  const own = readNickname(given)?.trim();
  return known || !own ? contactOrDidName(known, did) : displayNickname(strangerName(own));
}
