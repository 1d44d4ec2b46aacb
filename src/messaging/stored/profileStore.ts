/** The user's own profile, which is the same on all their devices: name, picture, and who may see their presence. */
import { readLocalJson, removeLocal, writeLocalJson } from '../../device/localStore';
import { laterThan } from '../../foundation/clock';
import { isDefaultNickname } from '../../foundation/displayNames';
import { ErrorForUser } from '../../foundation/ErrorForUser';
import { newerFields, readFields, readOneOf, readTime, readTrimmed } from '../../foundation/readers';
import type { OwnProfile, PresenceMode } from '../../foundation/records';
import { readMediaDescriptor } from '../../protocol/media';

export const PROFILE_KEY = 'halvex_profile_v1';

const AVATAR_EMOJI_THAT_MEANS_NONE_CHOSEN = '🙂';

export type ProfileRecord = OwnProfile & { avatarEmoji: string };

/** Reads the user's profile from stored data, and leaves out empty and invalid fields. */
export function readOwnProfile(value: unknown): OwnProfile {
  const fields = readFields(value);
  const emoji = readTrimmed(fields?.avatarEmoji, 32);
  const nickname = readTrimmed(fields?.nickname, 100);
  const avatarRef = readMediaDescriptor(fields?.avatarRef);
  const [namedAt, picturedAt] = [readTime(fields?.namedAt), readTime(fields?.picturedAt)];
  const presence = readOneOf<PresenceMode>(fields?.presence, ['mutual', 'fuzzy', 'hidden']);
  const presenceAt = readTime(fields?.presenceAt);
  const known = { nickname, namedAt, avatarEmoji: emoji, avatarRef, picturedAt, presence, presenceAt };
  return {
    ...newerFields(fields ?? {}, known),
    ...(nickname && { nickname }),
    ...(namedAt && { namedAt }),
    ...(emoji && emoji !== AVATAR_EMOJI_THAT_MEANS_NONE_CHOSEN && { avatarEmoji: emoji }),
    ...(avatarRef && { avatarRef }),
    ...(picturedAt && { picturedAt }),
    ...(presence && { presence }),
    ...(presence && presenceAt && { presenceAt }),
  };
}

/** Joins two copies of the user's profile. Of name, picture and presence setting, the later choice of each wins. */
export function joinOwnProfile(copy: OwnProfile, own: OwnProfile): OwnProfile {
  const byTime = (time: 'namedAt' | 'picturedAt' | 'presenceAt'): OwnProfile =>
    (copy[time] ?? 0) > (own[time] ?? 0) ? { ...own, ...copy } : { ...copy, ...own };
  const { nickname, namedAt } = byTime('namedAt');
  const { presence, presenceAt } = byTime('presenceAt');
  return readOwnProfile({ ...byTime('picturedAt'), nickname, namedAt, presence, presenceAt });
}

export const ProfileStore = {
  load: (): ProfileRecord => ({
    avatarEmoji: AVATAR_EMOJI_THAT_MEANS_NONE_CHOSEN,
    ...readOwnProfile(readLocalJson(PROFILE_KEY)),
  }),
  /** Stores the whole profile. Returns false if the device has no space for it. */
  save: (profile: ProfileRecord): boolean => writeLocalJson(PROFILE_KEY, profile),
  /**
   * Stores a new name or photo with its date, which is always later than the former one, even if the clock was ahead. Throws if the device
   * has no space for it, because the old name or photo would come back at the next start of the app.
   */
  choose(changes: Pick<OwnProfile, 'nickname' | 'avatarRef'>): void {
    const known = ProfileStore.load();
    const isKept = ProfileStore.save({
      ...known,
      ...changes,
      ...(changes.nickname && { namedAt: laterThan(known.namedAt) }),
      ...(changes.avatarRef && { picturedAt: laterThan(known.picturedAt) }),
    });
    if (!isKept) throw new ErrorForUser('common.storageFull');
  },
  clear: (): void => removeLocal(PROFILE_KEY),
};

/** Whether the app should ask the user for a name: they have chosen neither the stored one nor that of the open account (`nickname`). */
export function needsProfileSetup(nickname: string): boolean {
  const stored = ProfileStore.load().nickname;
  return (!stored || isDefaultNickname(stored)) && isDefaultNickname(nickname);
}

declare module '../../foundation/app' {
  interface Services {
    profileStore: typeof ProfileStore;
  }
}
