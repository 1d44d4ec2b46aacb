/*
 * Checks how the bridge recognises the phone app, how it fails in a browser, and how calls and
 * events pass through Capacitor to a fake shell. The fake records requests in `asked` and keeps
 * the event callback in `send`, so the test can play the phone's part. The tests share stubbed
 * globals until the end, so their order matters.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { isNativeShell, nativeBridge } from './nativeBridge';
import { stubPage } from './testing/stubPage';

/**
 * Pretends that the page runs in the Android app, and records the calls that the page makes to it. `shell` is the global object that the
 * real app creates in the page.
 */
const asked: unknown[][] = [];
let send: ((data: unknown) => void) | undefined;
const shell = {
  isNativePlatform: () => true,
  PluginHeaders: [
    {
      name: 'App',
      methods: [
        { name: 'getInfo', rtype: 'promise' },
        { name: 'addListener', rtype: 'callback' },
        { name: 'removeListener', rtype: 'callback' },
      ],
    },
  ],
  nativePromise: async (...call: unknown[]) => {
    asked.push(call);
    return { version: '2' };
  },
  nativeCallback: async (_plugin: string, operation: string, options: unknown, callback: typeof send) => {
    asked.push([operation, options]);
    if (operation === 'addListener') send = callback;
    // Capacitor passes this id back when the listener is removed, which the last assertion checks.
    return 'callback-1';
  },
};

beforeAll(() => stubPage());
afterAll(() => vi.unstubAllGlobals());

test('the page knows by its address, or by the global object of the phone app, that it runs in that app', () => {
  const addresses = {
    'https://halvex.example/': false,
    'https://localhost/': true,
    'https://127.0.0.1/': true,
    'https://localhost:8080/': false,
    'http://localhost/': false,
  };
  for (const [address, native] of Object.entries(addresses)) {
    stubPage(address);
    expect(isNativeShell(), address).toBe(native);
  }
  stubPage();
  expect(nativeBridge.phone()).toBe(null);
  for (const phone of ['ios', 'android']) {
    // There is no `isNativePlatform` here, so the platform name alone has to identify the app.
    vi.stubGlobal('Capacitor', { getPlatform: () => phone });
    expect([isNativeShell(), nativeBridge.phone()]).toEqual([true, phone]);
  }
  // Stubs outlast a test here, and the next one needs a page without the shell.
  vi.stubGlobal('Capacitor', undefined);
});

test('in a browser, calls to native plugins fail and listeners get no events', async () => {
  await expect(nativeBridge.call('App', 'getInfo')).rejects.toThrow('App needs the native shell');
  // Unsubscribing at once must work although loading the plugin fails, and that failure must not
  // surface as an unhandled rejection.
  nativeBridge.listen('App', 'resume', () => {})();
});

test('in the phone app, the page can call native plugins and gets their events', async () => {
  // Both globals must exist before the first successful call, because that call imports
  // Capacitor's core, which builds on them.
  vi.stubGlobal('androidBridge', {});
  vi.stubGlobal('Capacitor', shell);
  expect(await nativeBridge.call('App', 'getInfo')).toEqual({ version: '2' });
  // `exitApp` is not among the methods in `PluginHeaders`, so Capacitor itself rejects the call.
  await expect(nativeBridge.call('App', 'exitApp')).rejects.toMatchObject({ code: 'UNIMPLEMENTED' });

  const heard: unknown[] = [];
  const stop = nativeBridge.listen('App', 'backButton', (data) => heard.push(data));
  // `listen` returns before the plugin has loaded, so the callback arrives later.
  await expect.poll(() => send).toBeDefined();
  send?.('first');
  stop();
  // Removal is still under way here, so the bridge's own `active` flag has to drop this event.
  send?.('late');
  expect(heard).toEqual(['first']);
  await expect
    .poll(() => asked.at(-1))
    .toEqual(['removeListener', { eventName: 'backButton', callbackId: 'callback-1' }]);
});
