/** What the shell does each time the gateway lets it in. Features do their part in `login`. */
import { readLocal } from '../../device/localStore';
import { isNativeShell } from '../../device/nativeBridge';
import { readyWorker } from '../../device/serviceWorker';
import type { ToWorker } from '../../device/workerMessages';
import type { App } from '../../foundation/app';
import { isPersonDid, normalizeDid } from '../../foundation/did';
import { translate } from '../../foundation/translate';
import { PEOPLE_DUE_KEY } from '../../vault/signIn';
import { ownQuorId } from './ownQuorId';
import { publishPresence } from './publishPresence';
import type { Run } from './run';

const LOOK_FOR_PEERS_AFTER_MS = 1_200;

export function createAfterLogin({ store, services }: App, { signal, identity, lives }: Run) {
  const timers = new Set<ReturnType<typeof setTimeout>>();

  const later = (ms: number, step: () => void) => {
    const timer = setTimeout(() => {
      timers.delete(timer);
      step();
    }, ms);
    timers.add(timer);
  };

  /** So that the first message to each friend leaves at once. Spread over time, since they may be many. */
  function prefetchBundles() {
    const { session } = services;
    if (document.hidden || !session?.crypto.isLeader) return;
    const { contacts } = store.get();
    const dids = contacts
      .filter((one) => !one.isAi && !one.isGroup && isPersonDid(one.did))
      .map((one) => normalizeDid(one.did));
    if (dids.length) session.crypto.prefetchBundles(dids).catch(() => undefined);
  }

  /** The user may have hidden themselves on another device since: that comes with the account's copy, and is waited for. */
  async function showPresence() {
    if (services.otherDevice.isKnown() || readLocal(PEOPLE_DUE_KEY)) await services.accountCopy.latest();
    if (services.session && !signal.aborted) publishPresence(store.get(), services.session.gateway);
  }

  return {
    onAuthOk(): void {
      const { session, quorIdService, profileStore } = services;
      if (!session || signal.aborted) return;
      // As it is now: the user may have changed the name since the first login.
      const { myQuorId, myIdentity } = store.get();
      const nickname = myIdentity?.nickname ?? identity.nickname;
      const { avatarEmoji } = profileStore.load();
      // One that somebody else had may be free by now. Otherwise the user is asked for another.
      const quorId = myQuorId || ownQuorId(services, identity.did);
      void quorIdService.publishToGateway(quorId, identity.did, nickname, avatarEmoji).then((isOurs) => {
        if (isOurs && !signal.aborted) store.set('myQuorId', (shown) => shown || quorId);
      });
      services.outboxSync.scheduleOutboxFlush();
      services.shownMedia.retryFailed();
      // The tab with the connection tells the others how it is.
      if (!isNativeShell() && !session.crypto.isLeader) return;
      store.set('gatewayStatus', 'ok');
      lives.login();
      // What came by push while no page was open.
      void readyWorker().then((worker) => worker?.active?.postMessage({ type: 'DRAIN_INBOX' } satisfies ToWorker));
      services.offlineCatchUp.startWindow((n) => services.toast(translate('network.caughtUp', { n }), 3_600));
      void showPresence();
      later(3_000 + Math.floor(Math.random() * 17_000), prefetchBundles);
      later(LOOK_FOR_PEERS_AFTER_MS, () => session.gateway.requestOnlinePeers());
    },

    stop(): void {
      for (const timer of timers) clearTimeout(timer);
    },
  };
}
