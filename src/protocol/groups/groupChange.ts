/** All changes that can be made to a group. Each commit contains one, and its signature proves who made it. */
import type { Did, MediaDescriptor, Time } from '../../foundation/records';

/**
 * What the group's log contains about an invite link: only the hash of its token. A person who shows the token proves that a member gave it
 * to them.
 */
export type CommittedLink = { hash: string; expiresAt: Time };

/**
 * For a change that removes a member or takes away rights: `known` lists the members whom its sender knew of. The change also undoes what
 * the affected member did without the sender's knowledge: known members whom that member had removed come back, and if that member is
 * removed, so are the people whom they had added.
 */
export type KnownMembers = { known?: Did[] };

export type GroupChange =
  /** The first commit. The group's id is a hash of its founder's DID and this random text. */
  | { kind: 'create'; random: string; name: string; dids: Did[]; link: CommittedLink }
  /**
   * Adds people to the group. With `byLink`, these people have used the group's invite link, and the sender of the commit only let them in.
   */
  | { kind: 'add'; dids: Did[]; names: string[]; byLink?: true }
  /**
   * Removes a member. The group gets a new invite link, because the removed person knows the old one; if there was no
   * link, it gets none.
   */
  | ({ kind: 'kick'; did: Did; name: string; link?: CommittedLink } & KnownMembers)
  /** The sender leaves the group. If they own it, another member becomes the owner. */
  | ({ kind: 'leave' } & KnownMembers)
  | { kind: 'rename'; name: string }
  | { kind: 'avatar'; avatar: MediaDescriptor }
  /** Sets the group's announcement; an empty text removes it. */
  | { kind: 'notice'; text: string }
  | ({ kind: 'admins'; dids: Did[] } & KnownMembers)
  | ({ kind: 'transfer'; did: Did; name: string } & KnownMembers)
  | { kind: 'mute_all'; muteAll: boolean }
  /** Mutes a member until `expiresAt`; 0 means without an end, and a negative number unmutes them. */
  | { kind: 'mute'; did: Did; name: string; expiresAt: Time }
  /** Sets a new invite link. Without `link`, the present one is revoked. */
  | { kind: 'link'; link?: CommittedLink }
  | { kind: 'dissolve' };

/**
 * The `PROTOCOL_VERSION` that an app needs to understand each kind of change. An older app stops reading the group's log at such a change
 * until it is updated. Never change these numbers: a new field that matters needs a new kind of change.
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
