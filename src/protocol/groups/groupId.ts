/** The id of a group, and the token of its invite link. */
import { randomHex, sha256Hex } from '../../foundation/bytes';
import { normalizeDid } from '../../foundation/did';
import type { Did, GroupId, GroupRecord, InviteLink } from '../../foundation/records';
import type { CommittedLink } from './groupChange';

/**
 * The group's id: a hash of its founder's DID and a random text, both of which are in its first commit. So no other log
 * can claim the same id.
 */
export const groupIdOf = (founder: Did, random: string): GroupId =>
  `did:quor:group:${sha256Hex(`halvex/group/1 ${normalizeDid(founder)} ${random}`).slice(0, 16)}`;

/** The random token of an invite link. It is so long that nobody can guess it from its hash, which the gateway sees. */
export const randomInviteToken = (): string => randomHex(16);

export const createInviteLink = (createdBy: Did, expiresAt = 0, now = Date.now()): InviteLink => ({
  token: randomInviteToken(),
  createdAt: now,
  expiresAt,
  createdBy: normalizeDid(createdBy),
});

export const hashOfToken = (token: string): string => sha256Hex(`halvex/invite/1 ${token}`);

/** The part of an invite link that is written into the group's log, with a hash in place of the link's token. */
export const committedLink = ({ token, expiresAt }: InviteLink): CommittedLink => ({
  hash: hashOfToken(token),
  expiresAt,
});

export const isLinkExpired = ({ expiresAt }: CommittedLink, now: number): boolean =>
  expiresAt !== 0 && now >= expiresAt;

/** Whether this token belongs to the present invite link and has not expired. */
export const isValidInviteToken = ({ link }: Pick<GroupRecord, 'link'>, token: string, now: number): boolean =>
  link !== undefined && !isLinkExpired(link, now) && hashOfToken(token) === link.hash;
