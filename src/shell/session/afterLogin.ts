/** What the app does after each login, besides the steps of the features. */
import { readLocal } from '../../device/localStore';
import { isNativeShell } from '../../device/nativeBridge';
import { readyWorker } from '../../device/serviceWorker';
import type { ToWorker } from '../../device/workerMessages';
import type { App } from '../../foundation/app';
import { isPersonDid, normalizeDid } from '../../foundation/did';
import { translate } from '../../foundation/translate';
import { CONTACT_LIST_DUE_KEY } from '../../vault/signIn';
import { ownQuorId } from './ownQuorId';
import { publishPresence } from './publishPresence';
import type { Run } from './run';

const ASK_WHO_IS_ONLINE_AFTER_LOGIN_MS = 1_200;

export function createAfterLogin({ store, services }: App, { signal, identity, lives }: Run) {
  const timers = new Set<ReturnType<typeof setTimeout>>();

  const later = (ms: number, step: () => void) => {
    const timer = setTimeout(() => {
      timers.delete(timer);
      step();
    }, ms);
    timers.add(timer);
  };

  /**
   * Loads the keys of all people in the contact list in advance, so that the first message to each of them does not have to wait for the
   * keys.
   */
  function prefetchBundles() {
    const { session } = services;
    if (document.hidden || !session?.crypto.isLeader) return;
    const { contacts } = store.get();
    const dids = contacts
      .filter((one) => !one.isAi && !one.isGroup && isPersonDid(one.did))
      .map((one) => normalizeDid(one.did));
    if (dids.length) session.crypto.prefetchBundles(dids).catch(() => undefined);
  }

  /**
   * Another device may have changed who may see that the user is online. So get the latest copy of the account before telling the gateway.
   */
  async function showPresence() {
    if (services.otherDevice.isKnown() || readLocal(CONTACT_LIST_DUE_KEY)) await services.accountCopy.latest();
    if (services.session && !signal.aborted) publishPresence(store.get(), services.session.gateway);
  }

  return {
    onAuthOk(): void {
      const { session, quorIdService, profileStore } = services;
      if (!session || signal.aborted) return;
      // Read the nickname from the store, because the user may have changed it since the session started.
      const { myQuorId, myIdentity } = store.get();
      const nickname = myIdentity?.nickname ?? identity.nickname;
      const { avatarEmoji } = profileStore.load();
      // Try to register the chosen handle again. If another account had it, it may be free by now. If it is still taken, the user is asked
      // for another one.
      const quorId = myQuorId || ownQuorId(services, identity.did);
      void quorIdService.publishToGateway(quorId, identity.did, nickname, avatarEmoji).then((isOurs) => {
        if (isOurs && !signal.aborted) store.set('myQuorId', (shown) => shown || quorId);
      });
      services.outboxSync.scheduleOutboxFlush();
      services.shownMedia.retryFailed();
      // The following steps need the connection, which only the leading tab has.
      if (!isNativeShell() && !session.crypto.isLeader) return;
      store.set('gatewayStatus', 'ok');
      lives.login();
      // Ask the service worker for what came by push while no page was open.
      void readyWorker().then((worker) => worker?.active?.postMessage({ type: 'DRAIN_INBOX' } satisfies ToWorker));
      services.offlineCatchUp.startWindow((n) => services.toast(translate('network.caughtUp', { n }), 3_600));
      void showPresence();
      later(3_000 + Math.floor(Math.random() * 17_000), prefetchBundles);
      later(ASK_WHO_IS_ONLINE_AFTER_LOGIN_MS, () => session.gateway.requestOnlinePeers());
    },

    stop(): void {
      for (const timer of timers) clearTimeout(timer);
    },
  };
}
