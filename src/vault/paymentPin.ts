/** The payment PIN: 6 digits. If the app lock's PIN has 6 digits, it is also the payment PIN. Fingerprint or face can be used instead. */
import { biometricCredential } from './biometricCredential';
import { appLockPin, isSixDigits, paymentPin } from './storedPins';

export type PaymentPinResult =
  | { success: true }
  | { success: false; errorCode: 'locked_out'; remainingMinutes: number; debugError: string }
  | { success: false; errorCode: 'incorrect_pin'; remainingAttempts: number; debugError: string }
  | { success: false; errorCode: 'pin_not_set'; debugError: string };

const { attempts } = paymentPin;

function fail(): PaymentPinResult {
  attempts.fail();
  const remainingAttempts = attempts.remainingAttempts();
  if (remainingAttempts)
    return {
      success: false,
      errorCode: 'incorrect_pin',
      remainingAttempts,
      debugError: `Incorrect PIN, ${remainingAttempts} attempt(s) remaining`,
    };
  return {
    success: false,
    errorCode: 'locked_out',
    remainingMinutes: 15,
    debugError: 'Too many incorrect attempts, locked for 15 minutes',
  };
}

export const PaymentPin = {
  ...biometricCredential,

  /**
   * Whether the user can confirm payments with a PIN. This may also be the app lock's PIN, if it has 6 digits. The app does not store how
   * many digits that PIN has, so any app lock counts.
   */
  hasPaymentPin: (): boolean => paymentPin.isStored() || appLockPin.load() !== null,

  /**
   * Sets the payment PIN. To replace one, the user needs the old PIN, fingerprint or face. If it cannot be set, the
   * thrown error has a code as its text.
   */
  async setPaymentPin(pin: string, options: { currentPin?: string; biometricVerified?: boolean } = {}): Promise<true> {
    if (!isSixDigits(pin)) throw new Error('pin_invalid');
    if (PaymentPin.hasPaymentPin()) {
      if (options.currentPin !== undefined) {
        const result = await PaymentPin.verifyPaymentPin(options.currentPin);
        if (!result.success) throw new Error(result.errorCode);
      } else if (!options.biometricVerified) throw new Error('old_pin_required');
    }
    await paymentPin.store(pin);
    if (appLockPin.load()) await appLockPin.store(pin);
    return true;
  },

  /** Checks the payment PIN. Never throws: failures are part of the result. */
  async verifyPaymentPin(pin: string): Promise<PaymentPinResult> {
    const lockedMinutes = Math.ceil(attempts.lockedSeconds() / 60);
    if (lockedMinutes)
      return {
        success: false,
        errorCode: 'locked_out',
        remainingMinutes: lockedMinutes,
        debugError: `PIN is locked, please retry in ${lockedMinutes} min(s)`,
      };
    const check = await paymentPin.check(pin);
    if (check === 'matched') {
      attempts.clear();
      return { success: true };
    }
    // If the app lock's PIN has 6 digits, it is accepted for payments and becomes the payment PIN.
    const appLock = isSixDigits(pin) ? await appLockPin.check(pin) : 'no_record';
    if (appLock === 'matched') {
      await paymentPin.store(pin).catch(() => attempts.clear());
      return { success: true };
    }
    if (check === 'no_record' && !appLockPin.load())
      return { success: false, errorCode: 'pin_not_set', debugError: 'Payment PIN not set' };
    return fail();
  },

  getLockRemainingSeconds: attempts.lockedSeconds,
  getRemainingAttempts: attempts.remainingAttempts,
};
