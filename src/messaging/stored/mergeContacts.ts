import { normalizeDid } from '../../foundation/did';
import type { Contact, Did } from '../../foundation/records';

/** Normalised, each once, in order. */
export const uniqueDids = (dids: readonly Did[] | undefined): Did[] | undefined =>
  dids && [...new Set(dids.map((did) => normalizeDid(String(did))).filter(Boolean))];

const later = (a = 0, b = 0) => Math.max(a, b) || undefined;

const mergeTwo = (old: Contact, next: Contact): Contact => ({
  ...old,
  ...next,
  name: next.name?.trim() || old.name,
  remark: next.remark?.trim() || old.remark,
  avatarEmoji: next.avatarEmoji || old.avatarEmoji,
  avatarRef: next.avatarRef ?? old.avatarRef,
  memberDids: uniqueDids(next.memberDids?.length ? next.memberDids : old.memberDids),
  pinned: next.pinned || old.pinned,
  muted: next.muted || old.muted,
  groupClosed: next.groupClosed || old.groupClosed,
  removedFromGroup: next.removedFromGroup || old.removedFromGroup,
  isGroup: next.isGroup || old.isGroup,
  // A chat that either entry shows must not vanish, and who was confirmed once is confirmed.
  archived: next.archived && old.archived,
  unconfirmed: next.unconfirmed && old.unconfirmed,
  pinnedAt: later(next.pinnedAt, old.pinnedAt),
  updatedAt: later(next.updatedAt, old.updatedAt),
  expireAfterSec: next.expireAfterSec ?? old.expireAfterSec,
  tags: next.tags || old.tags ? [...new Set([...(old.tags ?? []), ...(next.tags ?? [])])] : undefined,
  starred: next.starred ?? old.starred,
  blocked: next.blocked ?? old.blocked,
  isDeleted: next.isDeleted ?? old.isDeleted,
});

/** One entry per DID, in the place of the first; whatever is no contact is dropped. */
export function mergeContacts(list: readonly unknown[]): Contact[] {
  const byDid = new Map<Did, Contact>();
  for (const entry of list as readonly (Contact | null | undefined)[]) {
    if (typeof entry?.did !== 'string') continue;
    const did = normalizeDid(entry.did);
    const old = byDid.get(did);
    const contact = entry.did === did ? entry : { ...entry, did };
    if (did) byDid.set(did, old ? mergeTwo(old, contact) : contact);
  }
  return [...byDid.values()];
}
