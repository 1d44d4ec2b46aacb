/** The user's own profile, the people whom they know, and handles: what an account needs to arrive, before one is open. */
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
