/** Asks the user once on each device whether they want notifications. They can change their mind in the Me tab. */
import { readLocal, writeLocal } from '../device/localStore';
import { isNativeShell } from '../device/nativeBridge';
import type { App } from '../foundation/app';
import { openSheet } from '../foundation/sheets';

const ASKED_USER_TO_ENABLE_PUSH_STORAGE_KEY = 'halvex_push_prompt_done';

export const settleOffer = (): boolean => writeLocal(ASKED_USER_TO_ENABLE_PUSH_STORAGE_KEY, 'true');

/** Whether the user has yet to decide about notifications. */
async function isUndecided({ services }: App): Promise<boolean> {
  if (isNativeShell()) return !(await services.platformPush.getStatus()).enabled;
  return Notification.permission === 'default';
}

/** Offers to turn on notifications, unless the user was asked before. Runs each time that the gateway has stored the account's keys. */
export async function maybeOfferPushOptIn(app: App): Promise<void> {
  if (readLocal(ASKED_USER_TO_ENABLE_PUSH_STORAGE_KEY) || !(isNativeShell() || 'Notification' in globalThis)) return;
  if (!(await isUndecided(app))) settleOffer();
  else if (app.services.mayInterrupt()) openSheet(app.store, 'pushOffer', {});
}
