/** Handle and password bring the account back wherever the app says so. */
import { expect, test, vi } from 'vitest';
import { runGateway } from '../../server/testing/runGateway';
import { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import { setCustomGatewayOrigin } from '../foundation/origin';
import type { Contact } from '../foundation/records';
import { onWindowEvent } from '../foundation/windowEvents';
import { blockPeer, saveBlocklist } from '../messaging/contacts/blocklist';
import type { AccountHost } from './accountServices';
import { fetchCloudCopy } from './cloudCopy';
import { generate12Words } from './seedDerivation';
import { lastingDevices } from './testing/lastingDevice';

const { gateway, newDevice } = lastingDevices();
const PASSWORD = 'first one';
let handles = 0;

async function signUp(host?: Partial<AccountHost>) {
  const [device, secret, quorId] = [newDevice(), generate12Words(), `fay_${++handles}`];
  const page = await device.start(undefined, host);
  await page.installAccount({ secret, quorId, password: PASSWORD, isNew: true });
  page.enter();
  return { device, secret, quorId, page };
}
const look = async (quorId: string, password = PASSWORD, httpBase = gateway().origin) => {
  const found = await fetchCloudCopy({ httpBase }, quorId, password);
  return typeof found === 'string' ? found : found.mnemonic;
};

test('another gateway gets the phrase without the password, and so does one that has lost its data', async () => {
  const { device, secret, quorId, page: first } = await signUp();
  expect(await first.online()).toBe(true);
  let other = await runGateway();
  const { origin } = other;
  setCustomGatewayOrigin(origin);
  for (const what of ['another gateway', 'the same without its data']) {
    const page = await device.start();
    // The first request may still take the connection to the one that ended.
    await expect.poll(() => look(quorId, PASSWORD, origin), { message: what }).toBe('none');
    expect(await page.online(), what).toBe(true);
    expect(await look(quorId, PASSWORD, origin), what).toBe(secret);
    expect(page.accountVault.accountInVault(), what).toEqual({ quorId, wayBack: 'handle' });
    await other.stop();
    other = await runGateway({ port: Number(new URL(origin).port) });
  }
});

test('until a gateway has the phrase, nobody is told that handle and password bring the account back', async () => {
  const { device, quorId, page: first } = await signUp();
  await first.online();
  setCustomGatewayOrigin((await runGateway()).origin);
  const page = await device.start();
  expect(page.accountVault.accountInVault()).toEqual({ quorId, wayBack: 'words' });
});

test('a gateway that was set back to an older copy gets the present one again, once for each login', async () => {
  const puts = vi.fn();
  let says: object | undefined;
  const { quorId, page } = await signUp({
    async fetch(...request) {
      if (request[0].endsWith('/put')) puts();
      return says && request[0].includes('/phrase?') ? Response.json(says) : fetchWithTimeout(...request);
    },
  });
  await page.online();
  for (const [ago, count] of [
    [0, 1],
    [3_600_000, 2],
  ] as const) {
    says = { quor_id: quorId, password_set_at: Date.now() - ago };
    await page.online();
    await page.accountCopy.sync();
    expect(puts, `set ${ago} ms ago`).toHaveBeenCalledTimes(count);
  }
});

test('where a new copy takes the password, the user is asked for it once after each login', async () => {
  const { device, secret, quorId, page: first } = await signUp();
  await first.online();
  await first.publish(quorId);
  // From a file of the time before the new handle.
  const laptop = newDevice();
  let page = await laptop.start();
  await page.installAccount({ secret, quorId, password: PASSWORD });
  page = await device.start();
  await page.unlock(PASSWORD);
  const newHandle = `${quorId}_b`;
  await page.accountVault.changeQuorId(newHandle);
  // The people know of it, and the phrase's copy has not left yet.
  const locked = {
    fetch: async (...request: Parameters<typeof fetchWithTimeout>) =>
      request[0].endsWith('/put') ? new Response('', { status: 503 }) : fetchWithTimeout(...request),
  };
  page = await device.start(undefined, locked);
  expect(await page.online()).toBe(false);

  page = await laptop.start();
  const asked = vi.fn();
  onWindowEvent('halvex:vault:copy-missing', asked);
  page.enter();
  expect([await page.online(), await page.accountCopy.sync()]).toEqual([false, false]);
  expect(asked).toHaveBeenCalledOnce();
  expect(page.accountVault.accountInVault()).toEqual({ quorId: newHandle, wayBack: 'words' });
  await page.unlock(PASSWORD);
  expect(await page.accountCopy.sync()).toBe(true);
  expect(await look(newHandle)).toBe(secret);
  expect(page.accountVault.accountInVault()).toEqual({ quorId: newHandle, wayBack: 'handle' });
});

test('a password that nobody has confirmed for the account opens this device alone', async () => {
  const { device, secret, quorId, page: first } = await signUp();
  await first.online();
  await first.publish(quorId);
  await first.installAccount({ secret, quorId, password: 'mistyped' });
  const page = await device.start();
  await page.accountVault.unlockVault('mistyped');
  await page.online();
  expect([await look(quorId, 'mistyped'), await look(quorId)]).toEqual(['wrong password', secret]);
});

const hotel = () => new Response('<h1>Welcome</h1>');
test.each([
  ['a gateway that answers with no more than a status', () => new Response(null, { status: 204 }), undefined, 'handle'],
  ['a gateway that answers with a text', () => new Response('stored', { status: 201 }), undefined, 'handle'],
  ['the page of a hotel', hotel, hotel, 'words'],
])('an upload to %s', async (_what, answer, health, wayBack) => {
  const { page, quorId } = await signUp({
    async fetch(...request) {
      if (request[0].endsWith('/put')) return answer();
      return (request[0].endsWith('/health') && health?.()) || fetchWithTimeout(...request);
    },
  });
  expect(await page.online()).toBe(wayBack === 'handle');
  expect(page.accountVault.accountInVault()).toEqual({ quorId, wayBack });
});

test('a hundred large groups leave room for friends and blocked people', async () => {
  const { quorId, page: first } = await signUp();
  const did = () => `did:quor:${crypto.randomUUID().replaceAll('-', '')}`;
  const [bob, stalker]: Contact[] = ['Bob', 'Stalker'].map((name) => ({ did: did(), name }));
  const groups = Array.from({ length: 100 }, (_, i) => ({
    did: `did:quor:group:${did().slice(-16)}`,
    name: `Group ${i}`,
    isGroup: true,
    memberDids: Array.from({ length: 199 }, did),
  }));
  await first.setFriends(() => [bob!, ...groups]);
  saveBlocklist(blockPeer([], stalker!.did, stalker!.name));
  expect(await first.online()).toBe(true);

  const tellTooManyPeople = vi.fn();
  const page = await newDevice().start(undefined, { tellTooManyPeople });
  const typed = { text: '', quorId, nickname: '', password: PASSWORD, confirmPassword: '' };
  expect(await page.gateActions.restore(typed)).toHaveProperty('data');
  page.enter();
  await page.online();
  expect([(await page.friends()).length, page.blocked()]).toEqual([101, ['Stalker']]);

  const longNamed = Array.from({ length: 2_500 }, () => ({ did: did(), name: Array.from({ length: 10 }, did).join() }));
  await page.setFriends((all) => [...all, ...longNamed]);
  expect(tellTooManyPeople).not.toHaveBeenCalled();
  await page.online();
  expect(tellTooManyPeople).toHaveBeenCalled();
});
