/**
 * The app lock: a PIN of 4 to 6 digits that covers the screen and protects no data. A right PIN opens the app for a quarter of
 * an hour, in every tab and across reloads. Only the PIN that was set last opens it: the payment PIN is the same one, or none.
 */
import { readLocal, removeLocal, writeLocal } from '../device/localStore';
import type { LocalKey, SessionKey } from '../device/persistedNames';
import { readSession, removeSession, writeSession } from '../device/sessionStore';
import { ErrorForUser } from '../foundation/ErrorForUser';
import { numberInRange, parseFields } from '../foundation/readers';
import { PaymentPin } from './paymentPin';
import { appLockPin, isSixDigits, paymentPin } from './storedPins';

const UNLOCKED_KEY: SessionKey = 'halvex_app_unlock_v1';
const UNLOCKED_UNTIL_KEY: LocalKey = 'halvex_app_unlock_until_v1';
const BIOMETRIC_KEY: LocalKey = 'halvex_biometric_enabled_v1';
const UNLOCK_WINDOW_MS = 900_000;

/** What a PIN field keeps of what is typed. */
export const sanitizePinInput = (text: string): string => text.replace(/[^0-9]/g, '').slice(0, 6);
export const isValidPin = (text: string): boolean => /^[0-9]{4,6}$/.test(text);

export const isAppLockEnabled = (): boolean => appLockPin.load() !== null;

export function isAppUnlocked(): boolean {
  if (!isAppLockEnabled()) return true;
  const now = Date.now();
  // The clock may have been ahead, or been set back since: no opening is longer than it can have been.
  const isOpen = (until: unknown) => numberInRange(until, now + 1, now + UNLOCK_WINDOW_MS) !== null;
  const here = readSession(UNLOCKED_KEY) ?? '';
  // "1" says the same without an end. This app writes the end.
  if (here === '1' || isOpen(parseFields(here)?.expiresAt) || isOpen(Number(readLocal(UNLOCKED_UNTIL_KEY))))
    return true;
  // What has run out stays so, whatever the clock says next.
  clearAppUnlock();
  return false;
}

export function markAppUnlocked(): void {
  const unlockedAt = Date.now();
  const expiresAt = unlockedAt + UNLOCK_WINDOW_MS;
  writeSession(UNLOCKED_KEY, JSON.stringify({ unlockedAt, expiresAt }));
  writeLocal(UNLOCKED_UNTIL_KEY, String(expiresAt));
}

export function extendAppUnlock(): void {
  if (isAppUnlocked()) markAppUnlocked();
}

export function clearAppUnlock(): void {
  removeSession(UNLOCKED_KEY);
  removeLocal(UNLOCKED_UNTIL_KEY);
}

/** 0 when PINs are taken. */
export const appLockRemainingSeconds = (): number => appLockPin.attempts.lockedSeconds();

function accept(): true {
  appLockPin.attempts.clear();
  markAppUnlocked();
  return true;
}

/** Fails with a text for the user. A PIN of 6 digits becomes the payment PIN too, and a shorter one ends that. */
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

/** Never fails. Wrong PINs are counted, malformed ones and those during a lockout are not. */
export async function verifyAppLockPin(text: string): Promise<boolean> {
  const pin = sanitizePinInput(text);
  if (appLockRemainingSeconds() > 0 || !isValidPin(pin)) return false;
  if ((await appLockPin.check(pin)) === 'matched') return accept();
  appLockPin.attempts.fail();
  return false;
}

/** Lets in whoever forgot the PIN. A password may be six digits, too, so wrong ones count and wait like wrong PINs. */
export async function unlockAppWithPassword(isRight: () => Promise<boolean>): Promise<boolean> {
  if (appLockRemainingSeconds() > 0) return false;
  if (await isRight()) return accept();
  appLockPin.attempts.fail();
  return false;
}

/** Only somebody who has proved by other means whose device it is may do this. The payment PIN stays. */
export function removeAppLock(): void {
  appLockPin.remove();
  removeLocal(BIOMETRIC_KEY);
  appLockPin.attempts.clear();
  clearAppUnlock();
}

/** True when the PIN was right. */
export async function disableAppLock(pin: string): Promise<boolean> {
  const isRight = await verifyAppLockPin(pin);
  if (isRight) removeAppLock();
  return isRight;
}

export const isBiometricUnlockEnabled = (): boolean =>
  isAppLockEnabled() && (readLocal(BIOMETRIC_KEY) === '1' || PaymentPin.isBiometricEnabled());

/** Asks for the finger or face. A lockout of the PIN does not matter here. */
export async function unlockAppWithBiometric(): Promise<boolean> {
  if (!isBiometricUnlockEnabled() || !PaymentPin.isBiometricRegistered()) return false;
  try {
    return (await PaymentPin.authenticateBiometric()) && accept();
  } catch (error) {
    console.warn('[Biometric] verification failed or cancelled:', error);
    return false;
  }
}
