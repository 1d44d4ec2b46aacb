/**
 * What the app does each time the gateway lets it in: publish its keys, say who may see it, and send what waited. What friends would
 * answer to a device that is not in use waits until its user touches it.
 */
import { KeepAliveBridge } from '../../device/keepAliveBridge';
import { isNativeShell } from '../../device/nativeBridge';
import { readyWorker } from '../../device/serviceWorker';
import type { ToWorker } from '../../device/workerMessages';
import type { App } from '../../foundation/app';
import { isPersonDid, normalizeDid } from '../../foundation/did';
import { hasJustArrived, isDeviceTransferPending } from '../../foundation/pendingDeviceTransfer';
import { translate } from '../../foundation/translate';
import { maybeOfferPushOptIn } from '../../notifications/pushOffer';
import { watch } from '../effects/watch';
import { publishPresence } from './publishPresence';
import type { Run } from './startSession';

const REPEAT_BUNDLE_EVERY_MS = 2_000;
const MAX_BUNDLE_REPEATS = 12;
const KEY_WARNING_AFTER_MS = 15_000;
/** By then the oldest mail was tried: a receipt sent before could cover what this device cannot read. */
const SPEAK_AFTER_MS = 1_200;

export function createAfterLogin({ store, services }: App, run: Run) {
  const { identity, signal } = run;
  const timers = new Set<ReturnType<typeof setTimeout>>();
  let repeat: ReturnType<typeof setInterval> | undefined;
  let keyWarning: ReturnType<typeof setTimeout> | undefined;
  let isBundleConfirmed = false;

  const later = (ms: number, step: () => void) => {
    const timer = setTimeout(() => {
      timers.delete(timer);
      step();
    }, ms);
    timers.add(timer);
  };

  function confirmBundle() {
    isBundleConfirmed = true;
    clearTimeout(keyWarning);
    store.set('sendError', (now) => (now === translate('sendErr.keyNotReady') ? null : now));
  }

  function warnUnlessConfirmed() {
    clearTimeout(keyWarning);
    if (isBundleConfirmed) return;
    keyWarning = setTimeout(
      () => store.set('sendError', (now) => now ?? translate('sendErr.keyNotReady')),
      KEY_WARNING_AFTER_MS,
    );
  }

  async function publishKeys(): Promise<void> {
    const published = await services.ownKeys.publish();
    if (signal.aborted || published !== 'elsewhere') return;
    clearInterval(repeat);
    confirmBundle();
  }

  /** The gateway's answer ends this, or that another device's keys are there. */
  function repeatBundle() {
    clearInterval(repeat);
    let ticks = 0;
    repeat = setInterval(() => {
      if (++ticks > MAX_BUNDLE_REPEATS) clearInterval(repeat);
      else void publishKeys();
    }, REPEAT_BUNDLE_EVERY_MS);
  }

  /** Somebody has just brought the account here. Also friends whom the gateway's copy names later have to hear of that. */
  let hasArrived = false;
  const tellOfTransfer = () => {
    const { isOurs, isThere } = services.otherDevice;
    // What a closed page left undone goes on by itself, unless the other device is in use again.
    if (isDeviceTransferPending() && (hasArrived || isOurs() || !isThere()))
      void services.sessionRecovery.finishDeviceTransfer();
  };

  /** Whoever hears of this device answers it from then on. */
  function speakToFriends() {
    if (signal.aborted) return;
    tellOfTransfer();
    if (!services.otherDevice.isOurs()) return;
    void services.receipts.send();
    void services.profilePhoto.afterLogin().then(() => {
      // With the newest photo: what comes after a broadcast has to wait. Friends would all leave the other device for it.
      if (!services.otherDevice.isKnown()) return services.peerSignals.broadcastProfile();
    });
  }

  const undo = [
    watch(store, (state) => state.contacts, tellOfTransfer),
    services.otherDevice.onTaken(() => {
      // Where no other device is known, all of it was done at the login.
      const isDone = isBundleConfirmed && !services.otherDevice.isKnown();
      // Not by what the state says of the line: nothing would make up for a touch that was missed.
      if (!store.get().isCryptoLeader || !services.session?.gateway.isReady() || isDone) return;
      services.groupKeys.afterLogin();
      services.outboxSync.scheduleOutboxFlush();
      // What its user has answered on the other device need not be answered here.
      void services.accountCopy.sync();
      void publishKeys().then(() => later(SPEAK_AFTER_MS, speakToFriends));
    }),
  ];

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

  return {
    onAuthOk(): void {
      const { session, quorIdService, profileStore } = services;
      if (!session || signal.aborted) return;
      // As it is now: the user may have changed the name since the first login.
      const { myQuorId, myIdentity } = store.get();
      const nickname = myIdentity?.nickname ?? identity.nickname;
      void quorIdService.publishToGateway(myQuorId, identity.did, nickname, profileStore.load().avatarEmoji);
      services.outboxSync.scheduleOutboxFlush();
      services.shownMedia.retryFailed();
      // The tab with the connection tells the others how it is.
      if (!isNativeShell() && !session.crypto.isLeader) return;
      store.set('gatewayStatus', 'ok');

      hasArrived = hasJustArrived();
      services.otherDevice.loggedIn({ hasArrived });
      services.ownKeys.loggedIn();
      services.groupLogs.afterLogin();
      services.groupKeys.afterLogin();
      warnUnlessConfirmed();
      repeatBundle();
      void publishKeys().then(() => later(SPEAK_AFTER_MS, speakToFriends));
      // What came by push while no page was open.
      void readyWorker().then((worker) => worker?.active?.postMessage({ type: 'DRAIN_INBOX' } satisfies ToWorker));
      services.platformPush.resyncIfGranted().catch(() => undefined);
      KeepAliveBridge.resumeIfEnabled();
      void services.backgroundNotices.checkKeepAliveHealth({ gatewayWsUrl: session.gateway.url, myDid: identity.did });
      services.offlineCatchUp.startWindow((n) => services.toast(translate('network.caughtUp', { n }), 3_600));
      publishPresence(store.get(), session.gateway);
      later(3_000 + Math.floor(Math.random() * 17_000), prefetchBundles);
      later(1_200, () => {
        session.gateway.requestOnlinePeers();
        void services.friendActions.sendWaitingRequests();
      });
    },

    onBundleStored(): void {
      clearInterval(repeat);
      confirmBundle();
      store.set('gatewayStatus', 'ok');
      services.session?.gateway.requestOnlinePeers();
      void services.friendActions.sendWaitingRequests();
      maybeOfferPushOptIn({ store, services }).catch(() => undefined);
    },

    onBundleRejected(): void {
      clearTimeout(keyWarning);
      store.set('gatewayStatus', 'key_fail');
      store.set('sendError', translate('sendErr.keyPublishFail'));
    },

    stop(): void {
      for (const step of undo) step();
      clearInterval(repeat);
      clearTimeout(keyWarning);
      for (const timer of timers) clearTimeout(timer);
    },
  };
}
