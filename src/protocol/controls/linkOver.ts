/**
 * The answer to a person who wants to join a group by its invite link but cannot, because the link is no longer valid or the group is full.
 */
import { type Fields, readGroupId, readText } from '../../foundation/readers';
import type { GroupId } from '../../foundation/records';
import { encodeControl } from './encodeControl';

export type LinkOver = { kind: 'link_over'; groupId: GroupId; hash: string; isFull?: true };

/**
 * Tells a person that an invite link cannot be used. `hash`, the hash of the link's token, says which link is meant, because a newer one
 * may still work.
 */
export const encodeLinkOverControl = (groupId: GroupId, hash: string, isFull?: true): string =>
  encodeControl('link_over', { gid: groupId, h: hash, full: isFull });

export function parseLinkOver(fields: Fields): LinkOver | null {
  const [groupId, hash] = [readGroupId(fields.gid), readText(fields.h, 64)];
  if (!groupId || !hash) return null;
  return { kind: 'link_over', groupId, hash, ...(fields.full === true && { isFull: true }) };
}
