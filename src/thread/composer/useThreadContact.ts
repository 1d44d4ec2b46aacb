import { useMemo } from 'react';
import { useApp } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import { didFallbackName } from '../../foundation/displayNames';
import type { Contact, Did } from '../../foundation/records';
import { findContact } from '../../messaging/contactList';

/** Whom a conversation is with, also when it is somebody who is in no list yet. */
export function useThreadContact(did: Did): Contact {
  const contact = useApp((state) => findContact(state.contacts, did));
  return useMemo(() => contact ?? { did: normalizeDid(did), name: didFallbackName(did) }, [contact, did]);
}
