import type { Did, MovingAccount, People } from '../foundation/records';

/** What the vault needs of the directory, the profile, and the people whom the user knows. */
export type AccountPort = {
  registerQuorId(quorId: string, did: Did, nickname: string): unknown;
  /** Keeps what else the stored profile says. */
  saveProfile(profile: { nickname: string } & Pick<MovingAccount, 'avatarEmoji' | 'avatarRef'>): unknown;
  /** Null when none are stored, as after signing out: that is not "nobody". */
  loadPeople(): Promise<People | null>;
  /** Adds them to what is stored, even nobody to nothing, and to what a running session shows. Conversations stay. */
  restorePeople(people: People): Promise<unknown>;
  /** A copy with what this device knows better. */
  joinPeople(copy: People, own: People): People;
  /** Takes any value. */
  readPeople(value: unknown): People;
};
