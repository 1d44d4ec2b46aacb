/**
 * Which friends know the user's profile as it is now: a start without news writes to nobody. In a new session they may have another
 * device, and are told again. One entry for each friend, since every tab tells.
 */
import { readLocal, readLocalJson, removeLocal, writeLocal, writeLocalJson } from '../../device/localStore';
import { randomHex } from '../../foundation/bytes';
import { normalizeDid } from '../../foundation/did';
import { readFields, readText, readTime } from '../../foundation/readers';
import type { Did } from '../../foundation/records';
import { PROFILE_KEY } from '../stored/profileStore';

const EDITION_KEY = `${PROFILE_KEY}:told` as const;
const keyOf = (did: Did) => `${EDITION_KEY}:${normalizeDid(did)}` as const;

/**
 * As long as gateways keep mail. Of what friends have changed since, nothing is left for whoever was away for longer: they tell it
 * to those who tell them.
 */
const AWAY_MS = 30 * 86_400_000;

/** A name for what friends are told now: another one after every change, also where the old words come back. */
export function editionOf(text: string, now: number): string {
  const last = readFields(readLocalJson(EDITION_KEY));
  const [known, at] = [readText(last?.id), readTime(last?.at) ?? 0];
  const isSame = known && last?.text === text && Math.abs(now - at) < AWAY_MS;
  const id = isSame ? known : randomHex(4);
  writeLocalJson(EDITION_KEY, { id, text, at: now });
  return id;
}

export const hasHeard = (did: Did, edition: string): boolean => readLocal(keyOf(did)) === edition;
export const noteHeard = (did: Did, edition: string): void => void writeLocal(keyOf(did), edition);
export const forgetHeard = (did: Did): void => removeLocal(keyOf(did));
