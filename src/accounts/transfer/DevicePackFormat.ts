/** The file that moves an account, and two others that may be chosen in its place: a key alone, and a history alone. */
import { didShortCode } from '../../foundation/did';
import { type Fields, readFields } from '../../foundation/readers';
import type { Did } from '../../foundation/records';

export const DEVICE_PACK_KIND = 'device_pack';
export const DEVICE_PACK_VERSION = 1;

/** In this order. Both halves open with the one password of the file. */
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

/** The key alone, without friends. */
export const isAccountExport = (value: unknown): boolean => {
  const { kind, ciphertext } = readFields(value) ?? {};
  return kind === 'account' && typeof ciphertext === 'string';
};

/** A history without its account. */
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
