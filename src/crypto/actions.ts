/**
 * Everything the page may ask of the crypto worker. One row fixes an action's payload and result and where it runs;
 * the worker's dispatch, the forwarding between tabs and the client's methods all derive from this file.
 */
import type { AuthProof, CipherEnvelope, Did, GroupId, PrekeyBundle } from '../foundation/records';

/** The identity as the core reports it. */
export type CoreIdentity = { did: Did; nickname: string; created_at: number };
export type DecryptResult = {
  text: string;
  msgType: string;
  senderDid: Did;
  isSessionReset: boolean;
  shouldRepublishBundle: boolean;
};
/** Made and read by the core only. */
export type SenderKeyDistribution = { group_id: GroupId; sender_did: Did; [field: string]: unknown };
export type GroupCiphertext = { group_id: GroupId; sender_did: Did; [field: string]: unknown };
export type HistoryBackup = { ciphertext: string; salt: string; item_count: number; [field: string]: unknown };
export type AccountExport = { kind: 'account'; ciphertext: string; [field: string]: unknown };

type None = Record<string, never>;

/** Action name to [payload, result]. */
export type Actions = {
  INIT: [
    {
      httpBase: string;
      nickname?: string;
      seedHex?: string;
      requireStored: boolean;
      locale: 'zh' | 'en';
      nativeShell: boolean;
    },
    { identity: CoreIdentity; bundle: PrekeyBundle; ed25519: string; isLeader: boolean; spkRotated: boolean },
  ];
  SET_LOCALE: [{ locale: string }, true];
  SIGN_AUTH: [{ challenge: string; gatewayDid: string; ts: number }, AuthProof];
  PUBLIC_BUNDLE: [None, { bundle: PrekeyBundle; spkRotated: boolean }];
  HAS_SESSION: [{ peerDid: Did }, boolean];
  PREFETCH_BUNDLES: [{ dids: Did[] }, { fetched: number }];
  SET_PEER_BUNDLE: [{ peerDid: Did; bundle: PrekeyBundle }, true];
  ENCRYPT: [{ peerDid: Did; plaintext: string; peerBundle?: PrekeyBundle }, CipherEnvelope];
  DECRYPT: [{ envelope: CipherEnvelope }, DecryptResult];
  /** The texts of these envelopes are stored as rows: the worker need not keep them any longer. */
  CONFIRM_SAVED: [{ envelopeIds: string[] }, true];
  RESET_SESSION: [{ peerDid: Did; reason: string }, CipherEnvelope];
  EVICT_BUNDLE: [{ peerDid: Did }, true];
  DROP_SESSION: [{ peerDid: Did }, true];
  GROUP_SENDER_DISTRIBUTION: [{ groupId: GroupId }, SenderKeyDistribution];
  GROUP_ACCEPT_DISTRIBUTION: [{ distribution: SenderKeyDistribution }, true];
  GROUP_ADVANCE_EPOCH: [{ groupId: GroupId; epoch: number }, SenderKeyDistribution];
  GROUP_ENCRYPT: [{ groupId: GroupId; plaintext: string }, GroupCiphertext];
  GROUP_DECRYPT: [{ ciphertext: GroupCiphertext }, string];
  CREATE_BACKUP: [{ passphrase: string; history: unknown }, HistoryBackup];
  OPEN_BACKUP: [{ passphrase: string; backup: unknown }, unknown];
  CREATE_ACCOUNT_EXPORT: [{ passphrase: string }, AccountExport];
  INSTALL_ACCOUNT_EXPORT: [{ passphrase: string; export: unknown }, CoreIdentity];
  GENERATE_PASSPHRASE: [None, string];
  EXPORT_PRIVATE_KEY: [None, string];
  IMPORT_PRIVATE_KEY: [
    { privkey: string; nickname: string },
    { identity: CoreIdentity; bundle: PrekeyBundle; ed25519: string },
  ];
  SAFETY_NUMBER: [{ peerDid: Did; peerIdentityKey?: string; peerBundle?: PrekeyBundle }, string];
  getSessionFingerprint: [{ peerDid: Did; peerIdentityKey?: string; peerBundle?: PrekeyBundle }, string];
  SET_NICKNAME: [{ nickname: string }, CoreIdentity];
  IS_LEADER: [None, boolean];
  STEAL_LEADERSHIP: [None, { isLeader: boolean }];
  RELEASE_LEADERSHIP: [None, true];
};

export type ActionName = keyof Actions;
export type Payload<K extends ActionName> = Actions[K][0];
export type Result<K extends ActionName> = Actions[K][1];

type Row = {
  /** Runs one after the other with everything else that touches the keys. */
  queued: boolean;
  /** A tab that does not lead sends it to the one that does. */
  forwarded: boolean;
  /** The leading tab carries it out for others. */
  leaderServes: boolean;
};

const here: Row = { queued: false, forwarded: false, leaderServes: false };
const ownQueue: Row = { queued: true, forwarded: false, leaderServes: false };
const leading: Row = { queued: true, forwarded: true, leaderServes: true };
const leadingButOwn: Row = { queued: true, forwarded: true, leaderServes: false };

export const ACTIONS: { [K in ActionName]: Row } = {
  INIT: here,
  SET_LOCALE: here,
  SIGN_AUTH: ownQueue,
  PUBLIC_BUNDLE: leading,
  HAS_SESSION: ownQueue,
  PREFETCH_BUNDLES: here,
  SET_PEER_BUNDLE: leading,
  ENCRYPT: leading,
  DECRYPT: leading,
  CONFIRM_SAVED: leading,
  RESET_SESSION: leading,
  EVICT_BUNDLE: ownQueue,
  DROP_SESSION: leading,
  GROUP_SENDER_DISTRIBUTION: leading,
  GROUP_ACCEPT_DISTRIBUTION: leading,
  GROUP_ADVANCE_EPOCH: leading,
  GROUP_ENCRYPT: leading,
  GROUP_DECRYPT: leading,
  CREATE_BACKUP: ownQueue,
  OPEN_BACKUP: ownQueue,
  CREATE_ACCOUNT_EXPORT: ownQueue,
  INSTALL_ACCOUNT_EXPORT: leadingButOwn,
  GENERATE_PASSPHRASE: ownQueue,
  EXPORT_PRIVATE_KEY: ownQueue,
  IMPORT_PRIVATE_KEY: leadingButOwn,
  SAFETY_NUMBER: leading,
  getSessionFingerprint: leading,
  SET_NICKNAME: leading,
  IS_LEADER: here,
  STEAL_LEADERSHIP: here,
  RELEASE_LEADERSHIP: here,
};
