/** A contact as it stands in a backup: the same table writes and reads it. */
import {
  type Fields,
  readDid,
  readFields,
  readList,
  readNumber,
  readText,
  readTime,
  readTrimmed,
} from '../../foundation/readers';
import type { Contact, Did } from '../../foundation/records';
import { readMediaDescriptor } from '../../protocol/media';
import { uniqueDids } from './contactFields';

const MOST_MEMBERS = 10_000;
const LONGEST_NAME = 200;

const flag = (value: unknown): true | undefined => (value ? true : undefined);
const name = (value: unknown) => readText(value, LONGEST_NAME);
const dids = (value: unknown): Did[] | undefined => uniqueDids(readList(value, MOST_MEMBERS, readDid));

type Carried = Omit<
  Contact,
  | 'tags'
  | 'starred'
  | 'blocked'
  | 'updatedAt'
  | 'since'
  | 'decidedAt'
  | 'unverifiedAt'
  | 'isUnread'
  | 'owesTexts'
  | 'unanswered'
  | 'isDeleted'
  | 'isWithdrawn'
  | 'expireSetAt'
  | 'isAi'
  | 'isChannel'
  | 'channelCreatorDid'
  | 'channelAdmins'
  | 'subscriberCount'
>;
type Field = keyof Carried;

/** The name in the backup, and what it may hold. */
const table: { readonly [F in Field]-?: readonly [string, (value: unknown) => Carried[F] | undefined] } = {
  did: ['did', readDid],
  name: ['name', name],
  avatarEmoji: ['avatar_emoji', (value) => readTrimmed(value, 32)],
  avatarRef: ['avatar_ref', (value) => readMediaDescriptor(value) ?? undefined],
  isGroup: ['is_group', flag],
  memberDids: ['member_dids', dids],
  remark: ['remark', (value) => readTrimmed(value, LONGEST_NAME)],
  pinned: ['pinned', flag],
  pinnedAt: ['pinned_at', readTime],
  muted: ['muted', flag],
  expireAfterSec: ['expire_after_sec', readNumber],
  groupClosed: ['group_closed', flag],
  removedFromGroup: ['removed_from_group', flag],
  archived: ['archived', flag],
  muteAll: ['mute_all', flag],
  // Whoever has only written would otherwise come back as a friend.
  unconfirmed: ['unconfirmed', flag],
};
const fields = Object.entries(table) as [Field, (typeof table)[Field]][];

/** Those without a value are missing. */
const filled = (entries: [string, unknown][]): Fields =>
  Object.fromEntries(entries.filter(([, value]) => value !== undefined));

export type BackupContact = Fields;

export const toBackupContact = (contact: Contact): BackupContact =>
  filled(fields.map(([field, [inBackup, read]]) => [inBackup, read(contact[field])]));

/** Also under the names that the app itself uses, as other ways of moving pass them. */
export function readBackupContact(value: unknown): Contact | undefined {
  const entry = readFields(value);
  if (!entry || typeof entry.did !== 'string') return undefined;
  const read = filled(fields.map(([field, [inBackup, read]]) => [field, read(entry[inBackup] ?? entry[field])]));
  return { did: entry.did, name: '', avatarEmoji: '🛡️', ...(read as Partial<Contact>) };
}
