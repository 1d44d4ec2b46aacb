import type { Did, MovingAccount, People } from '../foundation/records';

/** What the vault needs of the directory, the profile, and the people whom the user knows. */
export type AccountPort = {
  registerQuorId(quorId: string, did: Did, nickname: string): unknown;
  /** What the directory says now. Null when it has none of this person, or does not answer. */
  findHandle(did: Did): Promise<string | null>;
  /** Keeps what else the stored profile says. */
  saveProfile(profile: { nickname: string } & Pick<MovingAccount, 'avatarEmoji' | 'avatarRef'>): unknown;
  /** Null when none are stored, as after signing out: that is not "nobody". */
  loadPeople(): Promise<People | null>;
  /** Adds them to what is stored, even nobody to nothing, and to what a running session shows. Conversations stay. */
  restorePeople(people: People): Promise<unknown>;
  /** A copy with what this device knows better. `seen` is the one that knows how people call themselves now; the own one, unless it says so. */
  joinPeople(copy: People, own: People, seen?: 'copy' | 'own'): People;
  /** Whether two copies say the same of what the user has decided. */
  areAlike(one: People, other: People): boolean;
  /** Requests to be friends that the user has answered on another device, as `people` tell, wait no longer on this one. */
  settleRequests(people: People): void;
  /** The own name and picture, where they were chosen later than the ones that this device has. */
  takeProfile(people: People): void;
  /** Takes any value. */
  readPeople(value: unknown): People;
};
