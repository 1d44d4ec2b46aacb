/** A group's name for machines, and the token that lets people in. */
import { randomHex, sha256Hex } from '../../foundation/bytes';
import { normalizeDid } from '../../foundation/did';
import type { Did, GroupId, GroupRecord, InviteLink } from '../../foundation/records';
import type { CommittedLink } from './groupChange';

/** A hash of who founded the group and a text drawn for it, which its first commit names: no other log can take its place. */
export const groupIdOf = (founder: Did, random: string): GroupId =>
  `did:quor:group:${sha256Hex(`halvex/group/1 ${normalizeDid(founder)} ${random}`).slice(0, 16)}`;

/** So long that its hash, which the gateway can read, gives nothing away. */
export const randomInviteToken = (): string => randomHex(16);

export const createInviteLink = (createdBy: Did, expiresAt = 0, now = Date.now()): InviteLink => ({
  token: randomInviteToken(),
  createdAt: now,
  expiresAt,
  createdBy: normalizeDid(createdBy),
});

export const hashOfToken = (token: string): string => sha256Hex(`halvex/invite/1 ${token}`);

/** What the log says of a link. */
export const committedLink = ({ token, expiresAt }: InviteLink): CommittedLink => ({
  hash: hashOfToken(token),
  expiresAt,
});

export const isOver = ({ expiresAt }: CommittedLink, now: number): boolean => expiresAt !== 0 && now >= expiresAt;

/** Whether who shows this token was given it by a member, and is not late. */
export const opensGroup = ({ link }: Pick<GroupRecord, 'link'>, token: string, now: number): boolean =>
  link !== undefined && !isOver(link, now) && hashOfToken(token) === link.hash;
