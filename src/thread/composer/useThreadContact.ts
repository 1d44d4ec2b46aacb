import { useMemo } from 'react';
import { useApp } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import { didFallbackName } from '../../foundation/displayNames';
import type { Contact, Did } from '../../foundation/records';
import { findContact } from '../../messaging/contactList';

/**
 * The contact with whom the user is writing. If that person is not in the list of contacts, this returns a contact that consists only of
 * their DID.
 */
export function useThreadContact(did: Did): Contact {
  const contact = useApp((state) => findContact(state.contacts, did));
  return useMemo(() => contact ?? { did: normalizeDid(did), name: didFallbackName(did) }, [contact, did]);
}
