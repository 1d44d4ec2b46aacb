/**
 * Simulates the phone app around the page. Its `KeepAlive` plugin, which lets the app run in the background, gives the answers that the
 * test chooses.
 */
import type { Page } from 'playwright';

export type TestPhone = {
  health: Record<string, unknown>;
  /** Functions of the phone that fail when the page calls them. */
  refused: string[];
  /** Functions of the phone that the page has called. */
  calls: string[];
};
const ANDROID_FUNCTIONS_OF_SIMULATED_PHONE = [
  'isRunning',
  'isIgnoringBatteryOptimizations',
  'canScheduleExactAlarms',
  'getHealthStats',
  'start',
  'stop',
  'requestBatteryOptimizations',
  'requestExactAlarmPermission',
  'openAutoStartSettings',
  'openNotificationSettings',
  'openAppSettings',
  'syncCredentials',
  'setAppForeground',
  'getPendingAction',
  'saveAndShareFile',
];

/**
 * Simulates a phone around the page from its next load on. `phone` describes the phone at the beginning of every load; `changePhone`
 * changes it while a page is open.
 */
export const putIntoPhone = (page: Page, phone: Partial<TestPhone>): Promise<unknown> =>
  page.addInitScript(
    ([given, operations]) => {
      const phone: TestPhone = { health: {}, refused: [], calls: [], ...given };
      const answer = async (_plugin: string, operation: string) => {
        phone.calls.push(operation);
        await new Promise((done) => setTimeout(done, 30));
        if (phone.refused.includes(operation)) throw new Error('refused');
        if (operation === 'start' || operation === 'stop') phone.health.running = operation === 'start';
        return operation === 'getHealthStats' ? { ...phone.health } : {};
      };
      const methods = operations.map((name) => ({ name, rtype: 'promise' }));
      Object.assign(window, {
        phone,
        androidBridge: {},
        Capacitor: {
          isNativePlatform: () => true,
          getPlatform: () => 'android',
          PluginHeaders: [{ name: 'KeepAlive', methods }],
          nativePromise: answer,
          nativeCallback: answer,
        },
      });
    },
    [phone, ANDROID_FUNCTIONS_OF_SIMULATED_PHONE] as const,
  );

export const changePhone = (page: Page, change: Partial<TestPhone['health']>): Promise<unknown> =>
  page.evaluate((change) => Object.assign((window as unknown as { phone: TestPhone }).phone.health, change), change);

export const phoneCalls = (page: Page): Promise<string[]> =>
  page.evaluate(() => (window as unknown as { phone: TestPhone }).phone.calls);
