/**
 * Notes that the account has moved here from another device. Friends still use their encryption sessions with the former device, so this
 * device has to begin a new session with each of them. The note stays until all friends were told, even if the page is closed meanwhile.
 */
import { readLocal, readLocalJson, removeLocal, writeLocal, writeLocalJson } from '../device/localStore';
import type { LocalKey } from '../device/persistedNames';
import { readDid, readList } from './readers';
import type { Did } from './records';

/**
 * The entry in local storage that says that the account has moved to this device. Its value is "1" before the first login, and then the
 * list of friends who were told about this device.
 */
export const PENDING_DEVICE_TRANSFER_KEY: LocalKey = 'halvex_pending_device_transfer';

export const markPendingDeviceTransfer = (): void => void writeLocal(PENDING_DEVICE_TRANSFER_KEY, '1');
export const isDeviceTransferPending = (): boolean => readLocal(PENDING_DEVICE_TRANSFER_KEY) !== null;

/** The friends who were told that the account has moved to this device. */
export const readToldFriends = (): readonly Did[] =>
  readList(readLocalJson(PENDING_DEVICE_TRANSFER_KEY), Infinity, readDid) ?? [];
export const noteToldFriend = (did: Did): void =>
  void (isDeviceTransferPending() && writeLocalJson(PENDING_DEVICE_TRANSFER_KEY, [...readToldFriends(), did]));
/** Whether this device still has to load the account's list of friends from the gateway. */
export const isContactListDue = (): boolean => readLocal('halvex_vault_contacts_due_v1') !== null;
export function endDeviceTransfer(): void {
  if (!isContactListDue()) removeLocal(PENDING_DEVICE_TRANSFER_KEY);
}

/**
 * True for the first login after the account has moved here, and then never again. The user is certainly using this device at that moment,
 * and not the former one.
 */
export function hasJustArrived(): boolean {
  const isFirst = readLocal(PENDING_DEVICE_TRANSFER_KEY) === '1';
  if (isFirst) writeLocalJson(PENDING_DEVICE_TRANSFER_KEY, []);
  return isFirst;
}
