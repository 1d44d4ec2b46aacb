/**
 * A user restores their account on a device by its recovery phrase, but types another password than on their other devices. That password
 * must open only this device, until the user agrees that it replaces the former one on all devices.
 */
import { expect, test } from 'vitest';
import { onWindowEvent } from '../foundation/windowEvents';
import { fetchCloudCopy } from './cloudCopy';
import { buildEncryptedMigrationPayload } from './migrationLink';
import { answerPasswordQuestion } from './ownPassword';
import { generate12Words } from './seedDerivation';
import { type Page, setUpTestDevices } from './testing/testDevices';
import { waitingCopy } from './vaultRecord';

const { gateway, newDevice } = setUpTestDevices();
const ACCOUNT_PASSWORD = 'my own password';
let people = 0;

/** Creates an account on a phone. With `isOnline: false`, the gateway does not know the account yet. */
async function createAnn({ isOnline = true } = {}) {
  const [secret, quorId, phone] = [generate12Words(), `ann_${++people}`, newDevice()];
  const page = await phone.start();
  await page.installAccount({ secret, quorId, password: ACCOUNT_PASSWORD, isNew: true });
  page.enter();
  if (isOnline) {
    await page.online();
    await page.publish(quorId);
  }
  async function opens(password: string) {
    // Let an hour pass, so that the gateway forgets earlier wrong passwords.
    gateway().advance(3_600_000);
    return typeof (await fetchCloudCopy({ httpBase: gateway().origin }, quorId, password)) !== 'string';
  }
  return { secret, quorId, phone, opens };
}
const never = async () => {
  throw new Error('Nobody is to be asked');
};

test('the password that protects the QR code for another device does not unlock the account on any device, even if the gateway does not know the account', async () => {
  for (const isOnline of [true, false]) {
    const { secret, quorId, phone, opens } = await createAnn({ isOnline });
    const text = await buildEncryptedMigrationPayload({ mnemonic: secret, quorId, passphrase: 'for the code' });
    const typed = {
      text,
      pairingPassword: 'for the code',
      password: ACCOUNT_PASSWORD,
      confirmPassword: '',
      quorId: '',
      nickname: '',
    };
    const laptop = newDevice();
    let page = await laptop.start();
    expect(await page.gateActions.restore(typed)).toHaveProperty('data');
    page.enter();
    await page.online();
    expect(await page.accountVault.opensWith('for the code')).toBe(false);

    page = await phone.start();
    let told = false;
    onWindowEvent('halvex:vault:password-changed', () => {
      told = true;
    });
    expect([await page.online(), told]).toEqual([true, false]);
    expect([await opens('for the code'), await opens(ACCOUNT_PASSWORD)]).toEqual([false, true]);
  }
});

/** Installs the account with a wrong password, on a new laptop if no device is given. */
async function mistype({ secret, quorId }: Awaited<ReturnType<typeof createAnn>>, device = newDevice()) {
  const page = await device.start();
  await page.installAccount({ secret, quorId, password: 'of the laptop' });
  expect(waitingCopy()).toBe(null);
  page.enter();
  await page.online();
  // The app still knows after a reload that it has to ask for the account's password.
  const next = await device.start();
  expect(next.accountVault.lacksOwnPassword()).toBe(true);
  return next;
}
const isSettled = async (page: Page) => {
  await page.online();
  return !page.accountVault.lacksOwnPassword();
};

test.each(['a new device', 'the phone on which it was created'])(
  "a device on which the user has restored their account with a mistyped password can still switch to the account's real password: %s",
  async (where) => {
    const ann = await createAnn();
    const page = await mistype(ann, where === 'the phone on which it was created' ? ann.phone : undefined);
    expect([await ann.opens('of the laptop'), await ann.opens(ACCOUNT_PASSWORD)]).toEqual([false, true]);
    expect(await answerPasswordQuestion(page.accountVault, 'neither', never)).toBe('wrong password');
    expect(await answerPasswordQuestion(page.accountVault, ACCOUNT_PASSWORD, never)).toBe(null);
    expect([await isSettled(page), await page.accountVault.opensWith(ACCOUNT_PASSWORD)]).toEqual([true, true]);
    expect([await ann.opens('of the laptop'), await ann.opens(ACCOUNT_PASSWORD)]).toEqual([false, true]);
  },
);

test('if the user types a new password on a new device, it replaces the password on all devices only if the user agrees', async () => {
  const ann = await createAnn();
  const page = await mistype(ann);
  expect(await answerPasswordQuestion(page.accountVault, 'of the laptop', async () => false)).toBe('kept');
  expect([await isSettled(page), await ann.opens(ACCOUNT_PASSWORD)]).toEqual([false, true]);
  expect(await answerPasswordQuestion(page.accountVault, 'of the laptop', async () => true)).toBe(null);
  expect([await isSettled(page), await ann.opens('of the laptop'), await ann.opens(ACCOUNT_PASSWORD)]).toEqual([
    true,
    true,
    false,
  ]);
});

test('if the gateway has no copy of a restored account, it gets one only after the user has agreed that the password of this device becomes the one on all devices', async () => {
  const ann = await createAnn({ isOnline: false });
  const page = await mistype(ann);
  expect(await ann.opens('of the laptop')).toBe(false);
  expect(await answerPasswordQuestion(page.accountVault, 'of the laptop', async () => false)).toBe('kept');
  expect(await isSettled(page)).toBe(false);
  expect(await answerPasswordQuestion(page.accountVault, 'of the laptop', async () => true)).toBe(null);
  expect([await isSettled(page), await ann.opens('of the laptop')]).toEqual([true, true]);
});
