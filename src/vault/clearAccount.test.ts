import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startGateway } from '../../server/gateway';
import { connectTestClient } from '../../server/testing/testClient';
import { getLastBackupMeta, saveLastBackupMeta } from '../accounts/backup/cloudBackupMeta';
import { createDeviceRoster } from '../accounts/devices/deviceRoster';
import { deviceSettings } from '../device/deviceSettings';
import { createKeepAliveBridge } from '../device/keepAliveBridge';
import { createFakeNativeBridge } from '../device/testing/fakeNativeBridge';
import { saveDaemonToken } from '../foundation/daemonTokens';
import { createBiometricKeystoreBridge } from './BiometricKeystoreBridge';
import { clearDataKeptForAccount, createClearAccount } from './clearAccount';
import { stubVaultPage } from './testing/fakeHost';

const PUSH_ENDPOINT = 'https://push.example/device';

beforeEach(() => {
  stubVaultPage();
  const pushManager = { getSubscription: async () => ({ endpoint: PUSH_ENDPOINT }) };
  vi.stubGlobal('navigator', { serviceWorker: { getRegistrations: async () => [{ pushManager }] } });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('signing out unsubscribes the device from pushes at the gateway before it deletes the login token', async () => {
  const gateway = await startGateway();
  const ann = await connectTestClient(gateway.origin);
  saveDaemonToken(ann.did, ann.token, gateway.origin);
  const answers: [path: string, body: unknown, status: number][] = [];
  const clearAccount = createClearAccount({
    resetStores: async () => {},
    async fetch(url, options) {
      const answer = await fetch(url, options);
      answers.push([new URL(url).pathname, JSON.parse(String(options?.body)), answer.status]);
      return answer;
    },
  });
  // Signing out waits only a moment for the phone and the gateway. Switch this limit off here, because a busy machine may need longer.
  // Another test checks the limit.
  const timer = vi.spyOn(globalThis, 'setTimeout').mockReturnValueOnce(0 as never);
  await clearAccount();
  expect(timer).toHaveBeenNthCalledWith(1, expect.anything(), 1_200);
  timer.mockRestore();
  expect(answers).toEqual([['/push/unsubscribe', { did: ann.did, endpoint: PUSH_ENDPOINT }, 200]]);
  expect(localStorage).toHaveLength(0);
  await ann.close();
  await gateway.stop();
});

test.each<[what: string, answers: (() => Promise<Response>)[], ends: number]>([
  ['all gateways confirm it', [async () => new Response(), async () => new Response()], 0],
  ['a gateway cannot be reached', [async () => new Response(), async () => Promise.reject(new TypeError())], 1],
  ['a gateway does not answer in time', [async () => new Response(), () => new Promise<never>(() => {})], 1],
  ['a gateway refuses', [async () => new Response(null, { status: 401 })], 1],
  ['the next start clears the account again, and has no gateway left to ask', [], 0],
])(
  'signing out cancels the browser’s push subscription, unless all gateways confirm that they send no more pushes: %s',
  async (_what, answers, ends) => {
    vi.useFakeTimers();
    const unsubscribe = vi.fn(async () => true);
    const pushManager = { getSubscription: async () => ({ endpoint: PUSH_ENDPOINT, unsubscribe }) };
    vi.stubGlobal('navigator', { serviceWorker: { getRegistrations: async () => [{ pushManager }] } });
    localStorage.setItem('halvex_native_push_token_v1', 'phone');
    answers.forEach((_, i) => void saveDaemonToken('did:quor:a', 'token', `https://${i}.example`));
    const done = createClearAccount({
      resetStores: async () => {},
      fetch: (url) => answers[Number(new URL(url).hostname[0])]!(),
    })();
    await vi.advanceTimersByTimeAsync(1_200);
    await done;
    expect(unsubscribe).toHaveBeenCalledTimes(ends);
    expect(localStorage.getItem('halvex_native_push_token_v1')).toBe(ends ? null : 'phone');
  },
);

test('some data of a signed-out account stays on the device, but is deleted before another account is installed', async () => {
  const me = `did:quor:${'a'.repeat(32)}`;
  const services = { revocationRegistry: { getSecret: () => '', getTombstone: () => undefined } };
  createDeviceRoster({ now: Date.now, services }).loadRoster(me);
  saveLastBackupMeta({ did: me, lastBackupAt: 1, messageCount: 1, sizeBytes: 1 });
  // The setting that hides the user's presence belongs to the account that was signed out. If it stayed, the next
  // account would be hidden on all its devices.
  deviceSettings.presenceMode.set('hidden');
  await createClearAccount({ resetStores: async () => {}, fetch: async () => new Response() })();
  expect(getLastBackupMeta(me)?.lastBackupAt).toBe(1);
  clearDataKeptForAccount();
  expect(localStorage).toHaveLength(0);
});

test('signing out ends after a few seconds even if the phone and the gateway never answer', async () => {
  vi.useFakeTimers();
  const never = new Promise<never>(() => {});
  const phone = createFakeNativeBridge();
  const silent = { ...phone, call: () => never };
  saveDaemonToken('did:quor:a', 'token');
  localStorage.setItem('halvex_last_receipt_v1:did:quor:b', '1');
  localStorage.setItem('hv_theme_mode', 'dark');
  const done = createClearAccount({
    resetStores: () => never,
    fetch: () => never,
    keepAlive: createKeepAliveBridge(silent),
    biometrics: createBiometricKeystoreBridge(silent),
  })();
  await vi.advanceTimersByTimeAsync(1_200 + 1_500);
  await done;
  expect([localStorage.length, localStorage.getItem('hv_theme_mode')]).toEqual([1, 'dark']);
});

test.each([
  ['the server can be reached', true, ['files']],
  ['the server cannot be reached', false, []],
])(
  "erasing everything also deletes settings and the push subscription, and deletes the app's files only if they can be loaded again: %s",
  async (_when, isThere, gone) => {
    const pushManager = { getSubscription: async () => ({ endpoint: PUSH_ENDPOINT, unsubscribe }) };
    const unsubscribe = vi.fn(async () => true);
    const deleted: string[] = [];
    vi.stubGlobal('navigator', { serviceWorker: { getRegistrations: async () => [{ pushManager }] } });
    vi.stubGlobal('caches', { keys: async () => ['files'], delete: async (name: string) => deleted.push(name) });
    saveDaemonToken('did:quor:a', 'token', 'https://gateway.example');
    localStorage.setItem('hv_theme_mode', 'light');
    localStorage.setItem('of something else', '1');
    const options = {
      resetStores: async () => {},
      async fetch(url: string) {
        if (isThere && url.endsWith('/health')) return new Response();
        throw new Error('offline');
      },
    };
    await createClearAccount(options)({ everything: true });
    expect([localStorage.length, deleted, unsubscribe.mock.calls.length]).toEqual([0, gone, 1]);
  },
);
