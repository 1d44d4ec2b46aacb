/** A password that was typed on one device holds nowhere else before its user has said so. */
import { expect, test } from 'vitest';
import { onWindowEvent } from '../foundation/windowEvents';
import { fetchCloudCopy } from './cloudCopy';
import { buildEncryptedMigrationPayload } from './migrationLink';
import { settlePassword } from './ownPassword';
import { generate12Words } from './seedDerivation';
import { lastingDevices, type Page } from './testing/lastingDevice';
import { waitingCopy } from './vaultRecord';

const { gateway, newDevice } = lastingDevices();
const OWN = 'my own password';
let people = 0;

/** Her phone is online, unless the gateway has yet to hear of her. */
async function createAnn({ isOnline = true } = {}) {
  const [secret, quorId, phone] = [generate12Words(), `ann_${++people}`, newDevice()];
  const page = await phone.start();
  await page.installAccount({ secret, quorId, password: OWN, isNew: true });
  page.enter();
  if (isOnline) {
    await page.online();
    await page.publish(quorId);
  }
  async function opens(password: string) {
    // Wrong ones that were tried before no longer count.
    gateway().advance(3_600_000);
    return typeof (await fetchCloudCopy({ httpBase: gateway().origin }, quorId, password)) !== 'string';
  }
  return { secret, quorId, phone, opens };
}
const never = async () => {
  throw new Error('Nobody is to be asked');
};

test('a pairing password opens its code and nothing else, whether the gateway knows the account or not', async () => {
  for (const isOnline of [true, false]) {
    const { secret, quorId, phone, opens } = await createAnn({ isOnline });
    const text = await buildEncryptedMigrationPayload({ mnemonic: secret, quorId, passphrase: 'for the code' });
    const typed = {
      text,
      pairingPassword: 'for the code',
      password: OWN,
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
    expect([await opens('for the code'), await opens(OWN)]).toEqual([false, true]);
  }
});

/** She types another one, on a new laptop if no device is given. */
async function mistype({ secret, quorId }: Awaited<ReturnType<typeof createAnn>>, device = newDevice()) {
  const page = await device.start();
  await page.installAccount({ secret, quorId, password: 'of the laptop' });
  expect(waitingCopy()).toBe(null);
  page.enter();
  await page.online();
  // A reload locks the vault, and the question is still there.
  const next = await device.start();
  expect(next.accountVault.lacksOwnPassword()).toBe(true);
  return next;
}
const isSettled = async (page: Page) => {
  await page.online();
  return !page.accountVault.lacksOwnPassword();
};

test.each(['a new device', 'her phone'])(
  'her own password opens %s again, where she has typed another one',
  async (where) => {
    const ann = await createAnn();
    const page = await mistype(ann, where === 'her phone' ? ann.phone : undefined);
    expect([await ann.opens('of the laptop'), await ann.opens(OWN)]).toEqual([false, true]);
    expect(await settlePassword(page.accountVault, 'neither', never)).toBe('wrong password');
    expect(await settlePassword(page.accountVault, OWN, never)).toBe(null);
    expect([await isSettled(page), await page.accountVault.opensWith(OWN)]).toEqual([true, true]);
    expect([await ann.opens('of the laptop'), await ann.opens(OWN)]).toEqual([false, true]);
  },
);

test('the password of the new device holds on all of them only once she has agreed', async () => {
  const ann = await createAnn();
  const page = await mistype(ann);
  expect(await settlePassword(page.accountVault, 'of the laptop', async () => false)).toBe('kept');
  expect([await isSettled(page), await ann.opens(OWN)]).toEqual([false, true]);
  expect(await settlePassword(page.accountVault, 'of the laptop', async () => true)).toBe(null);
  expect([await isSettled(page), await ann.opens('of the laptop'), await ann.opens(OWN)]).toEqual([true, true, false]);
});

test('where the gateway has no copy, she agrees to the password here, and it has one', async () => {
  const ann = await createAnn({ isOnline: false });
  const page = await mistype(ann);
  expect(await ann.opens('of the laptop')).toBe(false);
  expect(await settlePassword(page.accountVault, 'of the laptop', async () => false)).toBe('kept');
  expect(await isSettled(page)).toBe(false);
  expect(await settlePassword(page.accountVault, 'of the laptop', async () => true)).toBe(null);
  expect([await isSettled(page), await ann.opens('of the laptop')]).toEqual([true, true]);
});
