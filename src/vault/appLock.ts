/**
 * The app lock: a PIN of 4 to 6 digits that hides the screen. It does not encrypt anything. For 15 minutes after the right PIN or the last
 * return to the app, new tabs and reloads do not ask for the PIN. While there is an app lock, the payment PIN is the same as its PIN, or is
 * not set.
 */
import { readLocal, removeLocal, writeLocal } from '../device/localStore';
import type { LocalKey, SessionKey } from '../device/persistedNames';
import { readSession, removeSession, writeSession } from '../device/sessionStore';
import { ErrorForUser } from '../foundation/ErrorForUser';
import { numberInRange, parseFields } from '../foundation/readers';
import { PaymentPin } from './paymentPin';
import { appLockPin, isSixDigits, paymentPin } from './storedPins';

const APP_UNLOCKED_KEY: SessionKey = 'halvex_app_unlock_v1';
const APP_UNLOCKED_UNTIL_KEY: LocalKey = 'halvex_app_unlock_until_v1';
const APP_LOCK_BIOMETRICS_KEY: LocalKey = 'halvex_biometric_enabled_v1';
const REOPEN_APP_WITHOUT_PIN_AFTER_UNLOCK_FOR_MS = 900_000;

/** Keeps the first 6 digits of what was typed into a PIN field. */
export const sanitizePinInput = (text: string): string => text.replace(/[^0-9]/g, '').slice(0, 6);
export const isValidPin = (text: string): boolean => /^[0-9]{4,6}$/.test(text);

export const isAppLockEnabled = (): boolean => appLockPin.load() !== null;

export function isAppUnlocked(): boolean {
  if (!isAppLockEnabled()) return true;
  const now = Date.now();
  // If the app seems to be unlocked for more than 15 minutes from now, that time was stored while the clock was ahead.
  // So ignore it.
  const isOpen = (until: unknown) =>
    numberInRange(until, now + 1, now + REOPEN_APP_WITHOUT_PIN_AFTER_UNLOCK_FOR_MS) !== null;
  const here = readSession(APP_UNLOCKED_KEY) ?? '';
  // The stored value "1" unlocks the app without a time limit. This app accepts it, but never stores it.
  if (here === '1' || isOpen(parseFields(here)?.expiresAt) || isOpen(Number(readLocal(APP_UNLOCKED_UNTIL_KEY))))
    return true;
  // The time is over for which the right PIN had opened the app. Delete this time, so that setting the clock back does not open the app
  // again.
  clearAppUnlock();
  return false;
}

export function markAppUnlocked(): void {
  const unlockedAt = Date.now();
  const expiresAt = unlockedAt + REOPEN_APP_WITHOUT_PIN_AFTER_UNLOCK_FOR_MS;
  writeSession(APP_UNLOCKED_KEY, JSON.stringify({ unlockedAt, expiresAt }));
  writeLocal(APP_UNLOCKED_UNTIL_KEY, String(expiresAt));
}

export function extendAppUnlock(): void {
  if (isAppUnlocked()) markAppUnlocked();
}

export function clearAppUnlock(): void {
  removeSession(APP_UNLOCKED_KEY);
  removeLocal(APP_UNLOCKED_UNTIL_KEY);
}

/** Seconds until the next PIN can be tried. 0 if there is no lockout. */
export const appLockRemainingSeconds = (): number => appLockPin.attempts.lockedSeconds();

function accept(): true {
  appLockPin.attempts.clear();
  markAppUnlocked();
  return true;
}

/**
 * Sets the PIN of the app lock. If it has 6 digits, it also becomes the payment PIN; otherwise the payment PIN is removed. Throws an error
 * with a text for the user.
 */
export async function setAppLockPin(text: string, options: { currentPin?: string } = {}): Promise<void> {
  const pin = sanitizePinInput(text);
  if (!isValidPin(pin)) throw new ErrorForUser('profile.lockPinInvalid');
  if (options.currentPin !== undefined) {
    if (isAppLockEnabled() && !(await verifyAppLockPin(options.currentPin)))
      throw new Error('Current PIN verification failed');
  } else if (!isAppUnlocked()) throw new Error('Must verify current PIN before modifying AppLock');
  await appLockPin.store(pin);
  accept();
  paymentPin.remove();
  if (isSixDigits(pin)) await paymentPin.store(pin).catch(paymentPin.remove);
}

/** Opens the app if the PIN is right. A malformed PIN, or one entered during a lockout, does not count as a wrong attempt. Never throws. */
export async function verifyAppLockPin(text: string): Promise<boolean> {
  const pin = sanitizePinInput(text);
  if (appLockRemainingSeconds() > 0 || !isValidPin(pin)) return false;
  if ((await appLockPin.check(pin)) === 'matched') return accept();
  appLockPin.attempts.fail();
  return false;
}

/**
 * Opens the app for a user who forgot the PIN but knows the password. Wrong passwords count like wrong PINs, because a password can be six
 * digits, too.
 */
export async function unlockAppWithPassword(isRight: () => Promise<boolean>): Promise<boolean> {
  if (appLockRemainingSeconds() > 0) return false;
  if (await isRight()) return accept();
  appLockPin.attempts.fail();
  return false;
}

/**
 * Removes the app lock without asking for its PIN. Call this only after the user has proved in another way that the device is theirs. The
 * payment PIN stays.
 */
export function removeAppLock(): void {
  appLockPin.remove();
  removeLocal(APP_LOCK_BIOMETRICS_KEY);
  appLockPin.attempts.clear();
  clearAppUnlock();
}

/** Removes the app lock. True if the PIN was right. */
export async function disableAppLock(pin: string): Promise<boolean> {
  const isRight = await verifyAppLockPin(pin);
  if (isRight) removeAppLock();
  return isRight;
}

export const isBiometricUnlockEnabled = (): boolean =>
  isAppLockEnabled() && (readLocal(APP_LOCK_BIOMETRICS_KEY) === '1' || PaymentPin.isBiometricEnabled());

/** Opens the app by fingerprint or face. This works even after too many wrong PINs. */
export async function unlockAppWithBiometric(): Promise<boolean> {
  if (!isBiometricUnlockEnabled() || !PaymentPin.isBiometricRegistered()) return false;
  try {
    return (await PaymentPin.authenticateBiometric()) && accept();
  } catch (error) {
    console.warn('[Biometric] verification failed or cancelled:', error);
    return false;
  }
}
