/**
 * Notes which friends have the current version of the user's profile, so that a restart does not send it again. After a new session, the
 * friend may have another device, and gets the profile again. Each friend has a separate entry in local storage, because all tabs write
 * there and would otherwise overwrite each other's changes.
 */
import { readLocal, readLocalJson, removeLocal, writeLocal, writeLocalJson } from '../../device/localStore';
import { randomHex } from '../../foundation/bytes';
import { normalizeDid } from '../../foundation/did';
import { readFields, readText, readTime } from '../../foundation/readers';
import type { Did } from '../../foundation/records';
import { PROFILE_KEY } from '../stored/profileStore';

const LAST_SENT_PROFILE_STORAGE_KEY = `${PROFILE_KEY}:told` as const;
const keyOf = (did: Did) => `${LAST_SENT_PROFILE_STORAGE_KEY}:${normalizeDid(did)}` as const;

/**
 * Gateways keep envelopes for 30 days, so a user who was away for longer has missed new names and photos of friends. So if the user was
 * away for this long, their own profile is sent to all friends again, because the friends' apps answer with theirs.
 */
const RESEND_PROFILE_IF_USER_WAS_AWAY_FOR_MS = 30 * 86_400_000;

/** Returns the id of this version of the profile. Each change gets a new id, even if it restores an earlier profile. */
export function profileVersionOf(text: string, now: number): string {
  const last = readFields(readLocalJson(LAST_SENT_PROFILE_STORAGE_KEY));
  const [known, at] = [readText(last?.id), readTime(last?.at) ?? 0];
  const isSame = known && last?.text === text && Math.abs(now - at) < RESEND_PROFILE_IF_USER_WAS_AWAY_FOR_MS;
  const id = isSame ? known : randomHex(4);
  writeLocalJson(LAST_SENT_PROFILE_STORAGE_KEY, { id, text, at: now });
  return id;
}

export const hasProfileVersion = (did: Did, version: string): boolean => readLocal(keyOf(did)) === version;
export const noteProfileSent = (did: Did, version: string): void => void writeLocal(keyOf(did), version);
export const forgetProfileSent = (did: Did): void => removeLocal(keyOf(did));
