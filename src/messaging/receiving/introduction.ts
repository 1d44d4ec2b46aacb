/**
 * Tells others about this device after each login: the gateway gets its keys, and friends get receipts and the profile. If the account
 * has another device, which may be in use, all of this waits until the user touches this one, because friends would write to this device
 * from then on.
 */
import type { App } from '../../foundation/app';
import type { Life } from '../../foundation/features';
import { hasJustArrived, isDeviceTransferPending } from '../../foundation/pendingDeviceTransfer';
import { translate } from '../../foundation/translate';
import { watch } from '../../foundation/watch';
import { onWindowEvent } from '../../foundation/windowEvents';

const PUBLISH_OWN_PUBLIC_KEYS_RETRY_INTERVAL_MS = 2_000;
const MAX_PUBLISH_OWN_PUBLIC_KEYS_RETRIES = 12;
const WARN_ABOUT_UNPUBLISHED_PUBLIC_KEYS_AFTER_MS = 15_000;
/**
 * After a login, receipts and the profile wait this long, until the oldest deliveries were decrypted. Otherwise a receipt could cover a
 * message that this device turns out to be unable to read.
 */
const DECRYPT_DELIVERIES_BEFORE_SENDING_RECEIPTS_AFTER_LOGIN_FOR_MS = 1_200;

export function createIntroduction({ store, services }: App): Life {
  const { otherDevice, ownKeys } = services;
  const timers = new Set<ReturnType<typeof setTimeout>>();
  let repeat: ReturnType<typeof setInterval> | undefined;
  let keyWarning: ReturnType<typeof setTimeout> | undefined;
  let isBundleConfirmed = false;
  let isOver = false;

  function contactFriendsSoon() {
    if (isOver) return;
    const timer = setTimeout(() => {
      timers.delete(timer);
      contactFriends();
    }, DECRYPT_DELIVERIES_BEFORE_SENDING_RECEIPTS_AFTER_LOGIN_FOR_MS);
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
      WARN_ABOUT_UNPUBLISHED_PUBLIC_KEYS_AFTER_MS,
    );
  }

  async function publishKeys(): Promise<void> {
    const published = await ownKeys.publish();
    if (isOver || published !== 'elsewhere') return;
    clearInterval(repeat);
    confirmBundle();
  }

  /**
   * Publishes this device's public keys again until the gateway confirms them. Also stops if the gateway turns out to have the keys of
   * another device, which have to stay.
   */
  function repeatBundle() {
    clearInterval(repeat);
    let ticks = 0;
    repeat = setInterval(() => {
      if (++ticks > MAX_PUBLISH_OWN_PUBLIC_KEYS_RETRIES) clearInterval(repeat);
      else void publishKeys();
    }, PUBLISH_OWN_PUBLIC_KEYS_RETRY_INTERVAL_MS);
  }

  /** Whether the user has just moved the account to this device. If so, friends are told of this device even before the user touches it. */
  let hasArrived = false;
  const tellOfTransfer = () => {
    // After a reload, the app goes on telling friends about this device, even if the user has not touched it yet, unless another device is
    // connected.
    if (isDeviceTransferPending() && (hasArrived || otherDevice.mayActForAccount() || !otherDevice.isOnline()))
      void services.sessionRecovery.finishDeviceTransfer();
  };

  /** Sends receipts and the profile to friends, whose apps will write to this device from then on. */
  function contactFriends() {
    tellOfTransfer();
    if (!otherDevice.mayActForAccount()) return;
    void services.receipts.send();
    // First fetch the user's newest name and photo from the account's copy at the gateway: friends who were sent old ones would get the
    // correction only minutes later.
    void services.profilePhoto.afterLogin().then(services.accountCopy.latest).then(tellProfile);
  }

  function tellProfile() {
    // Do not send the profile to all friends if the account has another device, because all of them would then write to this device
    // instead.
    if (otherDevice.mayActForAccount() && !otherDevice.isKnown()) void services.peerSignals.broadcastProfile();
  }

  function whenTaken() {
    // If no other device is known, this device has already published its public keys right after the login, so there is nothing left to do.
    const isDone = isBundleConfirmed && !otherDevice.isKnown();
    // Ask the gateway client whether there is a connection. The app's state may be a moment behind, and this function is not called again
    // if it stops here by mistake.
    if (!store.get().isCryptoLeader || !services.session?.gateway.isReady() || isDone) return;
    services.outboxSync.scheduleOutboxFlush();
    // Fetch the friend requests that the user has answered on the other device, so that this device does not ask about them again.
    void services.accountCopy.sync();
    void publishKeys().then(contactFriendsSoon);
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
        services.presenceGuard.stop,
        otherDevice.start(),
        services.deliveryQueue.start(),
        otherDevice.onTaken(whenTaken),
        // Fetch what the user may have changed on the other device while they did not use this one: friends, blocked people and muted
        // chats.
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
      services.undecryptedEnvelopes.beginAnew();
      warnUnlessConfirmed();
      repeatBundle();
      void publishKeys().then(contactFriendsSoon);
    },
  };
}
