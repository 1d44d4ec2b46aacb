/**
 * The crypto worker, which holds all keys. It answers the requests of its page. Those that may change stored keys or encryption sessions
 * are carried out by the leading tab, and all others by this worker itself. Everything that it needs from the browser is passed in, so a
 * test can run several tabs.
 */
import type { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import type { Did, PrekeyBundle } from '../foundation/records';
import { cryptoErr } from '../foundation/texts/cryptoErr';
import {
  type ActionName,
  type CoreIdentity,
  CRYPTO_WORKER_ACTIONS,
  FORWARDED_ACTIONS,
  LEADER_SERVED_ACTIONS,
  type Payload,
  type Result,
  type TaskName,
} from './actions';
import { encodeFailure, isRequestError } from './CryptoError';
import type { Clock } from './clock';
import {
  type CryptoEngine,
  createCryptoEngine,
  generate_backup_passphrase,
  open_account_export,
} from './core/CryptoEngine';
import { curvesReady } from './core/curves';
import { isCommitOf } from './core/identity';
import type { RandomBytes } from './core/primitives';
import { createEngineAccount } from './engineAccount';
import { asText, ENGINE_TASKS, signAuth } from './engineTasks';
import { type Channel, createLeaderChannel, LeadingNow } from './leaderChannel';
import { createLeadership, type Locks } from './leadership';
import { createPrefetchedBundleCache } from './PrefetchedBundleCache';
import { createPeerMessages } from './peerMessages';
import { createPrekeyLookup } from './prekeyLookup';
import type { Subtle } from './recordCipher';
import { createSerialScheduler, type EngineState } from './SerialScheduler';
import { type CryptoKv, createStateStore, LeadershipLost } from './stateStore';

export type CryptoWorkerDeps = {
  tabId: string;
  kv: CryptoKv;
  subtle: Subtle;
  locks: Locks | null;
  openChannel(name: string): Channel | null;
  clock: Clock;
  fetch: typeof fetchWithTimeout;
  randomBytes: RandomBytes;
  randomIntBelow(max: number): number;
  /** Sends a message to the worker's page. */
  post(message: unknown): void;
};

type Request = { id: number; action: ActionName; payload?: unknown };
type EngineTaskOf = (state: EngineState, payload: never, now: number) => unknown;
type Handlers = { [K in Exclude<ActionName, TaskName>]: (payload: Payload<K>) => Result<K> | Promise<Result<K>> };

/** How many times a request is tried if other tabs take the lead in the meantime. */
const MAX_CRYPTO_REQUEST_ATTEMPTS_IF_LEADING_TAB_CHANGES = 8;

export function createCryptoWorker(deps: CryptoWorkerDeps) {
  const { kv, clock, randomBytes, post, tabId } = deps;
  let httpBase = '';
  let locale: 'zh' | 'en' = 'zh';
  let ownDid: Did | null = null;
  /** If another tab has replaced the account on this device: the DID of the new account. */
  let installedDid: Did | null = null;

  const now = clock.now;
  const createEngine = () => createCryptoEngine({ random: randomBytes, now });
  const store = createStateStore({ kv, subtle: deps.subtle, now });
  const cache = createPrefetchedBundleCache({ kv, clock });
  const lookup = createPrekeyLookup({ httpBase: () => httpBase, fetch: deps.fetch, cache, clock });

  const leadership = createLeadership({
    locks: deps.locks,
    clock,
    claim: (atLeast) => store.claim(tabId, atLeast),
    announce: (epoch) => channel.announceLead(epoch),
    onDecided: (isLeader) => post({ type: 'LEADERSHIP', isLeader }),
  });
  const { term, standDown } = leadership;
  const leads = () => term() !== null;

  const channel = createLeaderChannel({
    open: deps.openChannel,
    clock,
    tabId,
    leads,
    serve: (action, payload) => executeAction(action, payload as never),
    timeoutText: () => cryptoErr.leaderTimeout[locale === 'zh' ? 0 : 1],
    onClaim: leadership.heardClaim,
    onAccountEnd(did) {
      installedDid = did;
      if (!did || (ownDid && ownDid !== did)) end();
    },
  });

  const account = createEngineAccount({
    store,
    createEngine,
    now,
    term,
    lost: standDown,
    steal: leadership.stealLeaderLock,
    leaderStarted: () => channel.forwardToLeader('PUBLIC_BUNDLE', {}).catch(() => {}),
    onMissing() {
      if (ownDid) end();
    },
    onInstalled(did) {
      ownDid = did;
      cache.clear();
      channel.announceAccount(did);
    },
  });
  const scheduler = createSerialScheduler({
    now,
    term,
    load: account.reloadEngineState,
    persist: store.persistEngineState,
    lost: standDown,
  });
  const messages = createPeerMessages({
    scheduler,
    store,
    lookup,
    cache,
    clock,
    leads,
    randomIntBelow: deps.randomIntBelow,
  });

  /** Tells the page that the account was removed from this device. The page then ends this worker and reloads. */
  function end(): void {
    leadership.leave();
    channel.close();
    post({ type: 'ACCOUNT_ENDED' });
  }

  async function init(payload: Payload<'INIT'>) {
    setHttpBase(payload);
    setLocale(payload);
    await leadership.acquireLeadershipAtInit(payload.nativeShell === true);
    try {
      const { state, identity, spkRotated } = await account.start(payload);
      ownDid = identity.did;
      if (installedDid && installedDid !== ownDid) end();
      await cache.load();
      if (leads()) store.pruneUnsaved().catch(() => {});
      const bundle: PrekeyBundle = JSON.parse(state.engine.public_bundle());
      const ed25519 = state.engine.identity_ed25519_hex();
      return { state, result: { identity, bundle, ed25519, isLeader: leads(), spkRotated } };
    } catch (error) {
      // This tab has no account, so it gives up the lead and does not keep other tabs from starting.
      leadership.leave();
      throw error;
    }
  }

  function setLocale(payload: { locale: string }): true {
    if (payload.locale === 'zh' || payload.locale === 'en') locale = payload.locale;
    return true;
  }

  function setHttpBase(payload: { httpBase: string }): true {
    httpBase = asText(payload.httpBase);
    return true;
  }

  const replaceAccount = (load: (engine: CryptoEngine) => string) =>
    scheduler.replaceState(async () => {
      const state = await account.replaceAccount(load);
      return { state, result: JSON.parse(state.engine.public_identity()) as CoreIdentity };
    });

  const handlers: Handlers = {
    INIT: (payload) => scheduler.replaceState(() => init(payload)),
    SET_LOCALE: setLocale,
    SET_HTTP_BASE: setHttpBase,
    SIGN_GUEST_AUTH(payload) {
      const engine = createEngine();
      engine.generate_identity('');
      return signAuth(engine, payload);
    },
    PREFETCH_BUNDLES: messages.prefetchBundles,
    SET_PEER_BUNDLE: messages.setPeerBundle,
    ENCRYPT: messages.encrypt,
    DECRYPT: messages.decrypt,
    async CONFIRM_SAVED({ names }): Promise<true> {
      await store.forgetUnsaved((Array.isArray(names) ? names : []).map(asText).filter(Boolean));
      return true;
    },
    RESET_SESSION: messages.resetSession,
    EVICT_BUNDLE({ peerDid }) {
      cache.evict(asText(peerDid));
      return true;
    },
    GROUP_DECRYPT: messages.groupDecrypt,
    SEAL: ({ text }) => store.seal(asText(text)),
    UNSEAL: ({ sealed }) => store.unseal(asText(sealed)),
    CHECK_COMMITS: ({ commits }) =>
      commits.map(({ sender, text, identityKey, signature }) => isCommitOf(sender, text, identityKey, signature)),
    CREATE_BACKUP: async ({ passphrase, history }) =>
      JSON.parse(
        await createEngine().create_backup(
          asText(passphrase),
          history instanceof Blob ? await history.text() : JSON.stringify(history),
        ),
      ),
    OPEN_BACKUP: async ({ passphrase, backup }) => {
      const text = backup instanceof Blob ? await backup.text() : JSON.stringify(backup);
      return new Blob([await createEngine().open_backup(asText(passphrase), text)]);
    },
    async CREATE_ACCOUNT_EXPORT({ passphrase }) {
      // Only the leading tab always has the newest nickname; other tabs read it from the database.
      const { engine } = leads() ? await scheduler.schedule((state) => state) : await account.reloadEngineState();
      return JSON.parse(await engine.create_account_export(asText(passphrase)));
    },
    async OPEN_ACCOUNT_EXPORT(payload) {
      const engine = createEngine();
      const secret = await open_account_export(asText(payload.passphrase), JSON.stringify(payload.export));
      return { ...JSON.parse(engine.load_identity(secret)), seedHex: engine.export_private_key() };
    },
    async INSTALL_ACCOUNT_EXPORT(payload) {
      const secret = await open_account_export(asText(payload.passphrase), JSON.stringify(payload.export));
      return replaceAccount((engine) => engine.load_identity(secret));
    },
    GENERATE_PASSPHRASE: () => generate_backup_passphrase(randomBytes),
    async IMPORT_PRIVATE_KEY({ privkey, nickname }) {
      const identity = await replaceAccount((engine) => engine.import_private_key(asText(privkey), asText(nickname)));
      return scheduler.schedule(({ engine }) => ({
        identity,
        bundle: JSON.parse(engine.public_bundle()),
        ed25519: engine.identity_ed25519_hex(),
      }));
    },
    SAFETY_NUMBER: messages.safetyNumber,
    getSessionFingerprint: messages.safetyNumber,
    IS_LEADER: leads,
    STEAL_LEADERSHIP: async () => ({ isLeader: await leadership.stealLeaderLock() }),
    RELEASE_LEADERSHIP() {
      leadership.releaseLeaderLock();
      return true;
    },
  };

  async function executeAction(action: ActionName, payload: never): Promise<unknown> {
    const task = (ENGINE_TASKS as Partial<Record<ActionName, EngineTaskOf>>)[action];
    if (!task) return (handlers as Record<string, (payload: never) => unknown>)[action]!(payload);
    return scheduler.schedule((state) => task(state, payload, now()), {
      leads: FORWARDED_ACTIONS.has(action),
    });
  }

  async function dispatchCryptoAction(action: ActionName, payload: never): Promise<unknown> {
    if (!Object.hasOwn(CRYPTO_WORKER_ACTIONS, action)) throw new Error(`unknown action ${action}`);
    if (!FORWARDED_ACTIONS.has(action)) return executeAction(action, payload);
    let failure: unknown;
    for (let turn = 0; turn < MAX_CRYPTO_REQUEST_ATTEMPTS_IF_LEADING_TAB_CHANGES; turn++) {
      const here = leads();
      try {
        if (here) return await executeAction(action, payload);
        if (LEADER_SERVED_ACTIONS.has(action)) return await channel.forwardToLeader(action, payload);
        failure = new Error(`RPC_ACTION_FORBIDDEN:${action}`);
      } catch (error) {
        failure = error;
        if (error instanceof LeadershipLost || error instanceof LeadingNow) continue;
        // An invalid request fails in every tab. Taking the lead for it would not help, but would move the gateway
        // connection to this tab and end a call in the other one.
        if (here || isRequestError(error)) throw error;
      }
      if (!(await leadership.stealLeaderLock())) throw failure;
    }
    throw failure;
  }

  return {
    /** Answers a request of the page. Requests that arrive before the crypto library is loaded wait for it. */
    async receive({ id, action, payload }: Request): Promise<void> {
      try {
        await curvesReady;
        post({ id, ok: true, result: await dispatchCryptoAction(action, (payload ?? {}) as never) });
      } catch (error) {
        post({ id, ok: false, ...encodeFailure(error) });
      }
    },
  };
}
