/** The user's own name and picture, as kept on this device. */
import { readLocalJson, removeLocal, writeLocalJson } from '../../device/localStore';
import { sharedNow } from '../../foundation/clock';
import { isDefaultNickname } from '../../foundation/displayNames';
import { readFields, readTrimmed, readWhole } from '../../foundation/readers';
import type { OwnProfile } from '../../foundation/records';
import { readMediaDescriptor } from '../../protocol/media';

export const PROFILE_KEY = 'halvex_profile_v1';

const DEFAULT_EMOJI = '🙂';

export type ProfileRecord = OwnProfile & { avatarEmoji: string };

/** Takes any value. Fields without one are missing. */
export function readOwnProfile(value: unknown): OwnProfile {
  const fields = readFields(value);
  const emoji = readTrimmed(fields?.avatarEmoji, 32);
  const nickname = readTrimmed(fields?.nickname, 100);
  const avatarRef = readMediaDescriptor(fields?.avatarRef);
  const updatedAt = readWhole(fields?.updatedAt);
  return {
    ...(nickname && { nickname }),
    ...(emoji && emoji !== DEFAULT_EMOJI && { avatarEmoji: emoji }),
    ...(avatarRef && { avatarRef }),
    ...(updatedAt && { updatedAt }),
  };
}

/** What one of the two lacks, the other one has: the later choice holds. */
export function joinOwnProfile(copy: OwnProfile, own: OwnProfile): OwnProfile {
  const isLater = (copy.updatedAt ?? 0) > (own.updatedAt ?? 0);
  return isLater ? { ...own, ...copy } : { ...copy, ...own };
}

export const ProfileStore = {
  load: (): ProfileRecord => ({ avatarEmoji: DEFAULT_EMOJI, ...readOwnProfile(readLocalJson(PROFILE_KEY)) }),
  /** Whole: load it, change a field, save it. */
  save: (profile: ProfileRecord): void => void writeLocalJson(PROFILE_KEY, profile),
  /** The user does so now: that is later than what was known, even where the clock was ahead before. */
  choose(changes: Pick<OwnProfile, 'nickname' | 'avatarRef'>): void {
    const known = ProfileStore.load();
    const updatedAt = Math.max(sharedNow(), (known.updatedAt ?? 0) + 1);
    ProfileStore.save({ ...known, ...changes, updatedAt });
  },
  clear: (): void => removeLocal(PROFILE_KEY),
};

/** Whether to ask for a name. `nickname` is the one about to be used. */
export function needsProfileSetup(nickname: string): boolean {
  const stored = ProfileStore.load().nickname;
  return (!stored || isDefaultNickname(stored)) && isDefaultNickname(nickname);
}

declare module '../../foundation/app' {
  interface Services {
    profileStore: typeof ProfileStore;
  }
}
