/*
 * Tests the account vault against a stubbed page and a fake port: creating, opening and locking
 * it, and replacing its password, PINs and ID. The vault's record and the PIN entries lie in
 * `localStorage`, so two vaults made in one test behave like two tabs of one browser. Time comes
 * from a clock object that the tests move by hand. Many checks look at the stored entries as well
 * as at the results, because a secret that was replaced must not stay usable.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFakeNativeBridge } from '../device/testing/fakeNativeBridge';
import { createAccountVault } from './AccountVault';
import { clearAppUnlock, disableAppLock, setAppLockPin, verifyAppLockPin } from './appLock';
import { createBiometricKeystoreBridge } from './BiometricKeystoreBridge';
import { writePinBridge } from './pinBridge';
import { deriveDid, deriveKeys, generate12Words } from './seedDerivation';
import { createFakePort, stubVaultPage } from './testing/fakeHost';
import { waitingCopy } from './vaultRecord';

const MINUTE_MS = 60_000;

beforeEach(() => stubVaultPage());
afterEach(() => vi.unstubAllGlobals());

/** A device with a vault. The tests set its clock. */
function createDevice() {
  const { port, device } = createFakePort();
  const clock = { ms: 1_700_000_000_000 };
  // `now` reads `clock.ms` at each call, so a test lets time pass by changing that field.
  return { vault: createAccountVault({ port, now: () => clock.ms }), device, clock };
}

test('the stored account reveals no keys and opens only with the password', async () => {
  const { vault, device } = createDevice();
  const phrase = generate12Words();
  const data = await vault.createAndLockVault(phrase, '@Ann_1', ' ', ' secret ', { isKnownPassword: true });
  const keys = await deriveKeys(phrase);
  expect(data).toEqual({ mnemonic: phrase, quorId: 'ann_1', nickname: 'ann_1', ...keys, createdAt: 1_700_000_000_000 });
  expect(device).toMatchObject({ handles: { ann_1: await deriveDid(phrase) }, profile: { nickname: 'ann_1' } });
  const stored = localStorage.getItem('halvex_vault_v2') ?? '';
  // The names must match one by one and in this order, so a field added to the stored record fails
  // here until it is listed.
  expect(Object.keys(JSON.parse(stored))).toEqual([
    'version',
    'saltHex',
    'ivHex',
    'ciphertextHex',
    'evmAddressHint',
    'quorIdHint',
    'nicknameHint',
    'createdAt',
    'did',
    'passwordSetAt',
    'isOwnPassword',
    'copy',
  ]);
  // `slice(2)` cuts off `0x`, so the seed would also be found if it were stored without that
  // prefix.
  expect(stored).not.toContain(keys.quorSeedHex.slice(2));

  vault.lock();
  expect([vault.hasVault(), vault.isUnlocked(), vault.getUnlockedData()]).toEqual([true, false, null]);
  expect(vault.getVaultHints()).toMatchObject({ quorId: 'ann_1', nickname: 'ann_1', evmAddress: keys.evmAddress });
  // Upper and lower case count in a password, whereas the spaces after it in the next call do not.
  await expect(vault.unlockVault('Secret')).rejects.toThrow('Incorrect password');
  expect(await vault.unlockVault('secret  ')).toEqual(data);
  expect(await vault.revealMnemonic('secret')).toBe(phrase);

  // The display name can change while the vault is locked.
  vault.lock();
  vault.rename('Ann Lee');
  expect(await vault.unlockVault('secret')).toEqual({ ...data, nickname: 'Ann Lee' });

  // `stored` was read before the renaming, so this puts back the first record, changed only in its
  // version. Such a record does not count as a vault, but opening it gives another error than an
  // empty storage does.
  localStorage.setItem('halvex_vault_v2', stored.replace('"version":2', '"version":1'));
  expect(vault.hasVault()).toBe(false);
  await expect(vault.unlockVault('secret')).rejects.toThrow('Unsupported vault version');
  vault.wipeVault();
  await expect(vault.unlockVault('secret')).rejects.toThrow('No vault found');
});

test('a password that is too short or an invalid recovery phrase is refused, and nothing is stored', async () => {
  const { vault } = createDevice();
  // With its spaces this password has 7 characters, but only the 5 inside them count, which is
  // fewer than 6.
  await expect(vault.createAndLockVault(generate12Words(), 'ann', 'Ann', ' 12345 ')).rejects.toThrow('6 characters');
  await expect(vault.createAndLockVault('no phrase', 'ann', 'Ann', 'secret')).rejects.toThrow();
  expect(localStorage).toHaveLength(0);
});

test('opening the page deletes unencrypted accounts from storage', () => {
  localStorage.setItem('halvex_device_secret_seed_v1', 'seed');
  sessionStorage.setItem('halvex_unlocked_session_v2', 'phrase');
  // No method of the vault is called here: setting up the device is enough to delete both entries.
  createDevice();
  expect([localStorage.length, sessionStorage.length]).toEqual([0, 0]);
});

test('an account that was made from a private key shows that key, and gets no copy at the gateway', async () => {
  const { vault } = createDevice();
  const { quorSeedHex } = await deriveKeys(generate12Words());
  // The key goes in without `0x` and is shown with it, so both spellings lead to the same account.
  await vault.createAndLockVault(quorSeedHex.slice(2), 'ann', 'Ann', 'secret');
  expect(await vault.revealMnemonic('secret')).toBe(quorSeedHex);
  expect(waitingCopy()).toBe(null);
});

test('the account locks itself after 15 minutes without user activity, even if the timer is late', async () => {
  const { vault, clock } = createDevice();
  await vault.createAndLockVault(generate12Words(), 'ann', 'Ann', 'secret');
  // The key press at minute 14 starts the 15 minutes again, so the account is still open at minute
  // 28. Another 15 minutes later, the limit has been reached before the pointer event arrives.
  // That event must lock the account instead of extending its time.
  clock.ms += 14 * MINUTE_MS;
  dispatchEvent(new Event('keydown'));
  clock.ms += 14 * MINUTE_MS;
  const data = vault.getUnlockedData();
  clock.ms += 15 * MINUTE_MS;
  dispatchEvent(new Event('pointerdown'));
  expect([vault.isUnlocked(), vault.getUnlockedData(), vault.hasVault()]).toEqual([false, null, true]);
  // `data` was read before the vault was locked, and can still be used.
  expect(data?.quorSeedHex).toMatch(/^0x[0-9a-f]{64}$/);

  // The vault is also locked after 15 minutes if the system clock was set back.
  await vault.unlockVault('secret');
  // After this step the clock shows a time long before the unlocking, so the difference between
  // the two times is negative and would never reach 15 minutes. The time from `performance.now()`,
  // which does not follow the system clock, has to lock the vault.
  clock.ms -= 1_000 * MINUTE_MS;
  expect(vault.isUnlocked()).toBe(true);
  const ranFor = performance.now();
  const running = vi.spyOn(performance, 'now').mockReturnValue(ranFor + 15 * MINUTE_MS);
  expect(vault.isUnlocked()).toBe(false);
  running.mockRestore();

  await vault.unlockVault('secret');
  // A timeout of 0 turns automatic locking off, so even 1,000 minutes change nothing.
  vault.setAutoLockTimeout(0);
  clock.ms += 1_000 * MINUTE_MS;
  expect(vault.isUnlocked()).toBe(true);
  vault.lock();
});

test('a password of 6 digits also becomes the payment PIN; if the password is stored encrypted with a PIN, the user can sign in with that PIN instead', async () => {
  const { vault } = createDevice();
  await vault.createAndLockVault(generate12Words(), 'ann', 'Ann', '135790');
  expect(localStorage.getItem('halvex_vault_pin_bridge_v1')).toBeTruthy();
  expect(localStorage.getItem('quor_payment_pin_hash_v1')).toHaveLength(64);
  // A password that is not 6 digits must remove both entries of the former one. Otherwise `135790`
  // would remain usable as a PIN.
  await vault.createAndLockVault(generate12Words(), 'ann', 'Ann', 'a new password');
  expect(['halvex_vault_pin_bridge_v1', 'quor_payment_pin_hash_v1'].map((key) => localStorage.getItem(key))).toEqual([
    null,
    null,
  ]);

  localStorage.clear();
  await vault.createAndLockVault(generate12Words(), 'ann', 'Ann', 'secret');
  // The one entry is the vault itself: `secret` is not made of 6 digits, so no PIN was stored with
  // it.
  expect(localStorage).toHaveLength(1);
  await writePinBridge('secret', '135790');
  vault.lock();
  await expect(vault.unlockWithPinOrPassword('135791')).rejects.toThrow('Incorrect password');
  expect(await vault.unlockWithPinOrPassword(' 135790 ')).toMatchObject({ quorId: 'ann' });
  vault.lock();
});

/**
 * Series of steps in which a user sets and removes PINs and passwords. After each series, all former PINs and passwords must be refused.
 */
const orders: readonly (readonly [step: 'pin' | 'password' | 'no pin' | 'unlock', secret?: string][])[] = [
  [
    ['password', '123456'],
    ['pin', '4321'],
  ],
  [['password', '123456'], ['pin', '4321'], ['unlock']],
  [
    ['password', '123456'],
    ['pin', '654321'],
    ['pin', '4321'],
  ],
  [
    ['password', '123456'],
    ['pin', '654321'],
    ['password', '111222'],
  ],
  [
    ['password', '123456'],
    ['password', '111222'],
    ['pin', '4321'],
  ],
  [
    ['password', '123456'],
    ['password', 'a new one'],
    ['pin', '4321'],
  ],
  [
    ['pin', '123456'],
    ['pin', '4321'],
    ['password', '111222'],
  ],
  [['pin', '123456'], ['no pin'], ['pin', '4321']],
  [['pin', '4321'], ['pin', '123456'], ['no pin'], ['password', '111222'], ['pin', '9876']],
  [['pin', '4321'], ['password', '123456'], ['unlock'], ['password', '111222'], ['unlock']],
];
test.each(orders.map((steps) => [steps.flat().join(', '), steps] as const))(
  'only the current password opens the account, and only the latest PIN opens the app lock, after these steps: %s',
  async (_what, steps) => {
    const { vault } = createDevice();
    const phrase = generate12Words();
    // An empty `pin` means that no app lock PIN is set. No secret in `used` is empty, so the app
    // lock must then refuse them all.
    let [password, pin] = ['the first password', ''];
    const used = new Set([password]);
    // `password` is read when this runs, so each call stores the same phrase again under the
    // password of that moment.
    const takePassword = () => vault.createAndLockVault(phrase, 'ann', 'Ann', password, { isNewPassword: true });
    await takePassword();
    for (const [step, secret = ''] of steps) {
      if (secret) used.add(secret);
      if (step === 'password') {
        password = secret;
        await takePassword();
      } else if (step === 'unlock') await vault.unlockVault(password);
      else if (step === 'no pin') {
        expect(await disableAppLock(pin)).toBe(true);
        pin = '';
      } else {
        // Replacing a PIN requires the present one, while the first PIN has no predecessor to
        // pass.
        await setAppLockPin(secret, pin ? { currentPin: pin } : {});
        pin = secret;
      }
    }
    vault.lock();
    for (const secret of used) {
      // Turn a refusal into `false`, so that the loop goes on to the next secret. After `password
      // 123456, pin 4321`, three secrets are tried: only `123456` may open the vault, and only
      // `4321` the app lock.
      const opensVault = vault.unlockWithPinOrPassword(secret).then(
        () => true,
        () => false,
      );
      // The secret stands on both sides so that a failure shows which one was wrongly accepted or
      // refused.
      expect([secret, await opensVault]).toEqual([secret, secret === password]);
      clearAppUnlock();
      expect([secret, await verifyAppLockPin(secret)]).toEqual([secret, secret === pin]);
      // Most secrets are wrong for the app lock. Delete the stored attempts each time, so that
      // they do not add up and influence the check of the next secret.
      localStorage.removeItem('halvex_app_lock_attempts_v1');
    }
    vault.lock();
  },
);

test('a tab that was unlocked with the former password cannot bring that password back', async () => {
  // The two vaults have separate ports and clocks but share one storage.
  const [{ vault: here }, { vault: there }] = [createDevice(), createDevice()];
  const phrase = generate12Words();
  await here.createAndLockVault(phrase, 'ann', 'Ann', 'the former', { isNewPassword: true });
  await there.unlockVault('the former');
  await here.createAndLockVault(phrase, 'ann', 'Ann', 'the present', { isNewPassword: true });
  // Keep the copy made with the present password. The outdated tab must leave it as it is, which
  // is compared after its two attempts to change the account.
  const made = waitingCopy();
  // The renaming makes this tab notice that the password was replaced, and it locks itself. The
  // new name is kept all the same, as the other tab's unlocking shows. The ID does not change,
  // because that needs an open vault.
  there.rename('Anna');
  expect(there.isUnlocked()).toBe(false);
  await expect(there.changeQuorId('anna')).rejects.toThrow('locked');
  expect(waitingCopy()).toEqual(made);
  expect(await here.unlockVault('the present')).toMatchObject({ quorId: 'ann', nickname: 'Anna' });
  here.awaitHistory();
  await here.changeQuorId('anna');
  // Changing the ID neither locks the vault nor clears the mark set by `awaitHistory`.
  expect([here.isUnlocked(), here.getUnlockedData()?.quorId, here.lacksHistory()]).toEqual([true, 'anna', true]);
});

test('the account can be unlocked with the fingerprint or face check of the phone', async () => {
  // The fake phone gives the same answer each time, so `unsealSecret` has to return the very
  // password with which the vault is created below.
  const answers = {
    'BiometricKeystore.sealSecret': { ok: true },
    'BiometricKeystore.unsealSecret': { secret: 'secret' },
  };
  const biometrics = createBiometricKeystoreBridge(createFakeNativeBridge(answers));
  const vault = createAccountVault({ port: createFakePort().port, biometrics });
  await vault.createAndLockVault(generate12Words(), 'ann', 'Ann', 'secret');
  expect(vault.hasBiometricBridge()).toBe(false);
  await vault.saveBiometricBridge('secret');
  expect(vault.hasBiometricBridge()).toBe(true);
  vault.lock();
  expect(await vault.unlockWithBiometric()).toMatchObject({ quorId: 'ann' });
  vault.wipeVault();
  expect(vault.hasBiometricBridge()).toBe(false);
  // This device has no `biometrics`, and its storage was just wiped, so the user is sent back to
  // the password.
  await expect(createDevice().vault.unlockWithBiometric()).rejects.toThrow('please enter your master password');
});

test('the password is accepted if another keyboard encodes its characters differently', async () => {
  const { vault } = createDevice();
  // The first spelling has é as one character. The second has an e followed by a combining accent,
  // and full-width digits. Joining the accent alone would not make them equal: the digits must be
  // converted to plain ones as well, as Unicode's compatibility forms do.
  const [asOneSign, asTwo] = ['caf\u00e9 1234', 'cafe\u0301 \uff11\uff12\uff13\uff14'];
  await vault.createAndLockVault(generate12Words(), 'ann', 'Ann', asTwo, { isNewPassword: true });
  expect(await vault.unlockVault(asOneSign)).toMatchObject({ quorId: 'ann' });
  vault.lock();
});
