/**
 * The account came from another device, with whose sessions its friends still write: each of them has to begin a new one with this
 * device. It stays said until the last of them has heard, however often the page is closed meanwhile.
 */
import { readLocal, readLocalJson, removeLocal, writeLocal, writeLocalJson } from '../device/localStore';
import type { LocalKey } from '../device/persistedNames';
import { readDid, readList } from './readers';
import type { Did } from './records';

/** "1" before the first login, then the list of those who have heard. */
export const PENDING_DEVICE_TRANSFER_KEY: LocalKey = 'halvex_pending_device_transfer';

export const markPendingDeviceTransfer = (): void => void writeLocal(PENDING_DEVICE_TRANSFER_KEY, '1');
export const isDeviceTransferPending = (): boolean => readLocal(PENDING_DEVICE_TRANSFER_KEY) !== null;

/** Who has heard of this device. */
export const readTold = (): readonly Did[] =>
  readList(readLocalJson(PENDING_DEVICE_TRANSFER_KEY), Infinity, readDid) ?? [];
export const noteTold = (did: Did): void =>
  void (isDeviceTransferPending() && writeLocalJson(PENDING_DEVICE_TRANSFER_KEY, [...readTold(), did]));
/** The gateway may know friends, and a newer name of the user, that this device has yet to fetch. */
export const arePeopleDue = (): boolean => readLocal('halvex_vault_contacts_due_v1') !== null;
export function endDeviceTransfer(): void {
  if (!arePeopleDue()) removeLocal(PENDING_DEVICE_TRANSFER_KEY);
}

/** True once after the account has come: whoever brought it here has this device in hand. */
export function hasJustArrived(): boolean {
  const isFirst = readLocal(PENDING_DEVICE_TRANSFER_KEY) === '1';
  if (isFirst) writeLocalJson(PENDING_DEVICE_TRANSFER_KEY, []);
  return isFirst;
}
