/**
 * Stores and checks the two PINs of this device: the app lock's and the payment PIN. If the user has both, `appLock.ts` and `paymentPin.ts`
 * make sure that they are the same.
 */
import { pbkdf2 } from '../crypto/core/pbkdf2';
import { type AppLockRecord, deviceSettings } from '../device/deviceSettings';
import { readLocal, removeLocal, writeLocal } from '../device/localStore';
import type { LocalKey } from '../device/persistedNames';
import { type Bytes, fromHex, randomHex, sha256Hex, toHex, utf8 } from '../foundation/bytes';
import { ErrorForUser } from '../foundation/ErrorForUser';
import { createAttemptCounter } from './attemptCounter';

export type PinCheck = 'no_record' | 'mismatched' | 'matched';

const PAYMENT_PIN_HASH_KEY: LocalKey = 'quor_payment_pin_hash_v1';
const PAYMENT_PIN_SALT_KEY: LocalKey = 'quor_payment_pin_salt_v1';

export const isSixDigits = (text: string): boolean => /^[0-9]{6}$/.test(text);

/** Always compares all characters, so that the duration does not reveal where the texts differ. */
export function constantTimeEqual(a: string, b: string): boolean {
  let difference = a.length ^ b.length;
  for (let i = 0; i < a.length; i++) difference |= a.charCodeAt(i) ^ b.charCodeAt(i);
  return difference === 0;
}

const hashPin = async (pin: string, salt: Bytes, iterations: number) => toHex(await pbkdf2(pin, salt, iterations));

/** The app lock decodes its salt from hex before hashing; the payment PIN uses the salt's text as it is. */
export const hashAppLockPin = (pin: string, salt: string): Promise<string> =>
  hashPin(pin, fromHex(salt) as Bytes, 600_000);
export const hashPaymentPin = (pin: string, salt: string): Promise<string> => hashPin(pin, utf8(salt), 100_000);

const compare = (hash: string, stored: string): PinCheck =>
  constantTimeEqual(hash, stored) ? 'matched' : 'mismatched';

export const appLockPin = {
  attempts: createAttemptCounter({
    countKey: 'halvex_app_lock_attempts_v1',
    lockedUntilKey: 'halvex_app_lock_until_v1',
  }),

  load: deviceSettings.appLock.get,

  async store(pin: string, salt = randomHex()): Promise<void> {
    const record: AppLockRecord = { v: 2, salt, hash: await hashAppLockPin(pin, salt) };
    if (!deviceSettings.appLock.store(record)) throw new ErrorForUser('common.storageFull');
  },

  async check(pin: string): Promise<PinCheck> {
    const record = appLockPin.load();
    if (!record) return 'no_record';
    const { v, salt, hash } = record;
    if (v === 2) return compare(await hashAppLockPin(pin, salt), hash);
    const check = compare(sha256Hex(`${salt}:${pin}`), hash);
    if (check === 'matched') await appLockPin.store(pin, salt).catch(() => {});
    return check;
  },

  remove: deviceSettings.appLock.reset,
};

export const paymentPin = {
  attempts: createAttemptCounter({
    countKey: 'quor_payment_attempts_v1',
    lockedUntilKey: 'quor_payment_lock_until_v1',
  }),

  isStored: (): boolean => Boolean(readLocal(PAYMENT_PIN_HASH_KEY) && readLocal(PAYMENT_PIN_SALT_KEY)),

  async store(pin: string): Promise<void> {
    const salt = randomHex();
    const hash = await hashPaymentPin(pin, salt);
    if (!writeLocal(PAYMENT_PIN_SALT_KEY, salt) || !writeLocal(PAYMENT_PIN_HASH_KEY, hash))
      throw new ErrorForUser('common.storageFull');
    paymentPin.attempts.clear();
  },

  async check(pin: string): Promise<PinCheck> {
    const [salt, hash] = [readLocal(PAYMENT_PIN_SALT_KEY), readLocal(PAYMENT_PIN_HASH_KEY)];
    return salt && hash ? compare(await hashPaymentPin(pin, salt), hash) : 'no_record';
  },

  remove(): void {
    for (const key of [PAYMENT_PIN_HASH_KEY, PAYMENT_PIN_SALT_KEY]) removeLocal(key);
    paymentPin.attempts.clear();
  },
};
