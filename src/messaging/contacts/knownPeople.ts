/** Services for the own profile, contacts and handles. They exist before an account is open, because an arriving account needs them. */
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
