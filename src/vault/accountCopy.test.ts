import { expect, onTestFinished, test, vi } from 'vitest';
import { deviceSettings } from '../device/deviceSettings';

import { sharedClock } from '../foundation/clock';
import { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import { isContactListDue } from '../foundation/pendingDeviceTransfer';
import type { Fields } from '../foundation/readers';
import type { Contact } from '../foundation/records';
import { onWindowEvent } from '../foundation/windowEvents';
import { ProfileStore } from '../messaging/stored/profileStore';
import type { AccountHost } from './accountServices';
import { openLongText, sealLongText } from './passwordBox';
import { deriveKeys, generate12Words } from './seedDerivation';
import { setUpTestDevices } from './testing/testDevices';

const [bob, cal]: Contact[] = ['b', 'c'].map((letter) => ({ did: `did:quor:${letter.repeat(32)}`, name: letter }));

const { gateway, newDevice } = setUpTestDevices();

let handles = 0;

/** Creates a new account on this device. */
async function signUp(device = newDevice()) {
  const [secret, quorId] = [generate12Words(), `new_${++handles}`];
  const page = await device.start();
  await page.installAccount({ secret, quorId, password: 'first one', isNew: true });
  page.enter();
  return { secret, quorId, page };
}

test("if the login page of a hotel's Wi-Fi answers in place of the gateway, a new device keeps waiting for the contact list", async () => {
  const { secret, quorId, page: first } = await signUp();
  await first.setFriends((all) => [...all, bob!]);
  expect(await first.online()).toBe(true);

  const network: { answer?: () => Response } = {};
  const page = await newDevice().start(undefined, {
    fetch: async (...request) => network.answer?.() ?? fetchWithTimeout(...request),
  });
  await page.installAccount({ secret, quorId, password: 'another', isNewPassword: true });
  page.enter();
  for (const answer of [new Response('<h1>Welcome</h1>'), new Response('<h1>Not found</h1>', { status: 404 })]) {
    network.answer = () => answer.clone();
    expect(await page.online()).toBe(false);
  }
  network.answer = undefined;
  expect([await page.online(), await page.friends()]).toEqual([true, ['b']]);
});

test.each([
  ['it answers "not found"', () => Response.json({ error: 'not found' }, { status: 404 })],
  ['it answers "not allowed"', () => new Response('Method Not Allowed', { status: 405 })],
  ['it answers with a web page', () => new Response('<!doctype html>')],
])(
  'if a gateway cannot store contact lists (%s), 30 contacts are stored and restored together with the encrypted recovery phrase',
  async (_what, refuse) => {
    const host: Partial<AccountHost> = {
      fetch: async (...request) => (request[0].includes('vault/people') ? refuse() : fetchWithTimeout(...request)),
    };
    const [secret, quorId] = [generate12Words(), `new_${++handles}`];
    const laptop = newDevice();
    let page = await laptop.start(undefined, host);
    await page.installAccount({ secret, quorId, password: 'first one', isNew: true });
    page.enter();
    expect(await page.online()).toBe(true);
    const trip: Contact = { did: `did:quor:group:${'1'.repeat(16)}`, name: 'Trip', isGroup: true };
    const others = Array.from({ length: 40 }, (_, i) => ({
      did: `did:quor:${String(i).padStart(32, '0')}`,
      name: `${i}`,
    }));
    await page.setFriends(() => [trip, bob!, ...others]);
    expect(await page.online()).toBe(true);
    // Log in while the vault is locked. When the user then unlocks it, the app encrypts the recovery phrase for the gateway again.
    page = await laptop.start(undefined, host);
    expect(await page.online()).toBe(true);
    await page.unlock('first one');
    expect(await page.online()).toBe(true);

    page = await newDevice().start(undefined, host);
    const typed = { text: '', quorId, nickname: '', password: 'first one', confirmPassword: '' };
    expect(await page.gateActions.restore(typed)).toHaveProperty('data');
    page.enter();
    expect([await page.online(), isContactListDue()]).toEqual([true, false]);
    const contacts = await page.contactStore.loadContacts();
    expect([contacts.length, contacts[0], contacts[1]]).toMatchObject([30, trip, bob!]);
  },
);

test('if a new device first uses a gateway that does not have the contact list, it still gets all contacts later from the gateway that has it', async () => {
  const { secret, quorId, page: first } = await signUp();
  await first.setFriends((all) => [...all, bob!]);
  await first.online();
  const laptop = newDevice();
  let page = await laptop.start(undefined, {
    async fetch(...request) {
      if (!request[0].includes('vault/people')) return fetchWithTimeout(...request);
      return request[1]?.method ? Response.json({ rev: 1 }) : Response.json({ error: 'none' }, { status: 404 });
    },
  });
  await page.installAccount({ secret, quorId, password: 'first one', isNewPassword: true });
  page.enter();
  await page.setFriends((all) => [...all, cal!]);
  expect([await page.online(), await page.friends()]).toEqual([true, ['c']]);
  page = await laptop.start();
  expect([await page.online(), await page.friends()]).toEqual([true, ['b', 'c']]);
});

test('if the user hides their presence on another device, this device hides it before it adds a friend who could see it', async () => {
  const [laptop, phone] = [newDevice(), newDevice()];
  let { secret, quorId, page } = await signUp(laptop);
  await page.online();
  page = await phone.start();
  await page.installAccount({ secret, quorId, password: 'first one', isNewPassword: true });
  page.enter();
  await page.online();

  page = await laptop.start();
  ProfileStore.save({ ...ProfileStore.load(), presence: 'hidden', presenceAt: Date.now() });
  await page.setFriends(() => [bob!]);
  await page.online();
  page = await phone.start();
  const { restoreKnown } = page.contactStore;
  const modes: string[] = [];
  vi.spyOn(page.contactStore, 'restoreKnown').mockImplementation((...given) => {
    modes.push(deviceSettings.presenceMode.get());
    return restoreKnown(...given);
  });
  await page.online();
  expect([modes, await page.friends()]).toEqual([['hidden'], ['b']]);
});

test('a device learns that the user changed the password on another device, and can take over the new password', async () => {
  const laptop = newDevice();
  let { secret, quorId, page } = await signUp(laptop);
  await page.online();
  const phone = await newDevice().start();
  await phone.installAccount({ secret, quorId, password: 'the new one', isNewPassword: true });
  phone.enter();
  expect(await phone.online()).toBe(true);

  page = await laptop.start();
  await page.unlock('first one');
  const told = vi.fn();
  onWindowEvent('halvex:vault:password-changed', told);
  expect(await page.online()).toBe(false);
  expect(told).toHaveBeenCalledOnce();
  expect(await page.accountVault.takeOverPassword('first one')).toBe('wrong password');
  expect(await page.accountVault.takeOverPassword('the new one')).toBe(null);
  page = await laptop.start();
  await expect(page.unlock('first one')).rejects.toThrow('Incorrect password');
  await page.unlock('the new one');
  expect(await page.online()).toBe(true);
});

test('a signed-out device can be unlocked with a password that was set on another device meanwhile', async () => {
  const laptop = newDevice();
  let { secret, page } = await signUp(laptop);
  await page.setFriends((all) => [...all, bob!]);
  await page.signOut();
  // The user has also changed the handle on the other device.
  const quorId = `new_${++handles}`;
  const phone = await newDevice().start();
  await phone.installAccount({ secret, quorId, password: 'the new one', isNewPassword: true });
  phone.enter();
  expect(await phone.online()).toBe(true);
  await phone.publish(quorId);

  page = await laptop.start();
  const wrong = { isWrongPassword: true };
  expect(await page.gateActions.unlock('the new one')).toMatchObject(wrong);
  expect(await page.gateActions.unlockByGateway('a typo')).toMatchObject(wrong);
  expect(page.accountVault.isSignedOut()).toBe(true);
  expect(await page.gateActions.unlockByGateway('the new one')).toMatchObject({ data: { mnemonic: secret, quorId } });
  page.enter();
  expect(await page.friends()).toEqual(['b']);
  await page.signOut();
  await expect(page.unlock('first one')).rejects.toThrow('Incorrect password');
  await page.unlock('the new one');
  expect([await page.online(), await page.friends()]).toEqual([true, ['b']]);
});

test('if another account is installed while the gateway checks a password of the former account, the new account stays', async () => {
  const laptop = newDevice();
  let { quorId, page } = await signUp(laptop);
  expect(await page.online()).toBe(true);
  await page.signOut();
  const arriving = generate12Words();
  page = await laptop.start(undefined, {
    async fetch(...request) {
      const answer = await fetchWithTimeout(...request);
      if (request[0].endsWith('vault/fetch'))
        await page.installAccount({ secret: arriving, quorId: `${quorId}_b`, password: 'another', isNew: true });
      return answer;
    },
  });
  expect(await page.gateActions.unlockByGateway('first one')).toMatchObject({ isWrongPassword: true });
  expect(await page.accountVault.revealMnemonic('another')).toBe(arriving);
});

test('if a user changes their handle back to a former one, all their devices use the former handle again', async () => {
  const laptop = newDevice();
  let { secret, quorId, page } = await signUp(laptop);
  await page.online();
  await page.publish(quorId);
  await page.accountVault.changeQuorId(`${quorId}_b`);
  await page.online();
  await page.publish(`${quorId}_b`);

  const phone = newDevice();
  page = await phone.start(undefined, { checkAvailability: async () => ({ available: true, reason: 'self' }) });
  const typed = { text: secret, quorId, nickname: '', password: 'the new one', confirmPassword: 'the new one' };
  expect(await page.gateActions.restore(typed)).toHaveProperty('data');
  page.enter();
  for (const device of [phone, laptop]) {
    if (device === laptop) page = await laptop.start();
    await page.online();
    expect(page.accountVault.getVaultHints()?.quorId).toBe(quorId);
  }
});

test('a contact list with five thousand people can be stored at the gateway', async () => {
  const { page } = await signUp();
  const did = (i: number) => `did:quor:${i.toString(16).padStart(32, '0')}`;
  await page.setFriends(() =>
    Array.from({ length: 5_000 }, (_, i) => ({
      did: did(i),
      name: `Somebody ${i}`,
      avatarEmoji: '🦊',
      remark: 'from work',
    })),
  );
  const warn = vi.spyOn(console, 'warn');
  expect(await page.online()).toBe(true);
  // Ignore warnings of earlier tests, whose code may still be running.
  expect(warn.mock.calls.filter(([text]) => String(text).startsWith('[AccountCopy]'))).toEqual([]);
});

test('an older version of the app keeps the fields that a newer version has added to the contact list at the gateway', async () => {
  const laptop = newDevice();
  const { secret, page: first } = await signUp(laptop);
  const { quorSeedHex: seedHex } = await deriveKeys(secret);
  await first.setFriends((all) => [...all, bob!]);
  let copy: Fields = {};
  let isNewer = true;
  const host: Partial<AccountHost> = {
    async fetch(url, options, ...rest) {
      if (!url.endsWith('vault/people') || !options?.body) return fetchWithTimeout(url, options, ...rest);
      const body = JSON.parse(String(options.body));
      copy = JSON.parse((await openLongText(body.sealed, seedHex))!);
      if (isNewer) {
        const contacts = (copy.contacts as Contact[]).map((one) => ({
          ...one,
          colour: 'red',
          decidedAt: { colour: 9e12 },
        }));
        const blocked = [{ did: cal!.did, name: 'c', updatedAt: 1, reason: 'spam' }];
        const newer = { ...copy, contacts, blocked, self: [{ nickname: 'Ada', motto: 'Tea' }], stickers: ['cat'] };
        body.sealed = await sealLongText(JSON.stringify(newer), seedHex);
      }
      return fetchWithTimeout(url, { ...options, body: JSON.stringify(body) }, ...rest);
    },
  };
  expect(await (await laptop.start(undefined, host)).online()).toBe(true);
  isNewer = false;
  // In the first round, this device has just received the fields that a newer version of the app has added. In the second round, it reads them
  // from its own storage.
  for (const muted of [true, false]) {
    const page = await laptop.start(undefined, host);
    await page.online();
    await page.setFriends((all) => all.map((one) => ({ ...one, muted })));
    expect(await page.online()).toBe(true);
    expect(copy).toMatchObject({
      contacts: [{ did: bob!.did, colour: 'red', decidedAt: { colour: 9e12 } }],
      blocked: [{ reason: 'spam' }],
      self: [{ motto: 'Tea' }],
      stickers: ['cat'],
    });
  }
});

test('the user is warned if contacts were restored from an old copy, and a device in use renews its copy every week', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const days = (n: number) => vi.setSystemTime(Date.now() + n * 86_400_000);
  const laptop = newDevice();
  let { secret, quorId, page } = await signUp(laptop);
  await page.setFriends((all) => [...all, bob!]);
  const firstDay = Date.now();
  await page.online();

  const kept: Response[] = [];
  /**
   * Installs the account on another phone. `isOld`: the gateway hides its newest copy of the contact list and returns the first one.
   * Returns the friends on that phone, and `told`: the dates of old copies of which the user was warned.
   */
  async function arrive(isOld = false) {
    const tellOldPeople = vi.fn<AccountHost['tellOldPeople']>();
    const phone = await newDevice().start(undefined, {
      tellOldPeople,
      async fetch(...[url, ...rest]) {
        if (isOld && url.includes('people?rev=')) return kept[0]!.clone();
        const answer = await fetchWithTimeout(url, ...rest);
        if (url.includes('people?rev=')) kept.push(answer.clone());
        return answer;
      },
    });
    await phone.installAccount({ secret, quorId, password: 'first one', isNewPassword: true });
    phone.enter();
    await phone.online();
    return { friends: await phone.friends(), told: tellOldPeople.mock.calls.flat() };
  }
  expect(await arrive()).toEqual({ friends: ['b'], told: [] });

  // During the next month, the user removes one friend and changes nothing else.
  page = await laptop.start();
  await page.setFriends(() => []);
  await page.online();
  for (let week = 0; week < 4; week++) {
    days(7.5);
    expect(await page.online()).toBe(true);
  }
  expect(await arrive()).toEqual({ friends: [], told: [] });
  expect(await arrive(true)).toEqual({ friends: ['b'], told: [firstDay] });
});

test('if the contact list at the gateway cannot be decrypted, it is replaced only after the user agrees', async () => {
  const { secret, quorId, page: first } = await signUp();
  await first.setFriends((all) => [...all, bob!]);
  expect(await first.online()).toBe(true);

  let isSpoiled = true;
  const mayGiveUpPeople = vi.fn(async () => false);
  const arrive = async () => {
    const phone = await newDevice().start(undefined, {
      mayGiveUpPeople,
      async fetch(...[url, ...rest]) {
        const answer = await fetchWithTimeout(url, ...rest);
        if (!isSpoiled || !url.includes('people?rev=')) return answer;
        return Response.json({ ...(await answer.json()), sealed: 'AAAA.AAAA.AAAA' });
      },
    });
    await phone.installAccount({ secret, quorId, password: 'first one', isNewPassword: true });
    phone.enter();
    return phone;
  };
  const patient = await arrive();
  await patient.setFriends((all) => [...all, cal!]);
  expect([await patient.online(), await patient.friends()]).toEqual([false, ['c']]);
  isSpoiled = false;
  expect([await patient.online(), await patient.friends()]).toEqual([true, ['b', 'c']]);
  expect(mayGiveUpPeople).toHaveBeenCalledOnce();

  isSpoiled = true;
  mayGiveUpPeople.mockResolvedValue(true);
  const other = await arrive();
  expect([await other.online(), await other.friends()]).toEqual([true, []]);
});

// This test must be the last one in the file, because it changes the shared clock, which all tests of a file use.
test("a password and handle that were chosen while the device's clock was slow still replace the older ones", async () => {
  const { secret, page: laptop } = await signUp();
  const quorId = `new_${++handles}`;
  expect(await laptop.online()).toBe(true);
  await gateway().advance(7_200_000);
  const now = Date.now;
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => now() - 7_200_000);
  const phone = await newDevice().start();
  await phone.installAccount({ secret, quorId, password: 'the new one', isNewHandle: true, isNewPassword: true });
  phone.enter();
  const hear = sharedClock.ask();
  hear({ ts: now() });
  expect(await phone.online()).toBe(true);
  expect(phone.accountVault.getVaultHints()).toMatchObject({ quorId });
  clock.mockRestore();
  const typed = { text: '', quorId, nickname: '', password: 'the new one', confirmPassword: '' };
  expect(await (await newDevice().start()).gateActions.restore(typed)).toHaveProperty('data');
});
