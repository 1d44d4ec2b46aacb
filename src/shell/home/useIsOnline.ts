import { useApp } from '../../foundation/app';
import { isContactOnline } from '../../foundation/presence';
import type { Contact } from '../../foundation/records';

/** For lists, whose rows are only told the answer. */
export function useIsOnline(): (contact: Contact) => boolean {
  const presenceByDid = useApp((state) => state.presenceByDid);
  return (contact) => isContactOnline(contact, presenceByDid);
}
