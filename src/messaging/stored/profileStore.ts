/** What holds for the user on all their devices, as kept on this one: name, picture, and who may see them. */
import { readLocalJson, removeLocal, writeLocalJson } from '../../device/localStore';
import { laterThan } from '../../foundation/clock';
import { isDefaultNickname } from '../../foundation/displayNames';
import { ErrorForUser } from '../../foundation/ErrorForUser';
import { newerFields, readFields, readOneOf, readTime, readTrimmed } from '../../foundation/readers';
import type { OwnProfile, PresenceMode } from '../../foundation/records';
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
  const [namedAt, picturedAt] = [readTime(fields?.namedAt), readTime(fields?.picturedAt)];
  const presence = readOneOf<PresenceMode>(fields?.presence, ['mutual', 'fuzzy', 'hidden']);
  const presenceAt = readTime(fields?.presenceAt);
  const known = { nickname, namedAt, avatarEmoji: emoji, avatarRef, picturedAt, presence, presenceAt };
  return {
    ...newerFields(fields ?? {}, known),
    ...(nickname && { nickname }),
    ...(namedAt && { namedAt }),
    ...(emoji && emoji !== DEFAULT_EMOJI && { avatarEmoji: emoji }),
    ...(avatarRef && { avatarRef }),
    ...(picturedAt && { picturedAt }),
    ...(presence && { presence }),
    ...(presence && presenceAt && { presenceAt }),
  };
}

/** What one of the two lacks, the other one has. Of each choice the later one holds. */
export function joinOwnProfile(copy: OwnProfile, own: OwnProfile): OwnProfile {
  const byTime = (time: 'namedAt' | 'picturedAt' | 'presenceAt'): OwnProfile =>
    (copy[time] ?? 0) > (own[time] ?? 0) ? { ...own, ...copy } : { ...copy, ...own };
  const { nickname, namedAt } = byTime('namedAt');
  const { presence, presenceAt } = byTime('presenceAt');
  return readOwnProfile({ ...byTime('picturedAt'), nickname, namedAt, presence, presenceAt });
}

export const ProfileStore = {
  load: (): ProfileRecord => ({ avatarEmoji: DEFAULT_EMOJI, ...readOwnProfile(readLocalJson(PROFILE_KEY)) }),
  /** Whole: load it, change a field, save it. False where there is no room for it. */
  save: (profile: ProfileRecord): boolean => writeLocalJson(PROFILE_KEY, profile),
  /**
   * The user does so now: that is later than what was known, even where the clock was ahead before. Fails where there is no room for it,
   * since the former choice would come back with the next start.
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
