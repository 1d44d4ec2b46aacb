/**
 * Starts the session of the opened account, and ends it. If the start fails, the app asks for the password when this can help. Otherwise
 * the splash shows the reason.
 */
import { codeOf } from '../../crypto/CryptoError';
import { CryptoWorkerClient } from '../../crypto/CryptoWorkerClient';
import type { App } from '../../foundation/app';
import { ErrorForUser } from '../../foundation/ErrorForUser';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import { resolveWsUrl } from '../../foundation/origin';
import { closeAccountSheets } from '../../foundation/sheets';
import { emptyMessagingState } from '../../messaging/state';
import { addLives, addSessionServices, features } from '../features';
import type { Lives } from './lives';

/** The scripts that run while an account is open. They are loaded on demand. */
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

  /** Makes the services that features only offer with an open account, and adds them to `services`. */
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
    // `resolveWsUrl` throws if the gateway's address does not use TLS. Call it before the asynchronous part of the start, because only then
    // the page shows its error screen.
    const wsUrl = resolveWsUrl();
    const current = new AbortController();
    running = current;
    // Show that the app is connecting, and no longer that an earlier start has failed.
    store.set('gatewayStatus', 'wait');
    const run = async () => {
      // Create the crypto worker first, so that it starts while the scripts are loading.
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

  /** Clears everything about the former account, so that it is neither shown nor stored with the next account. */
  function forgetState(): void {
    // While `storedStateLoaded` is false, the app stores nothing, so set it first. Otherwise the emptied list of contacts would be stored,
    // as if the user had deleted everybody.
    store.set('storedStateLoaded', false);
    const { httpBase } = store.get();
    const { avatarEmoji: myAvatar } = services.profileStore.load();
    const kept = { ...emptyMessagingState, httpBase, myAvatar };
    for (const key of Object.keys(kept) as (keyof typeof kept)[]) store.set(key, kept[key]);
    closeAccountSheets(store);
  }

  return {
    start,
    addServices,

    /** Stores all changes and ends the session. Returns a function that starts it again, if there was one. */
    async stop(): Promise<() => void> {
      const ended = running;
      running = null;
      if (!ended) return () => {};
      // If the scripts for an open account are not loaded yet, there is nothing to store.
      if (lives) {
        await lives.leave();
        await services.stateSaver.save();
      }
      ended.abort();
      return start;
    },

    /** Ends the session without saving, because another tab has removed the account. Saving would bring its data back. */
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
