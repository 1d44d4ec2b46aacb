/** A member says to whoever has asked to be let into a group that the link by which they did no longer lets anybody in. */
import { type Fields, readGroupId, readText } from '../../foundation/readers';
import type { GroupId } from '../../foundation/records';
import { encodeControl } from './encodeControl';

export type LinkOver = { kind: 'link_over'; groupId: GroupId; hash: string };

/** `hash`: that of its token. A newer link opens the group all the same. */
export const encodeLinkOverControl = (groupId: GroupId, hash: string): string =>
  encodeControl('link_over', { gid: groupId, h: hash });

export function parseLinkOver(fields: Fields): LinkOver | null {
  const [groupId, hash] = [readGroupId(fields.gid), readText(fields.h, 64)];
  return groupId && hash ? { kind: 'link_over', groupId, hash } : null;
}
