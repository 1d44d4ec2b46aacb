/**
 * Friends with a new phone say so to the device that they heard last, which may be a former one of this account. These letters are noted
 * here, since they stay at the gateway for a device that can read them.
 */
import { type LocalName, readLocalJson, removeLocal, writeLocalJson } from '../../device/localStore';
import { readList, readText } from '../../foundation/readers';

const KEY = 'halvex_other_device_v1:resets' satisfies LocalName;
const MOST = 100;

const load = () => readList(readLocalJson(KEY), MOST, (id) => readText(id)) ?? [];

export const isFormerReset = (deliveryId: string): boolean => load().includes(deliveryId);
export const noteFormerReset = (deliveryId: string): void =>
  void writeLocalJson(KEY, [...load(), deliveryId].slice(-MOST));
/** Chats have come from a backup, and what friends lack may stand there: the gateway brings the letters with the next login. */
export const forgetFormerResets = (): void => removeLocal(KEY);
