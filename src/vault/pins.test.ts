/*
 * Checks how PINs guard the app and payments: their hashes, the count of wrong attempts, the
 * lockout, and the time for which the app stays open. The functions under test share their state
 * through browser storage, so many tests write or read the stored keys directly instead of going
 * through slow hashing. Storage and clock are set up anew before each test, and time moves only
 * when a test moves it. The app lock and the payment PIN are tested together because a change to
 * one can reach the other.
 */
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

const APP_LOCK_PIN_SALT = '000102030405060708090a0b0c0d0e0f';
const MINUTE_MS = 60_000;
const APP_LOCK_STORAGE_KEY = 'halvex_app_lock_v1';

/**
 * Moves the clock, backwards if the number is negative. No timer fires, because only `Date` is
 * faked.
 */
const pass = (ms: number) => vi.setSystemTime(Date.now() + ms);
/**
 * Gives null if no lock is stored, since the text 'null' is parsed in that case.
 */
const storedLock = () => JSON.parse(localStorage.getItem(APP_LOCK_STORAGE_KEY) ?? 'null');
/** The stored app lock for the PIN 135790. It is a constant because hashing a PIN is slow on purpose. */
const STORED_APP_LOCK_WITH_KNOWN_PIN = {
  v: 2,
  salt: APP_LOCK_PIN_SALT,
  hash: 'ae5bfccdd220f6fbc8f7b5dae4faa122a31675d0430aa4c6c310587b62388aa6',
};
/**
 * Writes the record straight into storage, without the checks of `setAppLockPin` and without
 * marking the app as unlocked, so a test starts in front of a locked app.
 */
const lockApp = (record: object = STORED_APP_LOCK_WITH_KNOWN_PIN) =>
  localStorage.setItem(APP_LOCK_STORAGE_KEY, JSON.stringify(record));

beforeEach(() => {
  stubPage();
  vi.stubGlobal('sessionStorage', memoryStorage());
  // Other timers stay real, so that asynchronous work such as hashing can finish while the date
  // stands still.
  vi.useFakeTimers({ toFake: ['Date'], now: 1_700_000_000_000 });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('known PINs of the app lock and for payments have the expected hashes', async () => {
  // Stored PINs can be checked only as long as these results stay the same. The same PIN and salt
  // give different hashes for the two uses, so one stored hash cannot serve as the other.
  expect(await hashAppLockPin('135790', APP_LOCK_PIN_SALT)).toBe(STORED_APP_LOCK_WITH_KNOWN_PIN.hash);
  expect(await hashPaymentPin('135790', APP_LOCK_PIN_SALT)).toBe(
    '203cde795ca553963ae5f56c2de86a6154129a476de0dce514079ee3f3f26042',
  );
});

test('after five wrong PINs, no PIN is accepted for 15 minutes, and then five attempts are allowed again', () => {
  let now = 1_000;
  const keys = { countKey: 'quor_payment_attempts_v1', lockedUntilKey: 'quor_payment_lock_until_v1' } as const;
  const counter = createAttemptCounter({ ...keys, now: () => now });
  // In this test the name stands for a list of results and hides the imported hook.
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
  // One millisecond of the lockout is left, and it is rounded up to one second, so the display
  // never shows 0 while PINs are still refused.
  now += 15 * MINUTE_MS - 1;
  expect(counter.lockedSeconds()).toBe(1);
  now += 1;
  expect(counter.lockedSeconds()).toBe(0);
  expect(counter.remainingAttempts()).toBe(5);
});

test('after five wrong PINs, even the right one is refused until the lockout ends', async () => {
  lockApp();
  // Of these three, only '1111' counts as an attempt. Text that cannot be a PIN is refused without
  // using one up, hence the stored count of 1.
  for (const wrong of ['12', 'abcd', '1111']) expect(await verifyAppLockPin(wrong)).toBe(false);
  expect(localStorage.getItem('halvex_app_lock_attempts_v1')).toBe('1');
  // Four wrong attempts are written directly, so the next wrong PIN is the fifth and starts the
  // lockout of 900 seconds.
  localStorage.setItem('halvex_app_lock_attempts_v1', '4');
  expect(appLockRemainingSeconds()).toBe(0);
  expect(await verifyAppLockPin('1115')).toBe(false);
  expect(appLockRemainingSeconds()).toBe(900);
  expect(await verifyAppLockPin('135790')).toBe(false);
  expect(await disableAppLock('135790')).toBe(false);
  pass(15 * MINUTE_MS);
  expect(await verifyAppLockPin('135790')).toBe(true);
  expect(isAppUnlocked()).toBe(true);
});

test('wrong passwords at the app lock count like wrong PINs, and cause the same lockout', async () => {
  lockApp();
  const guess = (isRight: boolean) => unlockAppWithPassword(async () => isRight);
  localStorage.setItem('halvex_app_lock_attempts_v1', '3');
  // The calls run from left to right. The wrong PIN raises the count from 3 to 4 and the wrong
  // password to 5, so the right password comes too late and is refused as well.
  expect([await verifyAppLockPin('1111'), await guess(false), await guess(true)]).toEqual([false, false, false]);
  expect([appLockRemainingSeconds(), await verifyAppLockPin('135790')]).toEqual([900, false]);
  pass(15 * MINUTE_MS);
  expect([await guess(true), isAppUnlocked()]).toEqual([true, true]);
});

test('for 15 minutes after the right PIN or the last return to the app, new tabs and reloads do not ask for the PIN', async () => {
  // Without a stored lock there is nothing to open, so the app counts as unlocked.
  expect(isAppUnlocked()).toBe(true);
  lockApp();
  expect(isAppUnlocked()).toBe(false);
  // The unlock first lasts until minute 15. The return at minute 14 moves the end to minute 29, so
  // the app is still open at minute 28, even with the session storage emptied as in a new tab, and
  // closed at exactly minute 29.
  markAppUnlocked();
  pass(14 * MINUTE_MS);
  extendAppUnlock();
  sessionStorage.clear();
  pass(14 * MINUTE_MS);
  expect(isAppUnlocked()).toBe(true);
  pass(MINUTE_MS);
  expect(isAppUnlocked()).toBe(false);
  // Returning to the app extends only an unlock that is still running. It must not revive one that
  // has ended.
  extendAppUnlock();
  expect(isAppUnlocked()).toBe(false);

  markAppUnlocked();
  // The shared end time is not the only record of an unlock: without it, this tab stays open until
  // `clearAppUnlock` is called.
  localStorage.removeItem('halvex_app_unlock_until_v1');
  expect(isAppUnlocked()).toBe(true);
  clearAppUnlock();
  expect(isAppUnlocked()).toBe(false);
});

test('in the settings, the app lock can only be changed or removed with its current PIN', async () => {
  await expect(setAppLockPin('12 3')).rejects.toThrow(/4/);
  lockApp();
  await expect(setAppLockPin('1111')).rejects.toThrow('Must verify current PIN');
  await expect(setAppLockPin('1111', { currentPin: '9999' })).rejects.toThrow('Current PIN verification failed');
  await setAppLockPin('1111', { currentPin: '135790' });
  expect(await disableAppLock('1111')).toBe(true);
  expect(isAppLockEnabled()).toBe(false);
});

test('if a new PIN cannot be stored, the former one still works', async () => {
  lockApp();
  // Only writing the lock itself fails. The mock drops other writes silently, because it does not
  // call the real method.
  vi.spyOn(localStorage, 'setItem').mockImplementation((key) => {
    if (key === APP_LOCK_STORAGE_KEY) throw new DOMException('full', 'QuotaExceededError');
  });
  await expect(setAppLockPin('1111', { currentPin: '135790' })).rejects.toThrow(translate('common.storageFull'));
  // This holds only if the old record stays in place until the new one has been written.
  expect(await verifyAppLockPin('135790')).toBe(true);
});

test('a PIN that was stored with an older hash function still opens the app, and is then stored with the new one', async () => {
  // A record of version 1 holds the SHA-256 of the salt, a colon and the PIN.
  lockApp({ v: 1, salt: APP_LOCK_PIN_SALT, hash: sha256Hex(`${APP_LOCK_PIN_SALT}:135790`) });
  expect(await verifyAppLockPin('135790')).toBe(true);
  // The salt stays the same, so the upgraded record equals the constant in full. The upgrade has
  // to happen at this moment, because the PIN is known only while it is being entered.
  expect(storedLock()).toEqual(STORED_APP_LOCK_WITH_KNOWN_PIN);
  // A salt in capital letters makes the record malformed, and a malformed record does not count as
  // a lock.
  lockApp({ ...STORED_APP_LOCK_WITH_KNOWN_PIN, salt: APP_LOCK_PIN_SALT.toUpperCase() });
  expect(isAppLockEnabled()).toBe(false);
});

test("changing the payment PIN also changes the app lock's PIN, and changing the app lock's PIN also changes the payment PIN", async () => {
  lockApp();
  // No payment PIN has been stored yet, but the PIN of the app lock takes its place and has to be
  // given.
  await expect(PaymentPin.setPaymentPin('654321')).rejects.toThrow('old_pin_required');
  await PaymentPin.setPaymentPin('654321', { currentPin: '135790' });
  expect([await verifyAppLockPin('135790'), await verifyAppLockPin('654321')]).toEqual([false, true]);
  // No current PIN is passed, unlike in front of a locked app, because 654321 has just been
  // verified.
  await setAppLockPin('111222');
  expect(await PaymentPin.verifyPaymentPin('111222')).toEqual({ success: true });
});

test("a payment PIN that differs from the app lock's PIN does not open the app", async () => {
  // The payment PIN has to be set before the lock exists, since it would otherwise require the
  // lock's PIN.
  await PaymentPin.setPaymentPin('123456');
  lockApp();
  expect([await verifyAppLockPin('123456'), await verifyAppLockPin('135790')]).toEqual([false, true]);
});

test('setting the clock back neither opens the app lock again nor extends a lockout', async () => {
  lockApp();
  markAppUnlocked();
  // The device's clock was ahead by a day and is corrected now.
  pass(-24 * 60 * MINUTE_MS);
  // The stored end is now more than a day ahead. An unlock can last 15 minutes at most, so such an
  // end is not believed.
  expect(isAppUnlocked()).toBe(false);
  markAppUnlocked();
  pass(6 * 60 * MINUTE_MS);
  // This check must end the unlock for good. Afterwards the clock returns to one minute after the
  // unlock, where the old end time would lie ahead again.
  expect(isAppUnlocked()).toBe(false);
  pass(-6 * 60 * MINUTE_MS + MINUTE_MS);
  expect(isAppUnlocked()).toBe(false);

  localStorage.setItem('halvex_app_lock_attempts_v1', '4');
  await verifyAppLockPin('1111');
  pass(-3 * 24 * 60 * MINUTE_MS);
  // Measured by the clock alone, the lockout would last another three days and 15 minutes. It is
  // cut to 900 seconds, counted from now.
  expect(appLockRemainingSeconds()).toBe(900);
  pass(15 * MINUTE_MS);
  expect(await verifyAppLockPin('135790')).toBe(true);
});

test("the app lock's PIN becomes the payment PIN and is needed to set a new one, and five wrong PINs lock payments for 15 minutes", async () => {
  expect(await PaymentPin.verifyPaymentPin('123456')).toMatchObject({ errorCode: 'pin_not_set' });
  lockApp();
  // Besides succeeding, this stores the PIN for payments, so it is still required after the app
  // lock is removed below.
  expect(await PaymentPin.verifyPaymentPin('135790')).toEqual({ success: true });
  localStorage.removeItem(APP_LOCK_STORAGE_KEY);

  await expect(PaymentPin.setPaymentPin('12345')).rejects.toThrow('pin_invalid');
  await expect(PaymentPin.setPaymentPin('222333')).rejects.toThrow('old_pin_required');
  await expect(PaymentPin.setPaymentPin('222333', { currentPin: '000000' })).rejects.toThrow('incorrect_pin');
  // A wrong current PIN uses up an attempt just like a wrong PIN at a payment.
  expect(PaymentPin.getRemainingAttempts()).toBe(4);
  await PaymentPin.setPaymentPin('222333', { currentPin: '135790' });

  // Unlike at the app lock, an entry that is too short counts as an attempt here.
  for (let i = 0; i < 4; i++) await PaymentPin.verifyPaymentPin('1');
  expect(await PaymentPin.verifyPaymentPin('1')).toMatchObject({ errorCode: 'locked_out', remainingMinutes: 15 });
  // 13 minutes and 59.999 seconds are left, which is rounded up to 14.
  pass(MINUTE_MS + 1);
  expect(await PaymentPin.verifyPaymentPin('222333')).toMatchObject({ errorCode: 'locked_out', remainingMinutes: 14 });
  pass(14 * MINUTE_MS);
  expect(await PaymentPin.verifyPaymentPin('222333')).toEqual({ success: true });
});

test('a PIN field accepts only digits, and at most six', () => {
  expect(sanitizePinInput('1a2 3-45678')).toBe('123456');
});
