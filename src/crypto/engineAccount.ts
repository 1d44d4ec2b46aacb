/** Which account the worker runs: found in storage, given by a seed, or made new. */
import type { Did } from '../foundation/records';
import type { CoreIdentity, Payload } from './actions';
import { CryptoError } from './CryptoError';
import type { CryptoEngine } from './core/CryptoEngine';
import { asText, rotateSignedPrekeyIfDue } from './engineTasks';
import type { EngineState } from './SerialScheduler';
import { LeadershipLost, type StateStore, type StoredState, type Term } from './stateStore';

const DEFAULT_NICKNAME = 'QuorUser';
/** Tabs that start together may take the lead from each other; each time one of them gets further. */
const MAX_ROUNDS = 8;

type Deps = {
  store: StateStore;
  createEngine(): CryptoEngine;
  now(): number;
  term(): Term | null;
  /** Another tab turned out to lead. */
  lost(): void;
  steal(): Promise<boolean>;
  /** Settles when the leader has started, or does not answer. */
  leaderStarted(): Promise<unknown>;
  /** The account that this worker ran is no longer stored. */
  onMissing(): void;
  /** An account took the place of what was stored. */
  onInstalled(did: Did): void;
};

export type Started = { state: EngineState; identity: CoreIdentity; spkRotated: boolean };

export function createEngineAccount(deps: Deps) {
  const { store, createEngine, now } = deps;

  /** The stored account, unless there is none or the seed is another one's. */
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
      // Not one record of it can be read. Peers heal by new sessions.
    }
    return { engine, identity };
  }
  const didOfSeed = (seedHex: string): Did => JSON.parse(createEngine().import_private_key(seedHex, '')).did;

  /** Takes the place of whatever was stored. */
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
      // A tab that follows only reads.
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
    // Its prekeys are new, but the page must learn that they are to be published.
    return { state: await install(engine, term, now()), identity, spkRotated: true };
  }

  return {
    async start(payload: Payload<'INIT'>): Promise<Started> {
      let asked = false;
      for (let round = 0; round < MAX_ROUNDS; round++) {
        try {
          const started = await startOnce(payload, deps.term());
          if (started) return started;
          // The leader may be about to store this very account: take the lead from it only if it does not.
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

    /** Reads the state again, after another tab worked on it. */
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

    /** `load` gives a fresh engine its account. */
    async replaceAccount(load: (engine: CryptoEngine) => void): Promise<EngineState> {
      const term = deps.term();
      if (!term) throw new LeadershipLost();
      const engine = createEngine();
      load(engine);
      return install(engine, term);
    },
  };
}
