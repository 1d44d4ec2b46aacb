/** What can be changed in a group. A commit carries one of these; who made it is proven by its signature. */
import type { Did, MediaDescriptor, Time } from '../../foundation/records';

/** The log knows no more of an invite link than this: whoever shows the token proves that a member gave it to them. */
export type CommittedLink = { hash: string; expiresAt: Time };

/**
 * Whoever takes somebody their say names all members of whom they had read. Whomever else the one who is put out had
 * let in goes with them, and whom they had put out comes back.
 */
export type Known = { known?: Did[] };

export type GroupChange =
  /** The group's id is a hash of its founder and this random text. */
  | { kind: 'create'; random: string; name: string; dids: Did[]; link: CommittedLink }
  /** `byLink`: they came by themselves, and whoever commits it only opened the door. */
  | { kind: 'add'; dids: Did[]; names: string[]; byLink?: true }
  /** With a new link, since they know the old one; with none where there was none. */
  | ({ kind: 'kick'; did: Did; name: string; link?: CommittedLink } & Known)
  /** An owner who leaves hands the group on. */
  | ({ kind: 'leave' } & Known)
  | { kind: 'rename'; name: string }
  | { kind: 'avatar'; avatar: MediaDescriptor }
  /** An empty text removes it. */
  | { kind: 'notice'; text: string }
  | ({ kind: 'admins'; dids: Did[] } & Known)
  | ({ kind: 'transfer'; did: Did; name: string } & Known)
  | { kind: 'mute_all'; muteAll: boolean }
  /** Until then, 0 for good, below it not any longer. */
  | { kind: 'mute'; did: Did; name: string; expiresAt: Time }
  /** None: revoked. */
  | { kind: 'link'; link?: CommittedLink }
  | { kind: 'dissolve' };

/**
 * The `PROTOCOL_VERSION` that it takes to read each kind. An older app cannot tell what such a change makes of the group, so it stops reading
 * the log there until it is updated. These numbers stay as they are: what a new field would change takes a new kind.
 */
export const VERSION_NEEDED: Readonly<Record<GroupChange['kind'], number>> = {
  create: 1,
  add: 1,
  kick: 1,
  leave: 1,
  rename: 1,
  avatar: 1,
  notice: 1,
  admins: 1,
  transfer: 1,
  mute_all: 1,
  mute: 1,
  link: 1,
  dissolve: 1,
};
