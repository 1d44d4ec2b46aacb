/*
 * Checks the bridge to the phone's background service from two sides. The exported
 * `KeepAliveBridge` runs outside the phone app, where its questions to the service end in default
 * values. The other bridges are built around a fake phone, which lists the requests in `calls` and
 * sends events by `emit`. The user's setting and the acknowledged kills are stored outside the
 * bridge object, so the steps within a test depend on their order.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createKeepAliveBridge, KeepAliveBridge, type NotificationAction } from './keepAliveBridge';
import { createFakeNativeBridge } from './testing/fakeNativeBridge';
import { stubPage } from './testing/stubPage';

beforeEach(() => {
  stubPage();
  // The bridge logs a refused command with `console.warn`, and one test lets the phone refuse a
  // start.
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test('in a browser, all functions for the phone’s background service return harmless defaults', async () => {
  const file = { fileName: 'a', mime: 'text/plain', base64Data: '' };
  expect(
    await Promise.all([
      KeepAliveBridge.isRunning(),
      KeepAliveBridge.isBatteryWhitelisted(),
      KeepAliveBridge.canScheduleExactAlarms(),
      KeepAliveBridge.getHealthStats(),
      KeepAliveBridge.start(),
      KeepAliveBridge.saveAndShareFile(file),
      KeepAliveBridge.getPendingAction(),
      KeepAliveBridge.cancelCallNotification(),
      KeepAliveBridge.clearCredentials(),
    ]),
  ).toEqual([false, true, true, null, false, false, null, undefined, undefined]);
});

test('the phone’s background service starts again after a sign-out, but not after the user switched it off', async () => {
  const phone = createFakeNativeBridge();
  const service = createKeepAliveBridge(phone);
  const starts = async () => {
    phone.calls.length = 0;
    await service.resumeIfEnabled();
    return phone.calls.length;
  };
  expect(await starts()).toBe(1);
  await service.stopForSignOut();
  expect(await starts()).toBe(1);
  await service.stop();
  expect(await starts()).toBe(0);
  // A refused start must leave the setting switched off. `start` is awaited before `starts`
  // empties the list of calls, so the 0 counts only what `resumeIfEnabled` sends.
  phone.answers['KeepAlive.start'] = new Error('refused');
  expect([await service.start(), await starts()]).toEqual([false, 0]);
});

test('if the phone app cannot delete the credentials for the gateway, they are replaced by empty ones', async () => {
  const phone = createFakeNativeBridge({ 'KeepAlive.clearCredentials': new Error('UNIMPLEMENTED') });
  await createKeepAliveBridge(phone).clearCredentials();
  expect(phone.calls.at(-1)).toEqual(['KeepAlive.syncCredentials', { gatewayUrl: '', clientPublicKey: '', token: '' }]);
});

test('a listener hears of taps on call notifications until it unsubscribes', async () => {
  // The action name does not count while `hasAction` is false, so the result is null and not
  // 'old'.
  const phone = createFakeNativeBridge({ 'KeepAlive.getPendingAction': { hasAction: false, action: 'old' } });
  const service = createKeepAliveBridge(phone);
  expect(await service.getPendingAction()).toBe(null);
  const heard: NotificationAction[] = [];
  const stop = service.onNotificationAction((action) => heard.push(action));
  phone.emit('KeepAlive.notificationAction', { action: 'accept' });
  stop();
  phone.emit('KeepAlive.notificationAction', { action: 'late' });
  expect(heard).toEqual([{ action: 'accept' }]);
});

test('if the phone’s system kills the background service, the user is told of each kill only once', () => {
  expect(KeepAliveBridge.getUnacknowledgedKillDelta(5)).toBe(5);
  KeepAliveBridge.acknowledgeKills(3);
  // With 3 kills acknowledged, a count of 5 leaves 2. A count of 2 would give -1, which is raised
  // to 0.
  expect([5, 2, 0].map(KeepAliveBridge.getUnacknowledgedKillDelta)).toEqual([2, 0, 0]);
  KeepAliveBridge.acknowledgeKills(-2);
  expect(localStorage.getItem('halvex_phantom_ack_kills_v1')).toBe('0');
});
