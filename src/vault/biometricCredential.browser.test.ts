import { afterEach, expect, test } from 'vitest';
import { cdp } from 'vitest/browser';
import { clearAppUnlock, isAppUnlocked, setAppLockPin, unlockAppWithBiometric } from './appLock';
import { PaymentPin } from './paymentPin';

/** Chromium's virtual fingerprint sensor. Every finger is accepted until `isUserVerified` is false. */
const devtools = cdp() as unknown as {
  send(method: string, params?: object): Promise<{ authenticatorId: string }>;
};

afterEach(async () => {
  await devtools.send('WebAuthn.disable');
  localStorage.clear();
  sessionStorage.clear();
});

test('a registered fingerprint opens the app lock, and an unknown one does not', async () => {
  await setAppLockPin('2468');
  clearAppUnlock();
  expect(await unlockAppWithBiometric()).toBe(false);

  await devtools.send('WebAuthn.enable', { enableUI: false });
  const { authenticatorId } = await devtools.send('WebAuthn.addVirtualAuthenticator', {
    options: {
      protocol: 'ctap2',
      transport: 'internal',
      hasResidentKey: true,
      hasUserVerification: true,
      isUserVerified: true,
    },
  });
  expect(await PaymentPin.getBiometricStatus()).toEqual({ isSupported: true, isRegistered: false, isEnabled: false });
  await PaymentPin.registerBiometric();
  expect(await unlockAppWithBiometric()).toBe(true);
  expect(isAppUnlocked()).toBe(true);

  clearAppUnlock();
  await devtools.send('WebAuthn.setUserVerified', { authenticatorId, isUserVerified: false });
  expect(await unlockAppWithBiometric()).toBe(false);
  expect(isAppUnlocked()).toBe(false);

  PaymentPin.setBiometricEnabled(false);
  await devtools.send('WebAuthn.setUserVerified', { authenticatorId, isUserVerified: true });
  expect(await unlockAppWithBiometric()).toBe(false);
});
