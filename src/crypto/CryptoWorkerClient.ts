/**
 * The page's only access to the crypto worker. Each method sends one request. Keys leave the worker only when the account is exported or
 * moved.
 */
import { isNativeShell } from '../device/nativeBridge';
import { randomHex } from '../foundation/bytes';
import type { AuthProof, CipherEnvelope, Did, GroupId, Identity, PrekeyBundle } from '../foundation/records';
import { getLocale, type Locale } from '../foundation/translate';
import type {
  AccountExport,
  ActionName,
  CoreIdentity,
  DecryptResult,
  GroupCiphertext,
  HistoryBackup,
  Payload,
  Result,
  SenderKeyDistribution,
  SignedCommit,
} from './actions';
import { readFailure } from './CryptoError';
import workerScript from './crypto.worker?worker&url';
import { accountEnded } from './endAccountElsewhere';

/** The parts of a `Worker` that the client uses. */
export type WorkerPort = {
  postMessage(message: unknown): void;
  terminate(): void;
  onmessage: ((event: MessageEvent) => void) | null;
  onmessageerror: ((event: MessageEvent) => void) | null;
  onerror: ((event: ErrorEvent) => void) | null;
};

type Waiting = { resolve(result: unknown): void; reject(error: Error): void };

const toIdentity = ({ did, nickname, created_at }: CoreIdentity): Identity => ({
  did,
  nickname,
  createdAt: created_at,
});

const startWorker = (tabId: string): WorkerPort => new Worker(workerScript, { type: 'module', name: tabId });

/** Loads the worker's script into the browser's cache, so that the worker can start later without a network. */
export const cryptoWorkerScript = { preload: () => fetch(workerScript).then((script) => script.blob()) };

export class CryptoWorkerClient {
  identity: Identity | null = null;
  /** The user's public identity key (Ed25519) in 64 hex digits. */
  ed25519Hex = '';
  /** Whether this tab leads. Only the leading tab changes sessions and holds the connection to the gateway. */
  isLeader = true;

  /** The id of this tab, by which the workers of other tabs know it. */
  readonly tabId = randomHex(16);
  readonly worker: WorkerPort;
  /** The reason why the crypto worker ended; null while it runs. */
  private ended: string | null = null;
  /**
   * Settles when the worker sends its first message. On a slow network, that can take long, because the worker's script
   * has to load first.
   */
  private readonly running: Promise<void>;
  private nowRunning = () => {};
  private seq = 1;
  private readonly pending = new Map<number, Waiting>();
  private readonly leadershipListeners = new Set<(isLeader: boolean) => void>();
  private readonly accountEndListeners = new Set<(gone: Promise<void>) => void>();
  private accountGone: Promise<void> | null = null;

  constructor(start: (tabId: string) => WorkerPort = startWorker) {
    this.running = new Promise((resolve) => {
      this.nowRunning = resolve;
    });
    const worker = start(this.tabId);
    this.worker = worker;
    worker.onmessage = ({ data }) => this.receive(data);
    // An error event without a message means that the script could not be loaded.
    worker.onerror = ({ message }) => (message ? this.rejectAll(message) : this.end('crypto worker failed to start'));
    worker.onmessageerror = () => this.rejectAll('crypto worker message error');
  }

  /**
   * Sends a request to the worker. `timeoutMs` is counted from when the worker's script runs; 0 means no timeout. A request that timed out
   * may still be carried out; its late answer is ignored.
   */
  call<K extends ActionName>(
    action: K,
    payload = {} as Payload<K>,
    timeoutMs = action === 'INIT' ? 45_000 : 30_000,
  ): Promise<Result<K>> {
    if (this.ended) return Promise.reject(new Error(this.ended));
    const id = this.seq++;
    return new Promise((resolve, reject) => {
      let timer: ReturnType<typeof setTimeout> | undefined;
      const giveUp = () => {
        this.pending.delete(id);
        reject(new Error(`crypto worker timeout (${action})`));
      };
      if (timeoutMs > 0)
        void this.running.then(() => {
          if (this.pending.has(id)) timer = setTimeout(giveUp, timeoutMs);
        });
      this.pending.set(id, {
        resolve: (result) => {
          clearTimeout(timer);
          resolve(result as Result<K>);
        },
        reject: (error) => {
          clearTimeout(timer);
          reject(error);
        },
      });
      try {
        this.worker.postMessage({ id, action, payload });
      } catch (error) {
        // The payload contains something that cannot be sent to a worker, such as a function.
        clearTimeout(timer);
        this.pending.delete(id);
        reject(error);
      }
    });
  }

  private receive(message: unknown) {
    this.nowRunning();
    const data = (message ?? {}) as Record<string, unknown>;
    if (data.type === 'LEADERSHIP') {
      this.isLeader = Boolean(data.isLeader);
      notify(this.leadershipListeners, this.isLeader);
      return;
    }
    if (data.type === 'ACCOUNT_ENDED') {
      this.terminate();
      this.accountGone = accountEnded();
      notify(this.accountEndListeners, this.accountGone);
      return;
    }
    const waiting = this.pending.get(data.id as number);
    if (!waiting) return;
    this.pending.delete(data.id as number);
    if (data.ok) waiting.resolve(data.result);
    else waiting.reject(readFailure(data));
  }

  private rejectAll(why: string) {
    const waiting = [...this.pending.values()];
    this.pending.clear();
    for (const { reject } of waiting) reject(new Error(why));
  }

  onLeadershipChange(listener: (isLeader: boolean) => void): () => void {
    this.leadershipListeners.add(listener);
    return () => void this.leadershipListeners.delete(listener);
  }

  /**
   * Calls `listener` when another tab signs out, wipes the device or installs another account, or immediately if that has already happened.
   * This tab's worker has ended by then. The listener has to disconnect from the gateway and stop saving immediately. It gets the promise
   * `gone`, which settles when the other tab has finished. Then it has to reload the page.
   */
  onAccountEnded(listener: (gone: Promise<void>) => void): () => void {
    if (this.accountGone) listener(this.accountGone);
    this.accountEndListeners.add(listener);
    return () => void this.accountEndListeners.delete(listener);
  }

  private end(why: string) {
    this.ended = why;
    this.rejectAll(why);
  }

  terminate(): void {
    this.end('Crypto worker terminated');
    this.worker.terminate();
  }

  async init(
    httpBase: string,
    nickname?: string,
    seedHex?: string,
    options: { requireStored?: boolean; timeoutMs?: number } = {},
  ): Promise<{ identity: Identity; bundle: PrekeyBundle; ed25519: string; isLeader: boolean; spkRotated: boolean }> {
    const payload = {
      httpBase,
      nickname,
      seedHex,
      requireStored: options.requireStored === true,
      locale: getLocale(),
      nativeShell: isNativeShell(),
    };
    const answer = await this.call('INIT', payload, options.timeoutMs);
    const identity = toIdentity(answer.identity);
    this.identity = identity;
    this.ed25519Hex = answer.ed25519;
    this.isLeader = answer.isLeader;
    return { ...answer, identity };
  }

  setUiLocale = (locale: Locale) => this.call('SET_LOCALE', { locale });

  /** Tells the worker the address of the gateway that is used now. */
  setHttpBase = (httpBase: string) => this.call('SET_HTTP_BASE', { httpBase });

  signAuth = (challenge: string, gatewayDid: string, ts: number): Promise<AuthProof> =>
    this.call('SIGN_AUTH', { challenge, gatewayDid, ts });

  /** Signs a login with a new random key that is not stored, for a device without an account. Works without `init`. */
  signGuestAuth = (challenge: string, gatewayDid: string, ts: number): Promise<AuthProof> =>
    this.call('SIGN_GUEST_AUTH', { challenge, gatewayDid, ts });

  async stealLeadership(): Promise<boolean> {
    const { isLeader } = await this.call('STEAL_LEADERSHIP');
    this.isLeader = isLeader;
    return isLeader;
  }

  /**
   * Gets the key bundle to publish. Also accepts an answer of the worker that is only the bundle, without an object around it.
   */
  publicBundle = async (): Promise<Result<'PUBLIC_BUNDLE'>> => {
    const answer: PrekeyBundle | Result<'PUBLIC_BUNDLE'> = await this.call('PUBLIC_BUNDLE');
    return 'bundle' in answer ? (answer as Result<'PUBLIC_BUNDLE'>) : { bundle: answer, spkRotated: false };
  };

  ownsBundle = (bundle: PrekeyBundle) => this.call('OWNS_BUNDLE', { bundle });

  encrypt = (
    peerDid: Did,
    plaintext: string,
    peerBundle?: PrekeyBundle,
    id?: string,
    looksOnce?: boolean,
  ): Promise<CipherEnvelope> => this.call('ENCRYPT', { peerDid, plaintext, peerBundle, id, looksOnce });

  setPeerBundle = (peerDid: Did, bundle: PrekeyBundle) => this.call('SET_PEER_BUNDLE', { peerDid, bundle });

  /**
   * Fetches the keys of these people in advance. It has no timeout, because it pauses about a second after each person
   * on purpose.
   */
  prefetchBundles = (dids: Did[]) => this.call('PREFETCH_BUNDLES', { dids }, 0);

  /**
   * Decrypts a message. The worker keeps the text until `confirmSaved` names the envelope. Until then it returns the
   * same text for a duplicate; after that a duplicate is an error. Messages with a lower `rank` are decrypted first.
   * An answer of the worker that is only the text, without an object around it, is accepted as well.
   */
  decrypt = async (envelope: CipherEnvelope, rank = 0): Promise<DecryptResult> => {
    const answer: DecryptResult | string = await this.call('DECRYPT', { envelope, rank });
    if (typeof answer !== 'string') return answer;
    const unsaid = { senderDid: '', isSessionReset: false, shouldRepublishBundle: false, tookMs: 0 };
    return { text: answer, msgType: 'MESSAGE', ...unsaid };
  };

  /**
   * Tells the worker that it can delete its copies of these decrypted messages, because the page has stored them or
   * does not need them again (receipts, for example). The names come from `unsavedMessageName`; unknown ones are
   * ignored.
   */
  confirmSaved = (names: string[]) => this.call('CONFIRM_SAVED', { names });

  resetSession = (peerDid: Did, reason = 'BROKEN_STATE'): Promise<CipherEnvelope> =>
    this.call('RESET_SESSION', { peerDid, reason });

  evictBundle = (peerDid: Did) => this.call('EVICT_BUNDLE', { peerDid });

  dropSession = (peerDid: Did) => this.call('DROP_SESSION', { peerDid });

  groupSenderDistribution = (groupId: GroupId): Promise<SenderKeyDistribution> =>
    this.call('GROUP_SENDER_DISTRIBUTION', { groupId });

  groupAdvanceEpoch = (groupId: GroupId, epoch: number, from: string): Promise<SenderKeyDistribution> =>
    this.call('GROUP_ADVANCE_EPOCH', { groupId, epoch, from });

  groupAcceptDistribution = (distribution: SenderKeyDistribution) =>
    this.call('GROUP_ACCEPT_DISTRIBUTION', { distribution });

  groupEncrypt = (groupId: GroupId, plaintext: string, id?: string): Promise<GroupCiphertext> =>
    this.call('GROUP_ENCRYPT', { groupId, plaintext, id });

  /** Decrypts a group message. The worker keeps the text until `confirmSaved`, as with `decrypt`. */
  groupDecrypt = (ciphertext: GroupCiphertext, rank = 0): Promise<string> =>
    this.call('GROUP_DECRYPT', { ciphertext, rank });

  /** Deletes the sender keys of all members of the group. */
  groupForget = (groupId: GroupId) => this.call('GROUP_FORGET', { groupId });

  /** Signs a group commit. Its text has to contain the user's identity key (`ed25519Hex`). */
  signCommit = (text: string): Promise<string> => this.call('SIGN_COMMIT', { text });

  seal = (text: string): Promise<string> => this.call('SEAL', { text });

  unseal = (sealed: string): Promise<string | null> => this.call('UNSEAL', { sealed });

  /** Tells for each group commit whether its sender really signed it. */
  checkCommits = (commits: SignedCommit[]): Promise<boolean[]> => this.call('CHECK_COMMITS', { commits });

  /**
   * Encrypts a backup. `history` may be a file with JSON, because a very long text would freeze the page. The timeout
   * grows with `messageCount`.
   */
  createBackup = (passphrase: string, history: unknown, messageCount = 0): Promise<HistoryBackup> =>
    this.call('CREATE_BACKUP', { passphrase, history }, 30_000 + 2 * messageCount);

  /** Decrypts a backup, given as a file or an object. The result is always a file with JSON. */
  openBackup = (passphrase: string, backup: unknown): Promise<Blob> => {
    const length =
      backup instanceof Blob ? backup.size : String((backup as Partial<HistoryBackup> | null)?.ciphertext ?? '').length;
    return this.call('OPEN_BACKUP', { passphrase, backup }, 30_000 + length / 100);
  };

  createAccountExport = (passphrase: string): Promise<AccountExport> =>
    this.call('CREATE_ACCOUNT_EXPORT', { passphrase });

  /** Reads an account export without installing it: whose account it is, and the seed. */
  openAccountExport = (passphrase: string, accountExport: unknown): Promise<CoreIdentity & { seedHex: string }> =>
    this.call('OPEN_ACCOUNT_EXPORT', { passphrase, export: accountExport });

  /**
   * Installs the account from an export. After that, the page has to reload, because `identity` still has its old
   * value.
   */
  installAccountExport = (passphrase: string, accountExport: unknown): Promise<CoreIdentity> =>
    this.call('INSTALL_ACCOUNT_EXPORT', { passphrase, export: accountExport });

  generatePassphrase = (): Promise<string> => this.call('GENERATE_PASSPHRASE');

  exportPrivateKey = (): Promise<string> => this.call('EXPORT_PRIVATE_KEY');

  async importPrivateKey(
    privkey: string,
    nickname: string,
  ): Promise<{ identity: Identity; bundle: PrekeyBundle; ed25519: string }> {
    const answer = await this.call('IMPORT_PRIVATE_KEY', { privkey, nickname });
    const identity = toIdentity(answer.identity);
    this.identity = identity;
    this.ed25519Hex = answer.ed25519;
    return { ...answer, identity };
  }

  async setNickname(nickname: string): Promise<Identity> {
    const identity = toIdentity(await this.call('SET_NICKNAME', { nickname }));
    this.identity = identity;
    return identity;
  }

  safetyNumber = (peerDid: Did, peerIdentityKey = ''): Promise<string> =>
    this.call('SAFETY_NUMBER', { peerDid, peerIdentityKey });

  getSessionFingerprint = this.safetyNumber;
}

function notify<T>(listeners: ReadonlySet<(value: T) => void>, value: T) {
  for (const listener of [...listeners]) {
    try {
      listener(value);
    } catch (error) {
      console.error('[CryptoWorkerClient] listener failed', error);
    }
  }
}
