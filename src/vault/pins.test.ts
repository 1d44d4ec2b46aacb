import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { memoryStorage, stubPage } from '../device/testing/stubPage';
import { sha256Hex } from '../foundation/bytes';
import { translate } from '../foundation/translate';
import {
  appLockRemainingSeconds,
  clearAppUnlock,
  disableAppLock,
  extendAppUnlock,
  isAppLockEnabled,
  isAppUnlocked,
  markAppUnlocked,
  sanitizePinInput,
  setAppLockPin,
  unlockAppWithPassword,
  verifyAppLockPin,
} from './appLock';
import { createAttemptCounter } from './attemptCounter';
import { PaymentPin } from './paymentPin';
import { hashAppLockPin, hashPaymentPin } from './storedPins';

const SALT = '000102030405060708090a0b0c0d0e0f';
const MINUTE = 60_000;
const APP_LOCK = 'halvex_app_lock_v1';

const pass = (ms: number) => vi.setSystemTime(Date.now() + ms);
const storedLock = () => JSON.parse(localStorage.getItem(APP_LOCK) ?? 'null');
/** The app lock as stored for the PIN 135790. Hashing one takes a while, on purpose. */
const LOCK = { v: 2, salt: SALT, hash: 'ae5bfccdd220f6fbc8f7b5dae4faa122a31675d0430aa4c6c310587b62388aa6' };
const lockApp = (record: object = LOCK) => localStorage.setItem(APP_LOCK, JSON.stringify(record));

beforeEach(() => {
  stubPage();
  vi.stubGlobal('sessionStorage', memoryStorage());
  vi.useFakeTimers({ toFake: ['Date'], now: 1_700_000_000_000 });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('the app lock hashes with the bytes of the salt, the payment PIN with its text', async () => {
  expect(await hashAppLockPin('135790', SALT)).toBe(LOCK.hash);
  expect(await hashPaymentPin('135790', SALT)).toBe('203cde795ca553963ae5f56c2de86a6154129a476de0dce514079ee3f3f26042');
});

test('the fifth failure locks for 15 minutes, and the first question afterwards ends the count', () => {
  let now = 1_000;
  const keys = { countKey: 'quor_payment_attempts_v1', lockedUntilKey: 'quor_payment_lock_until_v1' } as const;
  const counter = createAttemptCounter({ ...keys, now: () => now });
  const afterEach: [remaining: number, lockedSeconds: number][] = [];
  for (let i = 0; i < 5; i++) {
    counter.fail();
    afterEach.push([counter.remainingAttempts(), counter.lockedSeconds()]);
  }
  expect(afterEach).toEqual([
    [4, 0],
    [3, 0],
    [2, 0],
    [1, 0],
    [0, 900],
  ]);
  now += 15 * MINUTE - 1;
  expect(counter.lockedSeconds()).toBe(1);
  now += 1;
  expect(counter.lockedSeconds()).toBe(0);
  expect(counter.remainingAttempts()).toBe(5);
});

test('after five wrong PINs the right one is refused too, until the lockout ends', async () => {
  lockApp();
  for (const wrong of ['12', 'abcd', '1111']) expect(await verifyAppLockPin(wrong)).toBe(false);
  expect(localStorage.getItem('halvex_app_lock_attempts_v1')).toBe('1');
  localStorage.setItem('halvex_app_lock_attempts_v1', '4');
  expect(appLockRemainingSeconds()).toBe(0);
  expect(await verifyAppLockPin('1115')).toBe(false);
  expect(appLockRemainingSeconds()).toBe(900);
  expect(await verifyAppLockPin('135790')).toBe(false);
  expect(await disableAppLock('135790')).toBe(false);
  pass(15 * MINUTE);
  expect(await verifyAppLockPin('135790')).toBe(true);
  expect(isAppUnlocked()).toBe(true);
});

test('a guess by password counts like one by PIN, and waits as long', async () => {
  lockApp();
  const guess = (isRight: boolean) => unlockAppWithPassword(async () => isRight);
  localStorage.setItem('halvex_app_lock_attempts_v1', '3');
  expect([await verifyAppLockPin('1111'), await guess(false), await guess(true)]).toEqual([false, false, false]);
  expect([appLockRemainingSeconds(), await verifyAppLockPin('135790')]).toEqual([900, false]);
  pass(15 * MINUTE);
  expect([await guess(true), isAppUnlocked()]).toEqual([true, true]);
});

test('a right PIN opens the app for 15 minutes, in other tabs and after a reload too', async () => {
  expect(isAppUnlocked()).toBe(true);
  lockApp();
  expect(isAppUnlocked()).toBe(false);
  markAppUnlocked();
  pass(14 * MINUTE);
  extendAppUnlock();
  sessionStorage.clear();
  pass(14 * MINUTE);
  expect(isAppUnlocked()).toBe(true);
  pass(MINUTE);
  expect(isAppUnlocked()).toBe(false);
  extendAppUnlock();
  expect(isAppUnlocked()).toBe(false);

  markAppUnlocked();
  localStorage.removeItem('halvex_app_unlock_until_v1');
  expect(isAppUnlocked()).toBe(true);
  clearAppUnlock();
  expect(isAppUnlocked()).toBe(false);
});

test('a lock is replaced and removed only by somebody who may', async () => {
  await expect(setAppLockPin('12 3')).rejects.toThrow(/4/);
  lockApp();
  await expect(setAppLockPin('1111')).rejects.toThrow('Must verify current PIN');
  await expect(setAppLockPin('1111', { currentPin: '9999' })).rejects.toThrow('Current PIN verification failed');
  await setAppLockPin('1111', { currentPin: '135790' });
  expect(await disableAppLock('1111')).toBe(true);
  expect(isAppLockEnabled()).toBe(false);
});

test('a PIN that cannot be stored is no wrong one, and leaves the lock as it was', async () => {
  lockApp();
  vi.spyOn(localStorage, 'setItem').mockImplementation((key) => {
    if (key === APP_LOCK) throw new DOMException('full', 'QuotaExceededError');
  });
  await expect(setAppLockPin('1111', { currentPin: '135790' })).rejects.toThrow(translate('common.storageFull'));
  expect(await verifyAppLockPin('135790')).toBe(true);
});

test('records whose hash has version 1 are taken once and rewritten with the same salt; malformed ones are none', async () => {
  lockApp({ v: 1, salt: SALT, hash: sha256Hex(`${SALT}:135790`) });
  expect(await verifyAppLockPin('135790')).toBe(true);
  expect(storedLock()).toEqual(LOCK);
  lockApp({ ...LOCK, salt: SALT.toUpperCase() });
  expect(isAppLockEnabled()).toBe(false);
});

test('a payment PIN opens the app and becomes its PIN; a new app PIN of 6 digits becomes the payment PIN', async () => {
  lockApp();
  await expect(PaymentPin.setPaymentPin('654321')).rejects.toThrow('old_pin_required');
  await PaymentPin.setPaymentPin('654321', { currentPin: '135790' });
  expect([await verifyAppLockPin('135790'), await verifyAppLockPin('654321')]).toEqual([false, true]);
  await setAppLockPin('111222');
  expect(await PaymentPin.verifyPaymentPin('111222')).toEqual({ success: true });
});

test('a payment PIN that is not the one of the app lock does not open the app', async () => {
  await PaymentPin.setPaymentPin('123456');
  lockApp();
  expect([await verifyAppLockPin('123456'), await verifyAppLockPin('135790')]).toEqual([false, true]);
});

test('a clock that is set back opens nothing that has run out, and makes no lockout longer', async () => {
  lockApp();
  markAppUnlocked();
  // It was ahead by a day.
  pass(-24 * 60 * MINUTE);
  expect(isAppUnlocked()).toBe(false);
  markAppUnlocked();
  pass(6 * 60 * MINUTE);
  expect(isAppUnlocked()).toBe(false);
  pass(-6 * 60 * MINUTE + MINUTE);
  expect(isAppUnlocked()).toBe(false);

  localStorage.setItem('halvex_app_lock_attempts_v1', '4');
  await verifyAppLockPin('1111');
  pass(-3 * 24 * 60 * MINUTE);
  expect(appLockRemainingSeconds()).toBe(900);
  pass(15 * MINUTE);
  expect(await verifyAppLockPin('135790')).toBe(true);
});

test('the payment PIN: not set, adopted from the app lock, replaced with the old one, locked out', async () => {
  expect(await PaymentPin.verifyPaymentPin('123456')).toMatchObject({ errorCode: 'pin_not_set' });
  lockApp();
  expect(await PaymentPin.verifyPaymentPin('135790')).toEqual({ success: true });
  localStorage.removeItem(APP_LOCK);

  await expect(PaymentPin.setPaymentPin('12345')).rejects.toThrow('pin_invalid');
  await expect(PaymentPin.setPaymentPin('222333')).rejects.toThrow('old_pin_required');
  await expect(PaymentPin.setPaymentPin('222333', { currentPin: '000000' })).rejects.toThrow('incorrect_pin');
  expect(PaymentPin.getRemainingAttempts()).toBe(4);
  await PaymentPin.setPaymentPin('222333', { currentPin: '135790' });

  for (let i = 0; i < 4; i++) await PaymentPin.verifyPaymentPin('1');
  expect(await PaymentPin.verifyPaymentPin('1')).toMatchObject({ errorCode: 'locked_out', remainingMinutes: 15 });
  pass(MINUTE + 1);
  expect(await PaymentPin.verifyPaymentPin('222333')).toMatchObject({ errorCode: 'locked_out', remainingMinutes: 14 });
  pass(14 * MINUTE);
  expect(await PaymentPin.verifyPaymentPin('222333')).toEqual({ success: true });
});

test('a PIN field keeps digits only, six at most', () => {
  expect(sanitizePinInput('1a2 3-45678')).toBe('123456');
});
