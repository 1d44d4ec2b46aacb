/** Writes and reads contacts in backups. */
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

const MAX_MEMBERS_READ_PER_GROUP_CONTACT_FROM_BACKUP = 10_000;
const MAX_CONTACT_NAME_LENGTH_IN_BACKUP = 200;

const flag = (value: unknown): true | undefined => (value ? true : undefined);
const name = (value: unknown) => readText(value, MAX_CONTACT_NAME_LENGTH_IN_BACKUP);
const dids = (value: unknown): Did[] | undefined =>
  uniqueDids(readList(value, MAX_MEMBERS_READ_PER_GROUP_CONTACT_FROM_BACKUP, readDid));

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

/** For each field of a contact, its name in the backup and the function that reads its value. */
const table: { readonly [F in Field]-?: readonly [string, (value: unknown) => Carried[F] | undefined] } = {
  did: ['did', readDid],
  name: ['name', name],
  avatarEmoji: ['avatar_emoji', (value) => readTrimmed(value, 32)],
  avatarRef: ['avatar_ref', (value) => readMediaDescriptor(value) ?? undefined],
  isGroup: ['is_group', flag],
  memberDids: ['member_dids', dids],
  remark: ['remark', (value) => readTrimmed(value, MAX_CONTACT_NAME_LENGTH_IN_BACKUP)],
  pinned: ['pinned', flag],
  pinnedAt: ['pinned_at', readTime],
  muted: ['muted', flag],
  expireAfterSec: ['expire_after_sec', readNumber],
  groupClosed: ['group_closed', flag],
  removedFromGroup: ['removed_from_group', flag],
  archived: ['archived', flag],
  muteAll: ['mute_all', flag],
  // Marks strangers. Without this mark, they would be friends after the backup is restored.
  unconfirmed: ['unconfirmed', flag],
};
const fields = Object.entries(table) as [Field, (typeof table)[Field]][];

const filled = (entries: [string, unknown][]): Fields =>
  Object.fromEntries(entries.filter(([, value]) => value !== undefined));

export type BackupContact = Fields;

export const toBackupContact = (contact: Contact): BackupContact =>
  filled(fields.map(([field, [inBackup, read]]) => [inBackup, read(contact[field])]));

/**
 * Reads a contact from a backup. Also accepts the app's own field names, because data that moves to another device without a backup file
 * has these.
 */
export function readBackupContact(value: unknown): Contact | undefined {
  const entry = readFields(value);
  if (!entry || typeof entry.did !== 'string') return undefined;
  const read = filled(fields.map(([field, [inBackup, read]]) => [field, read(entry[inBackup] ?? entry[field])]));
  return { did: entry.did, name: '', avatarEmoji: '🛡️', ...(read as Partial<Contact>) };
}
