/** The user's own name and picture, as kept on this device. */
import { readLocalJson, removeLocal, writeLocalJson } from '../../device/localStore';
import { isDefaultNickname } from '../../foundation/displayNames';
import { readFields, readText, readTrimmed } from '../../foundation/readers';
import type { MediaDescriptor } from '../../foundation/records';
import { readMediaDescriptor } from '../../protocol/media';

export const PROFILE_KEY = 'halvex_profile_v1';

export type ProfileRecord = { nickname?: string; avatarEmoji: string; avatarRef?: MediaDescriptor };

export const ProfileStore = {
  load(): ProfileRecord {
    const fields = readFields(readLocalJson(PROFILE_KEY));
    return {
      avatarEmoji: readText(fields?.avatarEmoji) || '🙂',
      nickname: readTrimmed(fields?.nickname),
      avatarRef: readMediaDescriptor(fields?.avatarRef) ?? undefined,
    };
  },
  /** Whole: load it, change a field, save it. */
  save: (profile: ProfileRecord): void => void writeLocalJson(PROFILE_KEY, profile),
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
