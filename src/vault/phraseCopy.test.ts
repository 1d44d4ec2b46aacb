/** Whenever the app says that the user can sign in with handle and password, this must work. */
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
import { setUpTestDevices } from './testing/testDevices';

const { gateway, newDevice } = setUpTestDevices();
const ACCOUNT_PASSWORD = 'first one';
/**
 * The counter is raised before each use, so the first account is fay_1, the next fay_2, and no two
 * tests here compete for the same handle.
 */
let handles = 0;

/**
 * Creates an account with fresh words and a new handle on a new device, and opens the app with it.
 * It does not wait for the gateway, so a test that needs the uploaded copy has to await
 * `page.online()` first. Tests pass `host` to replace single services, such as `fetch`.
 */
async function signUp(host?: Partial<AccountHost>) {
  const [device, secret, quorId] = [newDevice(), generate12Words(), `fay_${++handles}`];
  const page = await device.start(undefined, host);
  await page.installAccount({ secret, quorId, password: ACCOUNT_PASSWORD, isNew: true });
  page.enter();
  return { device, secret, quorId, page };
}
/**
 * Gives the recovery phrase itself, or the text with which the fetch was refused, such as 'none'
 * or 'wrong password', so one comparison covers both outcomes. The default origin is read at each
 * call, not when the file loads.
 */
const look = async (quorId: string, password = ACCOUNT_PASSWORD, httpBase = gateway().origin) => {
  const found = await fetchCloudCopy({ httpBase }, quorId, password);
  return typeof found === 'string' ? found : found.mnemonic;
};

test('a gateway that is new, or that has lost its data, gets the encrypted recovery phrase even while the vault is locked', async () => {
  const { device, secret, quorId, page: first } = await signUp();
  expect(await first.online()).toBe(true);
  let other = await runGateway();
  // The origin outlives the server: the restart at the end of each round uses the same port, so
  // the custom origin set here stays right for the second round.
  const { origin } = other;
  setCustomGatewayOrigin(origin);
  for (const what of ['another gateway', 'the same without its data']) {
    // The new page is never unlocked in this loop, so the upload has to work without the password
    // being entered.
    const page = await device.start();
    // Try again if the first request fails, because it may still use the connection to the old gateway, which was
    // stopped.
    await expect.poll(() => look(quorId, ACCOUNT_PASSWORD, origin), { message: what }).toBe('none');
    expect(await page.online(), what).toBe(true);
    expect(await look(quorId, ACCOUNT_PASSWORD, origin), what).toBe(secret);
    expect(page.accountVault.accountInVault(), what).toEqual({ quorId, wayBack: 'handle' });
    await other.stop();
    // The same address now answers without the data of the first round, which is what a gateway
    // that lost its data looks like to the app.
    other = await runGateway({ port: Number(new URL(origin).port) });
  }
});

test('before an account is replaced, the user is told to keep the recovery phrase if the gateway has no encrypted copy of it yet', async () => {
  const { device, quorId, page: first } = await signUp();
  await first.online();
  setCustomGatewayOrigin((await runGateway()).origin);
  // The new page does not go online before it is asked. Although the first gateway has a copy, the
  // answer must be 'words', because the copy has to be on the gateway that is in use now.
  const page = await device.start();
  expect(page.accountVault.accountInVault()).toEqual({ quorId, wayBack: 'words' });
});

test('a gateway that was restored from an older backup gets the newest encrypted recovery phrase after the next login', async () => {
  const puts = vi.fn();
  // While this is undefined, as during the sign-up, all requests reach the real gateway. Once set,
  // it replaces just the answer about the phrase; uploads are counted and still sent on.
  let says: object | undefined;
  const { quorId, page } = await signUp({
    async fetch(...request) {
      if (request[0].endsWith('/put')) puts();
      return says && request[0].includes('/phrase?') ? Response.json(says) : fetchWithTimeout(...request);
    },
  });
  await page.online();
  // The counts are running totals, because the mock is not reset. The sign-up makes the first
  // upload; a password date of now adds none, so the total stays 1. A date one hour back shows a
  // gateway that is behind, so one more upload makes 2.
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

test('if the recovery phrase has to be encrypted for the gateway again, the app asks for the password once after each login', async () => {
  const { device, secret, quorId, page: first } = await signUp();
  await first.online();
  await first.publish(quorId);
  // The user installs the account on a laptop, and then changes the handle on the first device.
  const laptop = newDevice();
  let page = await laptop.start();
  await page.installAccount({ secret, quorId, password: ACCOUNT_PASSWORD });
  page = await device.start();
  await page.unlock(ACCOUNT_PASSWORD);
  const newHandle = `${quorId}_b`;
  await page.accountVault.changeQuorId(newHandle);
  // The gateway accepts the contact list, which contains the new handle, but refuses the encrypted recovery phrase.
  const locked = {
    // Just the upload of the phrase gets a 503. Everything else reaches the real gateway, so the
    // laptop can learn the new handle while no copy exists under it.
    fetch: async (...request: Parameters<typeof fetchWithTimeout>) =>
      request[0].endsWith('/put') ? new Response('', { status: 503 }) : fetchWithTimeout(...request),
  };
  page = await device.start(undefined, locked);
  expect(await page.online()).toBe(false);

  page = await laptop.start();
  const asked = vi.fn();
  // The listener is added before `enter`, so that a request for the password during the login
  // would be counted too.
  onWindowEvent('halvex:vault:copy-missing', asked);
  page.enter();
  // Both attempts fail because the vault is locked and the phrase cannot be encrypted again, yet
  // the user may be asked just once, not once per attempt.
  expect([await page.online(), await page.accountCopy.sync()]).toEqual([false, false]);
  expect(asked).toHaveBeenCalledOnce();
  expect(page.accountVault.accountInVault()).toEqual({ quorId: newHandle, wayBack: 'words' });
  // Entering the password supplies what was missing: the next sync uploads the copy under the new
  // handle, and the way back changes from 'words' to 'handle'.
  await page.unlock(ACCOUNT_PASSWORD);
  expect(await page.accountCopy.sync()).toBe(true);
  expect(await look(newHandle)).toBe(secret);
  expect(page.accountVault.accountInVault()).toEqual({ quorId: newHandle, wayBack: 'handle' });
});

test('a mistyped password with which the user restores their account opens only that device, and the gateway still accepts the right password', async () => {
  const { device, secret, quorId, page: first } = await signUp();
  await first.online();
  await first.publish(quorId);
  // The same account is installed again over itself, this time without `isNew`. The vault on the
  // device is now locked with the mistyped password, while the gateway must keep the copy made
  // with the first one.
  await first.installAccount({ secret, quorId, password: 'mistyped' });
  const page = await device.start();
  await page.accountVault.unlockVault('mistyped');
  await page.online();
  expect([await look(quorId, 'mistyped'), await look(quorId)]).toEqual(['wrong password', secret]);
});

/**
 * A Response has status 200 unless told otherwise, so a successful status alone must not count as
 * a confirmation. It is a function because the body of a Response can be read just once.
 */
const hotel = () => new Response('<h1>Welcome</h1>');
test.each([
  ['the gateway confirms it without a text', () => new Response(null, { status: 204 }), undefined, 'handle'],
  ['the gateway confirms it with a text', () => new Response('stored', { status: 201 }), undefined, 'handle'],
  ["the login page of a hotel's Wi-Fi answers in place of the gateway", hotel, hotel, 'words'],
])(
  'the encrypted recovery phrase counts as uploaded only if the gateway has confirmed it: %s',
  async (_what, answer, health, wayBack) => {
    const { page, quorId } = await signUp({
      async fetch(...request) {
        if (request[0].endsWith('/put')) return answer();
        // Without a `health` function the left side is undefined, and the request goes to the real
        // gateway. In the hotel case the health check gets the same web page as the upload.
        return (request[0].endsWith('/health') && health?.()) || fetchWithTimeout(...request);
      },
    });
    expect(await page.online()).toBe(wayBack === 'handle');
    expect(page.accountVault.accountInVault()).toEqual({ quorId, wayBack });
  },
);

test('an account with a hundred large groups can still sync all its friends, groups and blocked people', async () => {
  const { quorId, page: first } = await signUp();
  const did = () => `did:quor:${crypto.randomUUID().replaceAll('-', '')}`;
  const [bob, stalker]: Contact[] = ['Bob', 'Stalker'].map((name) => ({ did: did(), name }));
  // 100 groups with 199 members make 19,900 DIDs of 41 characters, about 816,000 characters before
  // names and punctuation. This is the size that must still fit.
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
  const typed = { text: '', quorId, nickname: '', password: ACCOUNT_PASSWORD, confirmPassword: '' };
  expect(await page.gateActions.restore(typed)).toHaveProperty('data');
  page.enter();
  await page.online();
  // The 101 entries are Bob and the 100 groups. They and the blocked person arrive on a device
  // that had none of them, so they can only come from the gateway.
  expect([(await page.friends()).length, page.blocked()]).toEqual([101, ['Stalker']]);

  // Each name is ten DIDs joined by nine commas, 419 characters. With their own DIDs, the 2,500
  // contacts add about 1,150,000 characters to the groups, which is more than can be synced.
  const longNamed = Array.from({ length: 2_500 }, () => ({ did: did(), name: Array.from({ length: 10 }, did).join() }));
  await page.setFriends((all) => [...all, ...longNamed]);
  // Saving the contacts on the device gives no warning. It comes with the sync that follows, so
  // this check has to stand before `online`.
  expect(tellTooManyPeople).not.toHaveBeenCalled();
  await page.online();
  expect(tellTooManyPeople).toHaveBeenCalled();
});
