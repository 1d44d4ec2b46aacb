/**
 * Makes this device known after each login: its keys to the gateway, and to friends what waited for them. What friends would answer to
 * a device that is not in use waits until its user touches it.
 */
import type { App } from '../../foundation/app';
import type { Life } from '../../foundation/features';
import { hasJustArrived, isDeviceTransferPending } from '../../foundation/pendingDeviceTransfer';
import { translate } from '../../foundation/translate';
import { watch } from '../../foundation/watch';
import { onWindowEvent } from '../../foundation/windowEvents';

const REPEAT_BUNDLE_EVERY_MS = 2_000;
const MAX_BUNDLE_REPEATS = 12;
const KEY_WARNING_AFTER_MS = 15_000;
/** By then the oldest mail was tried: a receipt sent before could cover what this device cannot read. */
const SPEAK_AFTER_MS = 1_200;

export function createIntroduction({ store, services }: App): Life {
  const { otherDevice, ownKeys } = services;
  const timers = new Set<ReturnType<typeof setTimeout>>();
  let repeat: ReturnType<typeof setInterval> | undefined;
  let keyWarning: ReturnType<typeof setTimeout> | undefined;
  let isBundleConfirmed = false;
  let isOver = false;

  function speakSoon() {
    if (isOver) return;
    const timer = setTimeout(() => {
      timers.delete(timer);
      speakToFriends();
    }, SPEAK_AFTER_MS);
    timers.add(timer);
  }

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
    const published = await ownKeys.publish();
    if (isOver || published !== 'elsewhere') return;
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
    // What a closed page left undone goes on by itself, unless the other device is in use again.
    if (isDeviceTransferPending() && (hasArrived || otherDevice.isOurs() || !otherDevice.isThere()))
      void services.sessionRecovery.finishDeviceTransfer();
  };

  /** Whoever hears of this device answers it from then on. */
  function speakToFriends() {
    tellOfTransfer();
    if (!otherDevice.isOurs()) return;
    void services.receipts.send();
    // With the newest name and photo: what comes after a broadcast has to wait.
    void services.profilePhoto.afterLogin().then(services.accountCopy.latest).then(tellProfile);
  }

  function tellProfile() {
    // Friends would all leave the other device for it.
    if (otherDevice.isOurs() && !otherDevice.isKnown()) void services.peerSignals.broadcastProfile();
  }

  function whenTaken() {
    // Where no other device is known, all of it was done at the login.
    const isDone = isBundleConfirmed && !otherDevice.isKnown();
    // Not by what the state says of the line: nothing would make up for a touch that was missed.
    if (!store.get().isCryptoLeader || !services.session?.gateway.isReady() || isDone) return;
    services.outboxSync.scheduleOutboxFlush();
    // What its user has answered on the other device need not be answered here.
    void services.accountCopy.sync();
    void publishKeys().then(speakSoon);
  }

  return {
    start() {
      const { gateway } = services.session!;
      gateway.onDevices(otherDevice.heard);
      gateway.onBundleStored(() => {
        clearInterval(repeat);
        confirmBundle();
        store.set('gatewayStatus', 'ok');
        gateway.requestOnlinePeers();
        ownKeys.stored();
      });
      gateway.onBundleRejected(() => {
        clearTimeout(keyWarning);
        store.set('gatewayStatus', 'key_fail');
        store.set('sendError', translate('sendErr.keyPublishFail'));
      });
      return [
        services.discretion.stop,
        otherDevice.start(),
        services.mailLanes.start(),
        otherDevice.onTaken(whenTaken),
        // Whom they have befriended, blocked or muted on the other one meanwhile.
        otherDevice.onReturn(() => void (store.get().isCryptoLeader && services.accountCopy.sync())),
        watch(store, (state) => state.contacts, tellOfTransfer),
        onWindowEvent('halvex:people:arrived', tellProfile),
        () => {
          isOver = true;
          clearInterval(repeat);
          clearTimeout(keyWarning);
          for (const timer of timers) clearTimeout(timer);
        },
      ];
    },

    login() {
      hasArrived = hasJustArrived();
      otherDevice.loggedIn({ hasArrived });
      ownKeys.loggedIn();
      services.receipts.loggedIn();
      services.unreadMail.beginAnew();
      warnUnlessConfirmed();
      repeatBundle();
      void publishKeys().then(speakSoon);
    },
  };
}
