/**
 * The format of the transfer file, which moves an account. Also recognises files that contain only the key of an account or only its chat
 * history.
 */
import { didShortCode } from '../../foundation/did';
import { type Fields, readFields } from '../../foundation/readers';
import type { Did } from '../../foundation/records';

/** The value of the field `kind`, by which the app recognises a transfer file. */
export const DEVICE_PACK_KIND = 'device_pack';
export const DEVICE_PACK_VERSION = 1;

/** The transfer file, with its fields in this order. `account` and `history` are encrypted with the same password. */
export type DevicePack = {
  kind: typeof DEVICE_PACK_KIND;
  version: typeof DEVICE_PACK_VERSION;
  did: Did;
  nickname: string;
  created_at: number;
  account: unknown;
  history: unknown;
};

const isObject = (value: unknown) => typeof value === 'object' && value !== null;

export const isDevicePack = (value: unknown): value is Fields & Pick<DevicePack, 'account' | 'history'> => {
  const { kind, version, account, history } = readFields(value) ?? {};
  return kind === DEVICE_PACK_KIND && Number(version) === DEVICE_PACK_VERSION && isObject(account) && isObject(history);
};

/** Whether a file contains only the key of an account, without friends. */
export const isAccountExport = (value: unknown): boolean => {
  const { kind, ciphertext } = readFields(value) ?? {};
  return kind === 'account' && typeof ciphertext === 'string';
};

/** Whether a file is a backup of the chat history, without the account. */
export const isLegacyHistoryBackup = (value: unknown): boolean => {
  const fields = readFields(value);
  return (
    fields !== null &&
    !fields.kind &&
    typeof fields.ciphertext === 'string' &&
    typeof fields.salt === 'string' &&
    'item_count' in fields
  );
};

export const devicePackName = (did: Did, hasHistory: boolean): string =>
  `halvex-transfer-${hasHistory ? 'full' : 'friends'}-${didShortCode(did).slice(0, 8)}-${Date.now()}.json`;
