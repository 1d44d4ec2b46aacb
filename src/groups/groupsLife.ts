/** What groups do while an account is open. */
import type { App } from '../foundation/app';
import { every } from '../foundation/every';
import type { Life } from '../foundation/features';
import { nameStrangers } from './nameStrangers';

const SHARE_EVERY_MS = 15_000;

export function groupsLife(app: App): Life {
  const { store, services } = app;
  const { groupLogs, groupKeys, otherDevice } = services;

  /** What had to wait while another device was in use. */
  function whenTaken() {
    if (store.get().isCryptoLeader && services.session?.gateway.isReady() && otherDevice.isKnown())
      groupKeys.afterLogin();
  }

  return {
    load: groupLogs.load,
    start: () => [
      groupLogs.start(),
      groupKeys.start(),
      otherDevice.onTaken(whenTaken),
      every(SHARE_EVERY_MS, () => void groupKeys.flushSenderKeys().catch(() => undefined)),
      nameStrangers(app),
    ],
    login() {
      groupLogs.afterLogin();
      groupKeys.afterLogin();
    },
  };
}
