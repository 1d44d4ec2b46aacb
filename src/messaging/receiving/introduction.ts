/**
 * Tells others about this device after each login: the gateway gets its keys, and friends get receipts and the profile. If another
 * device may be in use, this waits until the user touches this one, because friends would write to this device from then on.
 */
import type { App } from '../../foundation/app';
import type { Life } from '../../foundation/features';
import { hasJustArrived, isDeviceTransferPending } from '../../foundation/pendingDeviceTransfer';
import { translate } from '../../foundation/translate';
import { watch } from '../../foundation/watch';
import { onWindowEvent } from '../../foundation/windowEvents';

const KEY_PUBLISH_RETRY_MS = 2_000;
const MAX_KEY_PUBLISH_RETRIES = 12;
const UNPUBLISHED_KEYS_WARNING_MS = 15_000;
/** Gives the oldest deliveries time to be decrypted: an earlier receipt could cover a message that this device cannot read. */
const CONTACT_FRIENDS_DELAY_MS = 1_200;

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
    }, CONTACT_FRIENDS_DELAY_MS);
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
      UNPUBLISHED_KEYS_WARNING_MS,
    );
  }

  async function publishKeys(): Promise<void> {
    const published = await ownKeys.publish();
    if (isOver || published !== 'elsewhere') return;
    clearInterval(repeat);
    confirmBundle();
  }

  /** Sends the keys again until the gateway confirms them, or turns out to have those of another device. */
  function repeatBundle() {
    clearInterval(repeat);
    let ticks = 0;
    repeat = setInterval(() => {
      if (++ticks > MAX_KEY_PUBLISH_RETRIES) clearInterval(repeat);
      else void publishKeys();
    }, KEY_PUBLISH_RETRY_MS);
  }

  /** The user has just brought the account to this device. Friends who are found later in the account copy are told, too. */
  let hasArrived = false;
  const tellOfTransfer = () => {
    // After a reload, this continues without a touch of the user, unless the other device is connected.
    if (isDeviceTransferPending() && (hasArrived || otherDevice.mayActForAccount() || !otherDevice.isOnline()))
      void services.sessionRecovery.finishDeviceTransfer();
  };

  /** Sends what makes friends write to this device from now on. */
  function contactFriends() {
    tellOfTransfer();
    if (!otherDevice.mayActForAccount()) return;
    void services.receipts.send();
    // Fetches the user's newest name and photo before friends get them, because a correction would have to wait for minutes.
    void services.profilePhoto.afterLogin().then(services.accountCopy.latest).then(tellProfile);
  }

  function tellProfile() {
    // Not if another device is known, because all friends would write to this one instead.
    if (otherDevice.mayActForAccount() && !otherDevice.isKnown()) void services.peerSignals.broadcastProfile();
  }

  function whenTaken() {
    // If no other device is known, the keys were published at the login already.
    const isDone = isBundleConfirmed && !otherDevice.isKnown();
    // Asks the gateway client instead of the state, which may lag behind: a touch that is missed here is not repeated.
    if (!store.get().isCryptoLeader || !services.session?.gateway.isReady() || isDone) return;
    services.outboxSync.scheduleOutboxFlush();
    // Fetches friend requests that the user has answered on the other device, so that this one does not ask again.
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
        // Fetches friends, blocks and mutes that the user has changed on the other device meanwhile.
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
