/**
 * All requests that the page can send to the crypto worker, with their payload, their result and where they run. The
 * worker's dispatch, the forwarding between tabs and the methods of the client follow from this table.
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

/** The user's DID and nickname, and when the account was created, as the crypto core reports them. */
export type CoreIdentity = { did: Did; nickname: string; created_at: number };
export type DecryptResult = {
  text: string;
  msgType: string;
  senderDid: Did;
  isSessionReset: boolean;
  shouldRepublishBundle: boolean;
  tookMs: number;
};
/** A sender key for a group. Only the crypto core makes and reads its content. */
export type SenderKeyDistribution = OfChain;
export type HistoryBackup = { ciphertext: string; salt: string; item_count: number; [field: string]: unknown };
export type AccountExport = { kind: 'account'; ciphertext: string; [field: string]: unknown };

/** A commit from a group's log. Whether `sender` really signed `text` has yet to be checked. */
export type SignedCommit = { text: string; sender: Did; identityKey: string; signature: string };

type None = Record<string, never>;

/** For each request, the types of its payload and its result. */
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
  /** Signs a login with a new random key that is not stored, for a device without an account. */
  SIGN_GUEST_AUTH: Actions['SIGN_AUTH'];
  PUBLIC_BUNDLE: [None, { bundle: PrekeyBundle; spkRotated: boolean }];
  /** Whether this device made the key bundle that the gateway has for the account. */
  OWNS_BUNDLE: [{ bundle: PrekeyBundle }, boolean];
  HAS_SESSION: [{ peerDid: Did }, boolean];
  PREFETCH_BUNDLES: [{ dids: Did[] }, { fetched: number }];
  SET_PEER_BUNDLE: [{ peerDid: Did; bundle: PrekeyBundle }, true];
  /**
   * `id` is given when the new envelope replaces an earlier one, which had that id. `looksOnce`: if the gateway has no keys of the
   * person, do not look them up again, because the page tries again later.
   */
  ENCRYPT: [
    { peerDid: Did; plaintext: string; peerBundle?: PrekeyBundle; id?: string; looksOnce?: boolean },
    CipherEnvelope,
  ];
  /** If several messages wait, those with the lowest `rank` are decrypted first. */
  DECRYPT: [{ envelope: CipherEnvelope; rank?: number }, DecryptResult];
  /** The page has stored the decrypted messages with these names (see `unsavedMessageName`), so the worker can delete its copies. */
  CONFIRM_SAVED: [{ names: string[] }, true];
  RESET_SESSION: [{ peerDid: Did; reason: string }, CipherEnvelope];
  EVICT_BUNDLE: [{ peerDid: Did }, true];
  DROP_SESSION: [{ peerDid: Did }, true];
  GROUP_SENDER_DISTRIBUTION: [{ groupId: GroupId }, SenderKeyDistribution];
  GROUP_ACCEPT_DISTRIBUTION: [{ distribution: SenderKeyDistribution }, true];
  /**
   * Replaces the user's sender key of a group. `from` is the id of the key to replace: if another tab has already
   * replaced that one, nothing changes. Without `from`, the present key is replaced.
   */
  GROUP_ADVANCE_EPOCH: [{ groupId: GroupId; epoch: number; from?: string }, SenderKeyDistribution];
  GROUP_ENCRYPT: [{ groupId: GroupId; plaintext: string; id?: string }, GroupCiphertext];
  GROUP_DECRYPT: [{ ciphertext: GroupCiphertext; rank?: number }, string];
  GROUP_FORGET: [{ groupId: GroupId }, true];
  /** Signs a group commit. The result is the signature in hex. */
  SIGN_COMMIT: [{ text: string }, string];
  /** Encrypts a secret that the page stores, in the same way as the worker's own records. */
  SEAL: [{ text: string }, string];
  /** Decrypts what `SEAL` has encrypted. Null if this device has another key by now. */
  UNSEAL: [{ sealed: string }, string | null];
  CHECK_COMMITS: [{ commits: SignedCommit[] }, boolean[]];
  CREATE_BACKUP: [{ passphrase: string; history: unknown }, HistoryBackup];
  /** Decrypts a backup. The result is a file with the chat history as JSON. */
  OPEN_BACKUP: [{ passphrase: string; backup: unknown }, Blob];
  CREATE_ACCOUNT_EXPORT: [{ passphrase: string }, AccountExport];
  /** Reads an account export without installing it. */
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

type ActionRules = {
  /**
   * True if the whole request is one task of the scheduler. Other requests first wait for the network or for another
   * tab, and then schedule their tasks themselves.
   */
  queued: boolean;
  /** True if only the leading tab may carry out the request. */
  needsLeadingTab: boolean;
  /**
   * Only matters if `needsLeadingTab` is true. True if the leading tab carries out the request for other tabs, too. If not, the other tab
   * takes the lead and does it itself.
   */
  leaderServes: boolean;
};

const runsHere = { queued: false, needsLeadingTab: false, leaderServes: false } as const;
const queuedHere = { queued: true, needsLeadingTab: false, leaderServes: false } as const;
const queuedAtLeader = { queued: true, needsLeadingTab: true, leaderServes: true } as const;
const runsAtLeader = { queued: false, needsLeadingTab: true, leaderServes: true } as const;
/**
 * For requests that change the account. The leading tab does not run them for other tabs: the tab whose page made the request takes the
 * lead itself.
 */
const takesLead = { queued: false, needsLeadingTab: true, leaderServes: false } as const;

export const CRYPTO_WORKER_ACTIONS = {
  INIT: runsHere,
  SET_LOCALE: runsHere,
  SET_HTTP_BASE: runsHere,
  SIGN_AUTH: queuedHere,
  SIGN_GUEST_AUTH: runsHere,
  PUBLIC_BUNDLE: queuedAtLeader,
  OWNS_BUNDLE: queuedHere,
  HAS_SESSION: queuedHere,
  PREFETCH_BUNDLES: runsHere,
  SET_PEER_BUNDLE: runsAtLeader,
  ENCRYPT: runsAtLeader,
  DECRYPT: runsAtLeader,
  CONFIRM_SAVED: runsHere,
  RESET_SESSION: runsAtLeader,
  EVICT_BUNDLE: runsHere,
  DROP_SESSION: queuedAtLeader,
  GROUP_SENDER_DISTRIBUTION: queuedAtLeader,
  GROUP_ACCEPT_DISTRIBUTION: queuedAtLeader,
  GROUP_ADVANCE_EPOCH: queuedAtLeader,
  GROUP_ENCRYPT: queuedAtLeader,
  GROUP_DECRYPT: runsAtLeader,
  GROUP_FORGET: queuedAtLeader,
  SIGN_COMMIT: queuedHere,
  SEAL: runsHere,
  UNSEAL: runsHere,
  CHECK_COMMITS: runsHere,
  CREATE_BACKUP: runsHere,
  OPEN_BACKUP: runsHere,
  CREATE_ACCOUNT_EXPORT: runsHere,
  OPEN_ACCOUNT_EXPORT: runsHere,
  INSTALL_ACCOUNT_EXPORT: takesLead,
  GENERATE_PASSPHRASE: runsHere,
  EXPORT_PRIVATE_KEY: queuedHere,
  IMPORT_PRIVATE_KEY: takesLead,
  SAFETY_NUMBER: runsAtLeader,
  getSessionFingerprint: runsAtLeader,
  SET_NICKNAME: queuedAtLeader,
  IS_LEADER: runsHere,
  STEAL_LEADERSHIP: runsHere,
  RELEASE_LEADERSHIP: runsHere,
} as const satisfies { [K in ActionName]: ActionRules };

export type TaskName = {
  [K in ActionName]: (typeof CRYPTO_WORKER_ACTIONS)[K]['queued'] extends true ? K : never;
}[ActionName];

const cryptoWorkerActionsWhere = (column: keyof ActionRules): ReadonlySet<string> =>
  new Set((Object.keys(CRYPTO_WORKER_ACTIONS) as ActionName[]).filter((name) => CRYPTO_WORKER_ACTIONS[name][column]));

/** Only the leading tab may carry out these requests. Another tab forwards them to it, or takes the lead. */
export const FORWARDED_ACTIONS = cryptoWorkerActionsWhere('needsLeadingTab');
export const LEADER_SERVED_ACTIONS = cryptoWorkerActionsWhere('leaderServes');
