import type { Did, MovingAccount, People } from '../foundation/records';

/** What the vault needs from the directory of handles, the user's profile and the contact list. */
export type AccountPort = {
  registerQuorId(quorId: string, did: Did, nickname: string): unknown;
  /** Asks the directory for a person's handle. Null if they have none or the directory does not answer. */
  findHandle(did: Did): Promise<string | null>;
  /** Stores a name and picture for the user. Keeps a name or picture that is already stored with a date, because the user has chosen it. */
  saveProfile(profile: { nickname: string } & Pick<MovingAccount, 'avatarEmoji' | 'avatarRef'>): unknown;
  /** The stored contact list. Null if none is stored, for example after signing out; a user without contacts has an empty list. */
  loadPeople(): Promise<People | null>;
  /**
   * Merges these contacts into the stored list and into the one that the app uses now. Conversations stay, but those with removed people
   * count as read.
   */
  restorePeople(people: People): Promise<unknown>;
  /**
   * Merges the gateway's copy of the contact list with this device's own list. `seen`: which of the two has the newer names and photos of
   * the contacts.
   */
  joinPeople(copy: People, own: People, seen?: 'copy' | 'own'): People;
  /** Whether two contact lists contain the same decisions of the user, for example who is a friend and who is blocked. */
  areAlike(one: People, other: People): boolean;
  /**
   * Removes friend requests from this device that the user has already answered on another device. `people` is the merged contact list of
   * both devices.
   */
  settleRequests(people: People): void;
  /**
   * Takes over the user's own name and picture from another device if they were chosen later than those on this device.
   */
  takeProfile(people: People): void;
  /**
   * Reads a contact list that comes from outside, and leaves out everything that is invalid. The result is empty if the value is no contact
   * list.
   */
  readPeople(value: unknown): People;
};
