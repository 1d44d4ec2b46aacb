/** Defines what a chat backup contains, and reads it with limits, because a file may be damaged, forged, or made by another app. */
import type { Services, Store } from '../../foundation/app';
import { isGroupDid, normalizeDid, QUOR_DID_PREFIX } from '../../foundation/did';
import { normalizeQuorId } from '../../foundation/handle';
import {
  type Fields,
  readDid,
  readFields,
  readList,
  readText,
  readTime,
  readTrimmed,
  readWhole,
} from '../../foundation/readers';
import type {
  Conversations,
  Did,
  GroupRecord,
  MovingAccount,
  RestoredHistory,
  VerifiedPeer,
} from '../../foundation/records';
import { readInviteLink } from '../../protocol/groups/parseGroupPayload';
import { readMediaDescriptor } from '../../protocol/media';
import { MAX_MESSAGES_PER_CONVERSATION, newestOf } from '../conversations';
import { withOverdue } from '../overdue';
import { type BackupContact, readBackupContact, toBackupContact } from './backupContact';
import { normalizeVerifiedPeers } from './contactStore';
import { type Drafts, normalizeDrafts } from './drafts';
import { mergeContacts } from './mergeContacts';
import { readStoredMessage } from './readStoredMessage';
import { normalizeConversations } from './storedConversations';

const MAX_CONTACTS_READ_FROM_BACKUP = 20_000;
const MAX_GROUPS_READ_FROM_BACKUP = 5_000;
const MAX_MEMBERS_READ_PER_GROUP_FROM_BACKUP = 5_000;

export type BackupPayload = {
  did: Did;
  nickname: string;
  contacts: BackupContact[];
  conversations: Conversations;
  /** The user's groups with their members. After a restore, the app uses them until it has read the logs of these groups again. */
  groups?: readonly GroupRecord[];
  verified_peers?: Readonly<Record<Did, VerifiedPeer>>;
  drafts?: Drafts;
  features?: Readonly<Record<string, unknown>>;
  from_device_transfer?: true;
  /** The data of the account itself. Only in a backup with which the whole account moves to another device. */
  account?: MovingAccount;
};

export type BackupOptions = {
  includeConversations?: boolean;
  includeVerified?: boolean;
  fromDeviceTransfer?: boolean;
  account?: MovingAccount;
};

type App = { store: Store; services: Pick<Services, 'features' | 'stateSaver'> };

/**
 * Returns the data for a backup: the present state, even if the disk had no space to store it. Saves first, which also takes over changes
 * from other tabs.
 */
export async function loadHistory({ store, services: { stateSaver, features } }: App) {
  await stateSaver.save();
  const { contacts, conversations, overdue, groups, verifiedPeers, drafts } = store.get();
  return {
    contacts,
    conversations: normalizeConversations(withOverdue(conversations, overdue)),
    groups,
    verifiedPeers,
    drafts,
    features: Object.fromEntries(Object.entries(features.backups).map(([name, one]) => [name, one.pack()])),
  };
}

export async function buildBackupPayload(
  app: App,
  did: Did,
  nickname: string,
  { includeConversations = true, includeVerified, fromDeviceTransfer, account }: BackupOptions = {},
): Promise<BackupPayload> {
  const { contacts, conversations, groups, verifiedPeers, drafts, features } = await loadHistory(app);
  return {
    did,
    nickname,
    contacts: contacts.map(toBackupContact),
    conversations: includeConversations ? conversations : {},
    ...(includeConversations && { drafts, features }),
    groups,
    ...(includeVerified && { verified_peers: verifiedPeers }),
    ...(fromDeviceTransfer && { from_device_transfer: true }),
    account,
  };
}

export const countMessages = (conversations: Conversations): number =>
  Object.values(conversations).reduce((sum, messages) => sum + messages.length, 0);

/** Whether a chat is restored from a backup. False for chats with the assistant. */
const travels = (did: Did) => did.startsWith(QUOR_DID_PREFIX) && !did.includes(':agent:');

function readThreads(value: unknown): Conversations {
  const threads = Object.entries(readFields(value) ?? {}).flatMap(([did, messages]) => {
    const read = Array.isArray(messages) && travels(normalizeDid(did)) ? messages : [];
    const thread = newestOf(readList(read.slice(-MAX_MESSAGES_PER_CONVERSATION), Infinity, readStoredMessage) ?? []);
    return thread.length ? [[did, thread]] : [];
  });
  return normalizeConversations(Object.fromEntries(threads));
}

function readGroup(value: unknown): Partial<GroupRecord> | undefined {
  const group: Fields = readFields(value) ?? {};
  const id = normalizeDid(readDid(group.id) ?? '');
  if (!isGroupDid(id)) return undefined;
  return {
    id,
    name: readText(group.name, 200),
    members: readList(
      group.members,
      MAX_MEMBERS_READ_PER_GROUP_FROM_BACKUP,
      (did) => normalizeDid(readDid(did) ?? '') || undefined,
    ),
    createdBy: normalizeDid(readDid(group.createdBy) ?? ''),
    createdAt: readTime(group.createdAt),
    avatarRef: readMediaDescriptor(group.avatarRef) ?? undefined,
    inviteLink: readInviteLink(group.inviteLink),
    lastCommitSeq: readWhole(group.lastCommitSeq),
  };
}

function readAccount(value: unknown): MovingAccount {
  const { mnemonic, quorId, avatarEmoji, avatarRef, blocked, requests, self, scheduled } = readFields(value) ?? {};
  return {
    mnemonic: readTrimmed(mnemonic, 400),
    quorId: normalizeQuorId(readText(quorId, 100) ?? '') || undefined,
    avatarEmoji: readTrimmed(avatarEmoji, 32),
    avatarRef: readMediaDescriptor(avatarRef) ?? undefined,
    blocked,
    requests,
    self,
    scheduled,
  };
}

/** Reads a chat backup. Null if the value is no JSON object. Invalid contacts, messages and groups are left out. */
export function readBackupPayload(value: unknown): RestoredHistory | null {
  const payload = readFields(value);
  if (!payload) return null;
  const contacts = mergeContacts(readList(payload.contacts, MAX_CONTACTS_READ_FROM_BACKUP, readBackupContact) ?? []);
  return {
    did: normalizeDid(readDid(payload.did) ?? ''),
    nickname: readTrimmed(payload.nickname, 100),
    contacts: contacts.filter(({ did }) => travels(did)),
    conversations: readThreads(payload.conversations),
    groups: readList(payload.groups, MAX_GROUPS_READ_FROM_BACKUP, readGroup) ?? [],
    verified: normalizeVerifiedPeers(payload.verified_peers),
    drafts: normalizeDrafts(payload.drafts),
    features: readFields(payload.features) ?? {},
    account: readAccount(payload.account),
  };
}
