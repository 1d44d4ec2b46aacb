/**
 * Everything the page may ask of the crypto worker. One row fixes an action's payload and result and where it runs;
 * the worker's dispatch, the forwarding between tabs and the client's methods all derive from this file.
 */
import type {
  AuthProof,
  CipherEnvelope,
  Did,
  GroupCiphertext,
  GroupId,
  OfChain,
  PrekeyBundle,
} from '../foundation/records';

export type { GroupCiphertext };

/** The identity as the core reports it. */
export type CoreIdentity = { did: Did; nickname: string; created_at: number };
export type DecryptResult = {
  text: string;
  msgType: string;
  senderDid: Did;
  isSessionReset: boolean;
  shouldRepublishBundle: boolean;
  tookMs: number;
};
/** Made and read by the core only. */
export type SenderKeyDistribution = OfChain;
export type HistoryBackup = { ciphertext: string; salt: string; item_count: number; [field: string]: unknown };
export type AccountExport = { kind: 'account'; ciphertext: string; [field: string]: unknown };

/** A change of a group as its log holds it: what was signed, and by whom it claims to be. */
export type SignedCommit = { text: string; sender: Did; identityKey: string; signature: string };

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
  SET_HTTP_BASE: [{ httpBase: string }, true];
  SIGN_AUTH: [{ challenge: string; gatewayDid: string; ts: number }, AuthProof];
  /** With a new random key that is stored nowhere, for a device that has no account yet. */
  SIGN_GUEST_AUTH: Actions['SIGN_AUTH'];
  PUBLIC_BUNDLE: [None, { bundle: PrekeyBundle; spkRotated: boolean }];
  /** Whether this device made a bundle that the gateway holds for the account. */
  OWNS_BUNDLE: [{ bundle: PrekeyBundle }, boolean];
  HAS_SESSION: [{ peerDid: Did }, boolean];
  PREFETCH_BUNDLES: [{ dids: Did[] }, { fetched: number }];
  SET_PEER_BUNDLE: [{ peerDid: Did; bundle: PrekeyBundle }, true];
  /**
   * `id`: that of the envelope in whose place this one goes, here and in groups. `looksOnce`: the caller tries again by itself, so that
   * the keys of somebody without a session are looked up a single time.
   */
  ENCRYPT: [
    { peerDid: Did; plaintext: string; peerBundle?: PrekeyBundle; id?: string; looksOnce?: boolean },
    CipherEnvelope,
  ];
  /** `rank`: of several that wait, those with the lowest are opened first. */
  DECRYPT: [{ envelope: CipherEnvelope; rank?: number }, DecryptResult];
  /** The texts of these envelopes, each by its `keptName`, are stored as rows: the worker need not keep them any longer. */
  CONFIRM_SAVED: [{ names: string[] }, true];
  RESET_SESSION: [{ peerDid: Did; reason: string }, CipherEnvelope];
  EVICT_BUNDLE: [{ peerDid: Did }, true];
  DROP_SESSION: [{ peerDid: Did }, true];
  GROUP_SENDER_DISTRIBUTION: [{ groupId: GroupId }, SenderKeyDistribution];
  GROUP_ACCEPT_DISTRIBUTION: [{ distribution: SenderKeyDistribution }, true];
  /** `from`: the chain that is to end, else whichever there is. Where another tab was faster, nothing changes. */
  GROUP_ADVANCE_EPOCH: [{ groupId: GroupId; epoch: number; from?: string }, SenderKeyDistribution];
  GROUP_ENCRYPT: [{ groupId: GroupId; plaintext: string; id?: string }, GroupCiphertext];
  GROUP_DECRYPT: [{ ciphertext: GroupCiphertext; rank?: number }, string];
  GROUP_FORGET: [{ groupId: GroupId }, true];
  /** The signature in hex. */
  SIGN_COMMIT: [{ text: string }, string];
  /** For what the page keeps of keys: sealed like the worker's own records. */
  SEAL: [{ text: string }, string];
  /** Null for what cannot be opened any more. */
  UNSEAL: [{ sealed: string }, string | null];
  CHECK_COMMITS: [{ commits: SignedCommit[] }, boolean[]];
  CREATE_BACKUP: [{ passphrase: string; history: unknown }, HistoryBackup];
  /** A file of JSON. */
  OPEN_BACKUP: [{ passphrase: string; backup: unknown }, Blob];
  CREATE_ACCOUNT_EXPORT: [{ passphrase: string }, AccountExport];
  /** Reads it, and changes nothing here. */
  OPEN_ACCOUNT_EXPORT: [{ passphrase: string; export: unknown }, CoreIdentity & { seedHex: string }];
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
  /** One task of the scheduler. The others wait for the network or for other tabs, and enter the queue themselves. */
  queued: boolean;
  /** A tab that does not lead passes it to the one that does. */
  forwarded: boolean;
  /** The leading tab carries it out for others. */
  leaderServes: boolean;
};

const here = { queued: false, forwarded: false, leaderServes: false } as const;
const own = { queued: true, forwarded: false, leaderServes: false } as const;
const task = { queued: true, forwarded: true, leaderServes: true } as const;
const work = { queued: false, forwarded: true, leaderServes: true } as const;
/** Changes the account: the tab that asks takes the lead and does it itself. */
const account = { queued: false, forwarded: true, leaderServes: false } as const;

export const ACTIONS = {
  INIT: here,
  SET_LOCALE: here,
  SET_HTTP_BASE: here,
  SIGN_AUTH: own,
  SIGN_GUEST_AUTH: here,
  PUBLIC_BUNDLE: task,
  OWNS_BUNDLE: own,
  HAS_SESSION: own,
  PREFETCH_BUNDLES: here,
  SET_PEER_BUNDLE: work,
  ENCRYPT: work,
  DECRYPT: work,
  CONFIRM_SAVED: here,
  RESET_SESSION: work,
  EVICT_BUNDLE: here,
  DROP_SESSION: task,
  GROUP_SENDER_DISTRIBUTION: task,
  GROUP_ACCEPT_DISTRIBUTION: task,
  GROUP_ADVANCE_EPOCH: task,
  GROUP_ENCRYPT: task,
  GROUP_DECRYPT: work,
  GROUP_FORGET: task,
  SIGN_COMMIT: own,
  SEAL: here,
  UNSEAL: here,
  CHECK_COMMITS: here,
  CREATE_BACKUP: here,
  OPEN_BACKUP: here,
  CREATE_ACCOUNT_EXPORT: here,
  OPEN_ACCOUNT_EXPORT: here,
  INSTALL_ACCOUNT_EXPORT: account,
  GENERATE_PASSPHRASE: here,
  EXPORT_PRIVATE_KEY: own,
  IMPORT_PRIVATE_KEY: account,
  SAFETY_NUMBER: work,
  getSessionFingerprint: work,
  SET_NICKNAME: task,
  IS_LEADER: here,
  STEAL_LEADERSHIP: here,
  RELEASE_LEADERSHIP: here,
} as const satisfies { [K in ActionName]: Row };

/** The actions that are one task of the scheduler. */
export type TaskName = { [K in ActionName]: (typeof ACTIONS)[K]['queued'] extends true ? K : never }[ActionName];

const actionsWhere = (column: keyof Row): ReadonlySet<string> =>
  new Set((Object.keys(ACTIONS) as ActionName[]).filter((name) => ACTIONS[name][column]));

export const FORWARDED_ACTIONS = actionsWhere('forwarded');
export const LEADER_SERVED_ACTIONS = actionsWhere('leaderServes');
