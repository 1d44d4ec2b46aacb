/**
 * Friends with a new phone send a session reset to the device that they heard from last, which may be a former one of this account.
 * Resets that were handled here are noted, because they stay at the gateway for a device that can decrypt them.
 */
import { type LocalName, readLocalJson, removeLocal, writeLocalJson } from '../../device/localStore';
import { readList, readText } from '../../foundation/readers';

const FORMER_RESETS_KEY = 'halvex_other_device_v1:resets' satisfies LocalName;
const MAX_NOTED_SESSION_RESETS = 100;

const load = () => readList(readLocalJson(FORMER_RESETS_KEY), MAX_NOTED_SESSION_RESETS, (id) => readText(id)) ?? [];

export const isHandledReset = (deliveryId: string): boolean => load().includes(deliveryId);
export const noteHandledReset = (deliveryId: string): void =>
  void writeLocalJson(FORMER_RESETS_KEY, [...load(), deliveryId].slice(-MAX_NOTED_SESSION_RESETS));
/**
 * To be called after chats were restored from a backup. The messages that friends lack may be among them, so the resets are handled
 * again after the next login.
 */
export const forgetHandledResets = (): void => removeLocal(FORMER_RESETS_KEY);
