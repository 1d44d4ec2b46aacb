/** Notes whether the disk is full, so that screens can say so. Once there is space again, fetches the messages that wait at the gateway. */

import { onSettingRefused } from '../../device/deviceSetting';
import { keepDiskReserve, onDiskFull } from '../../device/diskReserve';
import type { App } from '../../foundation/app';
import { translate } from '../../foundation/translate';

const CHECK_IF_USERS_DEVICE_IS_STILL_FULL_INTERVAL_MS = 5_000;

export function followDisk({ store, services }: App): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let hasEnded = false;

  function refused() {
    clearTimeout(timer);
    timer = setTimeout(look, CHECK_IF_USERS_DEVICE_IS_STILL_FULL_INTERVAL_MS);
    store.set('isDiskFull', true);
  }

  async function look() {
    const hasRoom = await keepDiskReserve();
    if (hasEnded) return;
    if (!hasRoom) return refused();
    const { isDiskFull, isCryptoLeader } = store.get();
    store.set('isDiskFull', false);
    // Connect to the gateway again: after a login, it sends the messages again that this device could not store.
    if (isDiskFull && isCryptoLeader) services.session?.gateway.forceReconnect();
  }

  const stops = [onDiskFull(refused), onSettingRefused(() => services.toast(translate('common.holdsForNow')))];
  void look();
  return () => {
    hasEnded = true;
    clearTimeout(timer);
    for (const stop of stops) stop();
  };
}
