/** What the code for groups does while an account is open: when it is opened, after each login, and regularly. */
import type { App } from '../foundation/app';
import { every } from '../foundation/every';
import type { Life } from '../foundation/features';
import { nameStrangers } from './nameStrangers';

const UNSENT_GROUP_KEYS_RETRY_INTERVAL_MS = 15_000;

export function groupsLife(app: App): Life {
  const { groupLogs, groupKeys } = app.services;
  return {
    load: groupLogs.load,
    start: () => [
      groupLogs.start(),
      groupKeys.start(),
      every(UNSENT_GROUP_KEYS_RETRY_INTERVAL_MS, () => void groupKeys.flushSenderKeys().catch(() => undefined)),
      nameStrangers(app),
    ],
    login() {
      groupLogs.afterLogin();
      groupKeys.afterLogin();
    },
  };
}
