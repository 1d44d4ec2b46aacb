/**
 * Services for the user's own profile, contacts and handles. They exist before an account is open, because an account that is being moved
 * to this device needs them.
 */
import type { Kv } from '../../device/kv';
import type { fetchWithTimeout } from '../../foundation/fetchWithTimeout';
import { createContactStore } from '../stored/contactStore';
import { ProfileStore } from '../stored/profileStore';
import { createQuorIdService } from './quorIdService';

export const createKnownPeople = ({ kv, fetch }: { kv: Kv; fetch: typeof fetchWithTimeout }) => ({
  profileStore: ProfileStore,
  contactStore: createContactStore({ kv }),
  quorIdService: createQuorIdService({ fetch }),
});
