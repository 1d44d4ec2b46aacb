/**
 * Starts the session of an opened account. The steps run in order, and stop if `signal` was aborted while one of them waited. When the
 * session ends, they are undone in reverse order.
 */
import type { CryptoWorkerClient } from '../../crypto/CryptoWorkerClient';
import { deviceSettings } from '../../device/deviceSettings';
import { isNativeShell } from '../../device/nativeBridge';
import { StorageQuota } from '../../device/storageQuota';
import type { App } from '../../foundation/app';
import { clearBootReloadFlag } from '../../foundation/bootReloadGuard';
import { every } from '../../foundation/every';
import { onHttpBaseChange, resolveHttpBase } from '../../foundation/origin';
import { watch } from '../../foundation/watch';
import { dispatchWindowEvent } from '../../foundation/windowEvents';
import { GatewayClient } from '../../gateway/GatewayClient';
import { clearTabStorage } from '../../vault/clearAccount';
import { selectIsLocked } from '../state/selectIsLocked';
import { checkLeadingTab } from './checkLeadingTab';
import { followGateway } from './followGateway';
import { leadInFocusedTab } from './leadInFocusedTab';
import { loadStoredState } from './loadStoredState';
import { followOpeningLink, readOpeningLink } from './openingLink';
import { ownQuorId } from './ownQuorId';
import { resumeOnReturn } from './resumeOnReturn';
import type { Run } from './run';

export { createLives } from './lives';

const CHECK_IF_LEADING_TAB_RESPONDS_INTERVAL_MS = 15_000;

/** What `startSession` needs. The crypto worker (`crypto`) is running already, and is terminated when the session ends. */
type Start = Pick<Run, 'signal' | 'lives'> & { wsUrl: string; crypto: CryptoWorkerClient };

export async function startSession(app: App, { wsUrl, crypto, signal, lives }: Start): Promise<void> {
  const { store, services } = app;
  /** Functions that undo what this function has started. When the session ends, they run in reverse order. */
  const undo = [() => crypto.terminate()];
  signal.addEventListener('abort', () => {
    services.session = null;
    for (const step of undo.reverse()) step();
  });

  void StorageQuota.requestPersistence();
  const link = readOpeningLink(location.href);
  if (link) store.set('openingLink', link);
  const httpBase = resolveHttpBase();
  store.set('httpBase', httpBase);
  // Do not log the page's address: an invite link holds a secret, and people paste logs in public.
  console.info('[Halvex] gateway boot', { httpBase, wsUrl, native: isNativeShell() });

  undo.push(deviceSettings.locale.subscribe((locale) => void crypto.setUiLocale(locale).catch(() => undefined)));
  undo.push(
    onHttpBaseChange((base) => {
      store.set('httpBase', base);
      void crypto.setHttpBase(base).catch(() => undefined);
    }),
  );
  // Another tab has removed the account. Stop without saving, and start again once its data is gone.
  undo.push(
    crypto.onAccountEnded((gone) => {
      services.sessionRunner.abandon();
      void gone.then(() => {
        clearTabStorage();
        dispatchWindowEvent('halvex:account:ended');
      });
    }),
  );
  const account = await openAccount(app, crypto, httpBase);
  if (signal.aborted) return;
  clearBootReloadFlag();
  const { identity } = account;
  if (account.spkRotated) console.info('[Halvex] Signed PreKey rotated; will republish on AUTH_OK');
  const quorId = ownQuorId(services, identity.did);
  services.quorIdService.registerQuorId(
    quorId,
    identity.did,
    identity.nickname,
    services.profileStore.load().avatarEmoji,
  );
  const run: Run = { signal, identity, lives };

  // Listen to other tabs before loading, so that what they receive and write meanwhile joins the stored state.
  store.set('isCryptoLeader', crypto.isLeader);
  undo.push(services.stateSaver.start());
  undo.push(services.otherTabs.start());
  undo.push(services.unread.start());
  undo.push(services.incoming.start());
  await loadStoredState(app, run, () => {
    store.set('myQuorId', services.quorIdService.isTaken(quorId) ? '' : quorId);
    store.set('myIdentity', identity);
    store.set('myAvatarPhoto', services.profileStore.load().avatarRef ?? null);
  });
  if (signal.aborted) return;
  store.set('isCryptoLeader', crypto.isLeader);

  const gateway = new GatewayClient(wsUrl);
  undo.push(() => gateway.dispose());
  const leads = (isLeader: boolean) => isNativeShell() || isLeader;
  // Ask again whether this tab leads, because that may have changed while the state was loading.
  if (leads(crypto.isLeader)) gateway.enableLeaderProxy();
  else gateway.enableFollowerProxy();
  gateway.setAuthSigner(crypto.signAuth);
  services.session = { crypto, gateway, identity };
  undo.push(lives.end);
  lives.start();
  if (signal.aborted) return;
  lives.lead(leads(crypto.isLeader));
  undo.push(
    crypto.onLeadershipChange((isLeader) => {
      store.set('isCryptoLeader', leads(isLeader));
      lives.lead(leads(isLeader));
      if (leads(isLeader)) gateway.promoteToLeader();
      else gateway.demoteToFollower();
    }),
  );

  services.threads.openWanted();
  undo.push(followGateway(app, run));
  gateway.connect();
  undo.push(resumeOnReturn(app));
  undo.push(leadInFocusedTab(app));
  undo.push(every(CHECK_IF_LEADING_TAB_RESPONDS_INTERVAL_MS, () => checkLeadingTab(app)));
  undo.push(
    watch(
      store,
      (state) => (selectIsLocked(state) ? null : state.openingLink),
      (link) => {
        if (!link) return;
        store.set('openingLink', null);
        followOpeningLink(app, link);
      },
    ),
  );
}

/**
 * Opens the account in the crypto worker. Uses the account's seed if the user has unlocked it with the password, or else the keys that are
 * stored on this device.
 */
async function openAccount({ services }: App, crypto: CryptoWorkerClient, httpBase: string) {
  const { accountVault, profileStore } = services;
  const vault = accountVault.getUnlockedData();
  const profile = profileStore.load();
  const account = await crypto.init(httpBase, vault?.nickname || profile?.nickname, vault?.quorSeedHex, {
    requireStored: !vault?.quorSeedHex && accountVault.hasVault(),
  });
  const nickname = profile?.nickname || account.identity.nickname;
  return { ...account, identity: { ...account.identity, nickname } };
}
