/** The answer to somebody who has shown a group's link and cannot be let in: the link has ended, or the group is full. */
import { type Fields, readGroupId, readText } from '../../foundation/readers';
import type { GroupId } from '../../foundation/records';
import { encodeControl } from './encodeControl';

export type LinkOver = { kind: 'link_over'; groupId: GroupId; hash: string; isFull?: true };

/** `hash`: that of its token. A newer link opens the group all the same. */
export const encodeLinkOverControl = (groupId: GroupId, hash: string, isFull?: true): string =>
  encodeControl('link_over', { gid: groupId, h: hash, full: isFull });

export function parseLinkOver(fields: Fields): LinkOver | null {
  const [groupId, hash] = [readGroupId(fields.gid), readText(fields.h, 64)];
  if (!groupId || !hash) return null;
  return { kind: 'link_over', groupId, hash, ...(fields.full === true && { isFull: true }) };
}
