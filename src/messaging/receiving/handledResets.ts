/**
 * A friend with a new phone sends a session reset to the device from which they last heard, which may be a former device of this account.
 * Such a reset stays at the gateway for that device, and arrives here after each login. So this device remembers which ones it has
 * handled.
 */
import { type LocalName, readLocalJson, removeLocal, writeLocalJson } from '../../device/localStore';
import { readList, readText } from '../../foundation/readers';

const HANDLED_ENCRYPTION_SESSION_RESETS_STORAGE_KEY = 'halvex_other_device_v1:resets' satisfies LocalName;
const MAX_ENCRYPTION_SESSION_RESETS_REMEMBERED_TO_IGNORE_DUPLICATES = 100;

const load = () =>
  readList(
    readLocalJson(HANDLED_ENCRYPTION_SESSION_RESETS_STORAGE_KEY),
    MAX_ENCRYPTION_SESSION_RESETS_REMEMBERED_TO_IGNORE_DUPLICATES,
    (id) => readText(id),
  ) ?? [];

export const isHandledReset = (deliveryId: string): boolean => load().includes(deliveryId);
export const noteHandledReset = (deliveryId: string): void =>
  void writeLocalJson(
    HANDLED_ENCRYPTION_SESSION_RESETS_STORAGE_KEY,
    [...load(), deliveryId].slice(-MAX_ENCRYPTION_SESSION_RESETS_REMEMBERED_TO_IGNORE_DUPLICATES),
  );
/**
 * To be called after chats were restored from a backup. They may contain messages that a friend lacks on a new phone. So this device
 * handles the friend's session reset again after the next login, and sends these messages.
 */
export const forgetHandledResets = (): void => removeLocal(HANDLED_ENCRYPTION_SESSION_RESETS_STORAGE_KEY);
