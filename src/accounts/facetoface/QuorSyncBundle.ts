/** Packs the whole account into chunks for the new device, and unpacks and stores it there. */

import type { Services, Store } from '../../foundation/app';
import { type Bytes, checksum32, fromBase64, sha256HexAsync, toBase64 } from '../../foundation/bytes';
import { isGroupDid } from '../../foundation/did';
import { type Fields, parseFields, readFields, readText, readTrimmed, readWhole } from '../../foundation/readers';
import type { Contact, Conversations, Did, GroupRecord, MovingAccount, VerifiedPeer } from '../../foundation/records';
import { countMessages, loadHistory } from '../../messaging/stored/backupStore';
import { isPrivateKey } from '../../vault/secretText';
import { historyFile } from '../backup/historyPieces';
import { readHistory } from '../backup/readHistory';
import { describeAccount } from '../transfer/movingAccount';

/** When an account moves to a new device, its data is sent in chunks of this size. */
export const SYNC_BUNDLE_CHUNK_BYTES = 48 * 1_024;
const ACCOUNT_TRANSFER_FORMAT_VERSION = 'v1';

export type QuorSyncPayload = {
  version: typeof ACCOUNT_TRANSFER_FORMAT_VERSION;
  identity: {
    mnemonic?: string;
    quorId: string;
    nickname: string;
    /** The private key, if the account has no recovery phrase. */
    legacyKeyHex?: string;
  };
  contacts: readonly Contact[];
  groups: readonly GroupRecord[];
  conversations: Conversations;
  verifiedPeers: Readonly<Record<Did, VerifiedPeer>>;
  drafts: Readonly<Record<Did, string>>;
  features: Readonly<Record<string, unknown>>;
  exportedAt: number;
  /** The account's other data, besides its key, contacts, messages and groups: its avatar, blocked people and so on. */
  account: MovingAccount;
};

export type QuorSyncMetaOffer = {
  totalBytes: number;
  totalChunks: number;
  totalContacts: number;
  totalMessages: number;
  totalSenderKeys: number;
  /** The SHA-256 hash of the whole account, which travels in chunks. In hex. */
  checksum: string;
};

export type QuorSyncChunk = { index: number; total: number; chunkBase64: string; chunkCrc: number };

type PackingApp = {
  store: Store;
  services: Parameters<typeof describeAccount>[0]['services'] & Pick<Services, 'features' | 'scheduledMessages'>;
};

/** Collects all data of the open account for the new device, with its recovery phrase or private key (`secret`). */
export async function packFullMigrationBundle(app: PackingApp, nickname: string, secret: string) {
  const { stateSaver, scheduledMessages } = app.services;
  // Load the stored messages again, because another tab may have stored messages that this tab does not know yet.
  await stateSaver.rereadAll();
  const { contacts, verifiedPeers, conversations, ...history } = await loadHistory(app);
  const { mnemonic, ...account } = await describeAccount(app, secret);
  const payload: QuorSyncPayload = {
    version: ACCOUNT_TRANSFER_FORMAT_VERSION,
    identity: {
      mnemonic,
      quorId: account.quorId || nickname,
      nickname,
      legacyKeyHex: isPrivateKey(secret) ? secret : undefined,
    },
    contacts: contacts.filter(({ isAi }) => !isAi),
    ...history,
    conversations,
    verifiedPeers,
    exportedAt: Date.now(),
    account: { ...account, scheduled: await scheduledMessages.forOtherDevice() },
  };
  const bytes = new Uint8Array(await (await historyFile(payload)).arrayBuffer());
  const chunks = cutIntoChunks(bytes);
  const metaOffer: QuorSyncMetaOffer = {
    totalBytes: bytes.length,
    totalChunks: chunks.length,
    totalContacts: payload.contacts.length,
    totalMessages: countMessages(conversations),
    totalSenderKeys: history.groups.length,
    checksum: await sha256HexAsync(bytes),
  };
  return { metaOffer, chunks, rawByteLength: bytes.length };
}

export function cutIntoChunks(bytes: Bytes): QuorSyncChunk[] {
  const total = Math.max(1, Math.ceil(bytes.length / SYNC_BUNDLE_CHUNK_BYTES));
  const chunks: QuorSyncChunk[] = [];
  for (let index = 0; index < total; index++) {
    const start = index * SYNC_BUNDLE_CHUNK_BYTES;
    const chunkBase64 = toBase64(bytes.subarray(start, start + SYNC_BUNDLE_CHUNK_BYTES));
    chunks.push({ index, total, chunkBase64, chunkCrc: checksum32(chunkBase64) });
  }
  return chunks;
}

export function readMetaOffer(body: string): QuorSyncMetaOffer | null {
  const fields = parseFields(body);
  if (!fields) return null;
  const count = (name: keyof QuorSyncMetaOffer) => Math.max(0, readWhole(fields[name]) ?? 0);
  return {
    totalBytes: count('totalBytes'),
    totalChunks: count('totalChunks'),
    totalContacts: count('totalContacts'),
    totalMessages: count('totalMessages'),
    totalSenderKeys: count('totalSenderKeys'),
    checksum: readText(fields.checksum, 64) ?? '',
  };
}

export function readChunk(body: string): QuorSyncChunk | null {
  const fields = parseFields(body);
  const [index, total] = [readWhole(fields?.index), readWhole(fields?.total)];
  const chunkBase64 = readText(fields?.chunkBase64);
  if (index === undefined || !total || chunkBase64 === undefined) return null;
  return { index, total, chunkBase64, chunkCrc: readWhole(fields?.chunkCrc) ?? 0 };
}

/** An account that arrived undamaged, but whose contacts and messages have not been validated yet. */
export type ArrivedBundle = Fields & { identity: Fields };

/** Joins the received chunks in their order. Throws if one is missing or was changed. */
export async function assembleChunks(
  received: readonly QuorSyncChunk[],
  expectedChecksum?: string,
): Promise<ArrivedBundle> {
  const chunks = [...received].sort((a, b) => a.index - b.index);
  const parts = chunks.map(({ index, chunkBase64, chunkCrc }) => {
    const computed = checksum32(chunkBase64);
    if (computed !== chunkCrc) throw new Error(`CRC mismatch in chunk ${index}: expected ${chunkCrc}, got ${computed}`);
    const bytes = fromBase64(chunkBase64);
    if (!bytes) throw new Error(`Chunk ${index} is not base64`);
    return bytes;
  });
  const whole = new Uint8Array(parts.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const part of parts) {
    whole.set(part, at);
    at += part.length;
  }
  const text = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(whole);
  const hash = expectedChecksum && (await sha256HexAsync(whole));
  if (hash !== expectedChecksum) throw new Error(`Bundle checksum mismatch: expected ${expectedChecksum}, got ${hash}`);
  const payload = readFields(JSON.parse(text));
  const identity = readFields(payload?.identity);
  if (!payload || payload.version !== ACCOUNT_TRANSFER_FORMAT_VERSION || !identity)
    throw new Error('Invalid QuorSync payload structure');
  return { ...payload, identity };
}

export type Restoration = {
  restoredContacts: number;
  restoredMessages: number;
  restoredGroups: number;
  quorId: string;
  lacksHistory?: boolean;
};

/** Stores the received account on this device. Returns null if the user decided to keep the account that is there. */
export async function applyRestoration(
  { installAccount }: Pick<Services, 'installAccount'>,
  bundle: ArrivedBundle,
  password: string,
): Promise<Restoration | null> {
  const { identity, verifiedPeers: verified_peers } = bundle;
  const nickname = readTrimmed(identity.nickname, 100);
  const secret = readTrimmed(identity.mnemonic, 400) || readTrimmed(identity.legacyKeyHex, 200);
  const { readSecret } = await import('../../vault/readSecret');
  const did = (await readSecret(secret ?? ''))?.did;
  const history = await readHistory({ ...bundle, did, nickname, verified_peers });
  if (!history || !secret) throw new Error('Invalid QuorSync payload structure');
  const quorId = readTrimmed(identity.quorId, 100) || nickname || '';
  const installed = await installAccount({ secret, quorId, nickname, password, history });
  if (!installed) return null;
  const friends = history.contacts.filter(({ did, unconfirmed }) => !isGroupDid(did) && !unconfirmed);
  return {
    restoredContacts: friends.length,
    restoredMessages: countMessages(history.conversations),
    restoredGroups: history.groups.length,
    quorId,
    lacksHistory: installed.lacksHistory,
  };
}
