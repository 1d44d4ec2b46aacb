/** The user is asked once on this device whether they want notifications, and can change their mind in the Me tab. */
import { readLocal, writeLocal } from '../device/localStore';
import { isNativeShell } from '../device/nativeBridge';
import type { App } from '../foundation/app';
import { openSheet } from '../foundation/sheets';

const DONE_KEY = 'halvex_push_prompt_done';

export const settleOffer = (): boolean => writeLocal(DONE_KEY, 'true');

/** Whether there is still anything to ask. */
async function isOpenQuestion({ services }: App): Promise<boolean> {
  if (isNativeShell()) return !(await services.platformPush.getStatus()).enabled;
  return Notification.permission === 'default';
}

/** Each time that the gateway has this account's keys. */
export async function maybeOfferPushOptIn(app: App): Promise<void> {
  if (readLocal(DONE_KEY) || !(isNativeShell() || 'Notification' in globalThis)) return;
  if (!(await isOpenQuestion(app))) settleOffer();
  else if (app.services.mayInterrupt()) openSheet(app.store, 'pushOffer', {});
}
