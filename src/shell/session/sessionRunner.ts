/**
 * Runs one session at a time. What fails leads to the vault's gate when a password can help, else to a plain word on the
 * splash.
 */
import { codeOf } from '../../crypto/CryptoError';
import { CryptoWorkerClient } from '../../crypto/CryptoWorkerClient';
import type { App } from '../../foundation/app';
import { ErrorForUser } from '../../foundation/ErrorForUser';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import { resolveWsUrl } from '../../foundation/origin';
import { forgetSheets } from '../../foundation/sheets';
import { emptyMessagingState } from '../../messaging/state';
import { addLives, addSessionServices, features } from '../features';
import type { Lives } from './lives';

/** Needed only once an account is open. */
export const sessionScript = {
  async preload() {
    const [session, effects] = await Promise.all([
      import('./startSession'),
      import('../effects/startEffects'),
      ...features.flatMap((one) => [one.sessionServices?.(), one.life?.()]),
    ]);
    return { ...session, ...effects };
  },
};

export type SessionRunner = ReturnType<typeof createSessionRunner>;

declare module '../../foundation/app' {
  interface Services {
    sessionRunner: SessionRunner;
  }
}

export function createSessionRunner(app: App) {
  const { store, services } = app;
  let running: AbortController | null = null;
  let lives: Lives | undefined;
  let added: Promise<void> | null = null;
  let hasEffects = false;

  /** What features bring along for sessions. */
  function addServices(): Promise<void> {
    added ??= addSessionServices(app).catch((error) => {
      added = null;
      throw error;
    });
    return added;
  }

  async function loadScripts() {
    try {
      const [script] = await Promise.all([sessionScript.preload(), addServices()]);
      return [script, await addLives(app)] as const;
    } catch (error) {
      console.error('[App] not loaded', error);
      throw new ErrorForUser('gate.notLoaded');
    }
  }

  function failed(error: unknown) {
    store.set('myIdentity', null);
    const { accountVault } = services;
    if (codeOf(error) === 'locked' && accountVault.hasVault() && !accountVault.isUnlocked()) {
      console.warn('[App] the stored account needs its password:', error);
      store.set('bootError', null);
      store.set('vaultUnlocked', false);
      return;
    }
    console.error('[App] not started', error);
    store.set('bootError', errorMessageFor(error, 'common.notStarted'));
    store.set('gatewayStatus', 'load_fail');
  }

  function start(): void {
    if (running) return;
    // Refuses a gateway without TLS. Thrown here, it reaches the error screen.
    const wsUrl = resolveWsUrl();
    const current = new AbortController();
    running = current;
    // What was said of a start that failed holds no longer.
    store.set('gatewayStatus', 'wait');
    const run = async () => {
      // Begins beside all that is fetched here.
      const crypto = new CryptoWorkerClient();
      const scripts = await loadScripts().catch((error) => {
        crypto.terminate();
        throw error;
      });
      if (current.signal.aborted) return crypto.terminate();
      const [{ startSession, createLives, startEffects }, all] = scripts;
      lives = createLives(all);
      if (!hasEffects) startEffects(app);
      hasEffects = true;
      await startSession(app, { wsUrl, crypto, lives, signal: current.signal });
    };
    run().catch((error: unknown) => {
      if (current.signal.aborted) return;
      current.abort();
      running = null;
      failed(error);
    });
  }

  /** Nothing of the account that was shown may be seen, or written again, by the next. */
  function forgetState(): void {
    // First, since an emptied list would be stored as one whose people have all been deleted.
    store.set('storedStateLoaded', false);
    const { httpBase } = store.get();
    const { avatarEmoji: myAvatar } = services.profileStore.load();
    const kept = { ...emptyMessagingState, httpBase, myAvatar };
    for (const key of Object.keys(kept) as (keyof typeof kept)[]) store.set(key, kept[key]);
    forgetSheets(store);
  }

  return {
    start,
    addServices,

    /** Stores what there is to store and ends the session. The answer starts one again, if one ran. */
    async stop(): Promise<() => void> {
      const ended = running;
      running = null;
      if (!ended) return () => {};
      // Before its scripts are there it has nothing to store.
      if (lives) {
        await lives.leave();
        await services.stateSaver.save();
      }
      ended.abort();
      return start;
    },

    /** Ends the session as it stands: its account is gone, and what is unsaved would come back where another tab has cleared. */
    abandon(): void {
      void lives?.leave();
      services.historyStore.forget();
      services.accountVault.lock();
      running?.abort();
      running = null;
      forgetState();
    },

    forgetState,
  };
}
