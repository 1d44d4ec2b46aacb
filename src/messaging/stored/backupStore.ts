/**
 * What goes into a backup of the history, whichever way it leaves the device, and how it is read when it comes back: a file may be
 * damaged, forged, or older than this version.
 */
import type { Services, Store } from '../../foundation/app';
import { isGroupDid, normalizeDid, QUOR_DID_PREFIX } from '../../foundation/did';
import { type Fields, readFields, readList, readNumber, readText, readWhole } from '../../foundation/readers';
import type { Contact, Conversations, Did, GroupRecord, VerifiedPeer } from '../../foundation/records';
import { readInviteLink } from '../../protocol/groups/parseGroupPayload';
import { readMediaDescriptor } from '../../protocol/media';
import { MAX_MESSAGES_PER_CONVERSATION } from '../conversations';
import { type BackupContact, readBackupContact, toBackupContact } from './backupContact';
import { normalizeVerifiedPeers } from './contactStore';
import { mergeContacts } from './mergeContacts';
import { readStoredMessage } from './readStoredMessage';
import { normalizeConversations } from './storedConversations';

const MOST_CONTACTS = 20_000;
const MOST_GROUPS = 5_000;
const MOST_MEMBERS = 5_000;

export type BackupPayload = {
  did: Did;
  nickname: string;
  contacts: BackupContact[];
  conversations: Conversations;
  /** Who was where, until the group's log was read again. */
  groups?: readonly GroupRecord[];
  verified_peers?: Readonly<Record<Did, VerifiedPeer>>;
  from_device_transfer?: true;
};

export type BackupOptions = { includeConversations?: boolean; includeVerified?: boolean; fromDeviceTransfer?: boolean };

type App = { store: Store; services: Pick<Services, 'stateSaver' | 'historyStore'> };

/** Everything that this device keeps by now, with what was written a moment ago. Fails when that could not be stored. */
export async function loadHistory({ store, services: { stateSaver, historyStore } }: App) {
  await stateSaver.saveOrFail();
  const [contacts, conversations] = await Promise.all([historyStore.loadContacts(), historyStore.loadConversations()]);
  return { contacts, conversations, groups: store.get().groups };
}

export async function buildBackupPayload(
  app: App,
  did: Did,
  nickname: string,
  { includeConversations = true, includeVerified, fromDeviceTransfer }: BackupOptions = {},
): Promise<BackupPayload> {
  const { contacts, conversations, groups } = await loadHistory(app);
  return {
    did,
    nickname,
    contacts: contacts.map(toBackupContact),
    conversations: includeConversations ? conversations : {},
    groups,
    ...(includeVerified && { verified_peers: await app.services.historyStore.loadVerified() }),
    ...(fromDeviceTransfer && { from_device_transfer: true }),
  };
}

export const countMessages = (conversations: Conversations): number =>
  Object.values(conversations).reduce((sum, messages) => sum + messages.length, 0);

/** A backup as it was read. */
export type RestoredHistory = {
  /** Whose it is; empty where it does not say. */
  did: Did;
  contacts: readonly Contact[];
  conversations: Conversations;
  groups: readonly Partial<GroupRecord>[];
  verified: Readonly<Record<Did, VerifiedPeer>>;
};

/** The assistant's chats stay where they are, and so does whatever is nobody's. */
const travels = (did: Did) => did.startsWith(QUOR_DID_PREFIX) && !did.includes(':agent:');

function readThreads(value: unknown): Conversations {
  const threads = Object.entries(readFields(value) ?? {}).flatMap(([did, messages]) => {
    const read = Array.isArray(messages) && travels(normalizeDid(did)) ? messages : [];
    const thread = readList(read.slice(-MAX_MESSAGES_PER_CONVERSATION), Infinity, readStoredMessage);
    return thread?.length ? [[did, thread]] : [];
  });
  return normalizeConversations(Object.fromEntries(threads));
}

function readGroup(value: unknown): Partial<GroupRecord> | undefined {
  const group: Fields = readFields(value) ?? {};
  const id = normalizeDid(readText(group.id) ?? '');
  if (!isGroupDid(id)) return undefined;
  return {
    id,
    name: readText(group.name, 200),
    members: readList(group.members, MOST_MEMBERS, (did) => normalizeDid(readText(did) ?? '') || undefined),
    createdBy: normalizeDid(readText(group.createdBy) ?? ''),
    createdAt: readNumber(group.createdAt),
    avatarRef: readMediaDescriptor(group.avatarRef) ?? undefined,
    inviteLink: readInviteLink(group.inviteLink),
    lastCommitSeq: readWhole(group.lastCommitSeq),
  };
}

/** Null for anything but a JSON object. What is no contact, message or group in it is left out. */
export function readBackupPayload(value: unknown): RestoredHistory | null {
  const payload = readFields(value);
  if (!payload) return null;
  const contacts = mergeContacts(readList(payload.contacts, MOST_CONTACTS, readBackupContact) ?? []);
  return {
    did: normalizeDid(readText(payload.did) ?? ''),
    contacts: contacts.filter(({ did }) => travels(did)),
    conversations: readThreads(payload.conversations),
    groups: readList(payload.groups, MOST_GROUPS, readGroup) ?? [],
    verified: normalizeVerifiedPeers(payload.verified_peers),
  };
}
