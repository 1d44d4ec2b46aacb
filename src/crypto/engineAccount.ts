/** Finds the account that the worker runs: a stored one, one from a seed, or a new one. */
import type { Did } from '../foundation/records';
import type { CoreIdentity, Payload } from './actions';
import { CryptoError } from './CryptoError';
import type { CryptoEngine } from './core/CryptoEngine';
import { asText, rotateSignedPrekeyIfDue } from './engineTasks';
import type { EngineState } from './SerialScheduler';
import { LeadershipLost, type StateStore, type StoredState, type Term } from './stateStore';

const DEFAULT_NICKNAME = 'QuorUser';
/**
 * How many times the worker tries to load the stored account. Tabs that start at the same moment may take the lead from
 * each other and have to try again.
 */
const MAX_ACCOUNT_LOADING_ATTEMPTS_IF_LEADING_TAB_CHANGES = 8;

type Deps = {
  store: StateStore;
  createEngine(): CryptoEngine;
  now(): number;
  term(): Term | null;
  /** Called when something could not be stored because another tab leads. */
  lost(): void;
  steal(): Promise<boolean>;
  /** Settles when the leading tab has loaded its account, or does not answer. */
  leaderStarted(): Promise<unknown>;
  /** Called when the account of this worker is not stored any more. */
  onMissing(): void;
  /** Called when another account has replaced the stored one. */
  onInstalled(did: Did): void;
};

export type Started = { state: EngineState; identity: CoreIdentity; spkRotated: boolean };

export function createEngineAccount(deps: Deps) {
  const { store, createEngine, now } = deps;

  /** Loads the stored account. Null if there is none, or if the seed belongs to another account. */
  function restore(stored: StoredState, seedHex: string): { engine: CryptoEngine; identity: CoreIdentity } | null {
    if (!stored.identity) return null;
    const engine = createEngine();
    let identity: CoreIdentity;
    try {
      identity = JSON.parse(engine.load_identity(stored.identity));
    } catch {
      if (!seedHex) throw new CryptoError('CRYPTO_STORED_IDENTITY_MISSING');
      return null;
    }
    if (seedHex && didOfSeed(seedHex) !== identity.did) return null;
    engine.import_peer_keys(stored.peerKeys ?? '{}');
    try {
      engine.import_sessions(stored.sessions ?? '{"sessions":{}}');
    } catch {
      // The stored sessions are unreadable. New sessions will replace them.
    }
    return { engine, identity };
  }
  const didOfSeed = (seedHex: string): Did => JSON.parse(createEngine().import_private_key(seedHex, '')).did;

  /** Stores the account of this crypto engine in place of the former account. */
  async function install(engine: CryptoEngine, term: Term, spkRotatedAt = 0): Promise<EngineState> {
    await store.persistEngineState(term, {
      changes: engine.take_changes(true),
      spkRotatedAt: spkRotatedAt || undefined,
      scope: 'new account',
    });
    deps.onInstalled((JSON.parse(engine.public_identity()) as CoreIdentity).did);
    return { engine, term, spkRotatedAt };
  }

  async function startOnce(payload: Payload<'INIT'>, term: Term | null): Promise<Started | null> {
    const seedHex = asText(payload.seedHex);
    const stored = await store.load(seedHex);
    const restored = restore(stored, seedHex);
    if (restored) {
      const { engine, identity } = restored;
      const state: EngineState = { engine, term, spkRotatedAt: stored.spkRotatedAt };
      // A tab that does not lead only reads the stored account.
      if (!term) return { state, identity, spkRotated: false };
      const spkRotated = rotateSignedPrekeyIfDue(state, now());
      await store.persistEngineState(term, {
        changes: engine.take_changes(stored.outdated),
        spkRotatedAt: spkRotated ? state.spkRotatedAt : undefined,
        scope: stored.outdated ? 'everything' : undefined,
      });
      return { state, identity, spkRotated };
    }
    if (!seedHex && payload.requireStored) throw new CryptoError('CRYPTO_STORED_IDENTITY_MISSING');
    if (!term) return null;

    const engine = createEngine();
    const nickname = asText(payload.nickname) || DEFAULT_NICKNAME;
    const identity = JSON.parse(
      seedHex ? engine.import_private_key(seedHex, nickname) : engine.generate_identity(nickname),
    ) as CoreIdentity;
    // A new account has new prekeys. `spkRotated` tells the page to publish them.
    return { state: await install(engine, term, now()), identity, spkRotated: true };
  }

  return {
    async start(payload: Payload<'INIT'>): Promise<Started> {
      let asked = false;
      for (let round = 0; round < MAX_ACCOUNT_LOADING_ATTEMPTS_IF_LEADING_TAB_CHANGES; round++) {
        try {
          const started = await startOnce(payload, deps.term());
          if (started) return started;
          // Perhaps the leading tab is just storing this account, so wait for it first. If there is still no account
          // after that, take the lead.
          if (asked) await deps.steal();
          else await deps.leaderStarted();
          asked = !asked;
        } catch (error) {
          if (!(error instanceof LeadershipLost)) throw error;
          deps.lost();
        }
      }
      throw new LeadershipLost();
    },

    /** Loads the stored state again, after another tab changed it. */
    async reloadEngineState(): Promise<EngineState> {
      const term = deps.term();
      const stored = await store.load();
      const restored = restore(stored, '');
      if (!restored) {
        deps.onMissing();
        throw new CryptoError('CRYPTO_STORED_IDENTITY_MISSING');
      }
      return { engine: restored.engine, term, spkRotatedAt: stored.spkRotatedAt };
    },

    /** Replaces the account. `load` puts the new one into an empty crypto engine. */
    async replaceAccount(load: (engine: CryptoEngine) => void): Promise<EngineState> {
      const term = deps.term();
      if (!term) throw new LeadershipLost();
      const engine = createEngine();
      load(engine);
      return install(engine, term);
    },
  };
}
