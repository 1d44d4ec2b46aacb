/*
 * Runs `createPhonePush` against a fake phone that answers with prepared values and records each
 * call. The tests compare these records with what the user should see: permission, channels, the
 * background service and the removal of notifications. They also use the results of earlier calls
 * as later answers, so that what was shown is what the phone lists.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createKeepAliveBridge } from '../device/keepAliveBridge';
import { createFakeNativeBridge } from '../device/testing/fakeNativeBridge';
import { stubPage } from '../device/testing/stubPage';
import { addTexts } from '../foundation/texts/catalogs';
import { createPhonePush } from './phonePush';
import { pushTexts } from './texts';

beforeEach(() => {
  stubPage();
  localStorage.setItem('halvex_locale_v1', 'en');
  addTexts({ push: pushTexts });
  // Replaced so that the first test can prove that no request was sent.
  vi.stubGlobal(
    'fetch',
    vi.fn(async () => new Response()),
  );
});
afterEach(() => vi.unstubAllGlobals());

test('notifications that the phone app creates itself can be turned on, shown and turned off, without affecting other devices', async () => {
  const phone = createFakeNativeBridge({
    'LocalNotifications.checkPermissions': { display: 'prompt' },
    'LocalNotifications.requestPermissions': { display: 'granted' },
  });
  const account = () => ({ httpBase: 'https://halvex.example', did: 'did:quor:a' });
  const push = createPhonePush(account, phone, createKeepAliveBridge(phone));
  // Gives the arguments of all calls of one operation, in order, without its name.
  const asked = (name: string) => phone.calls.flatMap(([operation, ...args]) => (operation === name ? args : []));

  expect(await push.enable()).toEqual({ ok: true, status: 'On' });
  // The fake does not connect its two answers. After the user has agreed, the check must be
  // changed by hand, as a real phone would do.
  phone.answers['LocalNotifications.checkPermissions'] = { display: 'granted' };
  expect(await push.getStatus()).toEqual({ enabled: true, label: 'On' });
  expect(asked('LocalNotifications.createChannel')).toMatchObject([
    { id: 'quor_messages_v2', name: 'Message Notifications', importance: 5 },
    { id: 'quor_incoming_calls', name: 'Incoming Calls', importance: 5 },
  ]);
  expect(phone.calls.map(([operation]) => operation)).toContain('KeepAlive.start');

  expect(await push.showNotification({ id: 7, title: 'Tillwick', body: 'New', threadId: 'did:quor:b' })).toBe(7);
  expect(asked('LocalNotifications.schedule')).toMatchObject([
    { notifications: [{ id: 7, channelId: 'quor_messages_v2', extra: { threadId: 'did:quor:b' } }] },
  ]);
  // Still two, although a notification was shown since: the channels are created once for each
  // backend.
  expect(asked('LocalNotifications.createChannel')).toHaveLength(2);

  await push.disable();
  expect(await push.getStatus()).toEqual({ enabled: false, label: 'Off' });
  // The permission is still granted here, so it is the user's switch that stops the notification.
  expect(await push.showNotification({ title: 'Tillwick', body: 'New' })).toBeUndefined();
  expect(phone.calls.map(([operation]) => operation)).toContain('KeepAlive.stop');
  // An account is present, so a request to the gateway would have been possible.
  expect(fetch).not.toHaveBeenCalled();
});

test('a phone user who has refused notifications is told where to allow them', async () => {
  const phone = createFakeNativeBridge({
    'LocalNotifications.checkPermissions': { display: 'denied' },
    'LocalNotifications.requestPermissions': { display: 'denied' },
  });
  // No account is needed to learn that the permission was refused.
  const push = createPhonePush(() => null, phone, createKeepAliveBridge(phone));
  expect(await push.enable()).toMatchObject({ ok: false, status: expect.stringContaining('system settings') });
  expect(await push.getStatus()).toMatchObject({ enabled: false, isBlocked: true });
});

// The two systems return different fields for a shown notification. Each case passes on just one
// of them, so either field alone must be enough to find the conversation.
test.each([
  ['an Android phone, which names the group of each notification', 'group'],
  ['an iPhone, which names the extra data of each notification', 'extra'],
] as const)('reading a chat removes its notifications and no others on %s', async (_phone, known) => {
  const phone = createFakeNativeBridge({ 'LocalNotifications.checkPermissions': { display: 'granted' } });
  const push = createPhonePush(() => null, phone, createKeepAliveBridge(phone));
  const argumentsOf = (name: string) => phone.calls.flatMap(([operation, ...args]) => (operation === name ? args : []));
  // The ids become 1 to 4. The third DID differs from the first only in its capital letter, and
  // the fourth notification belongs to no conversation.
  for (const [id, threadId] of ['did:quor:b', 'did:quor:c', 'did:quor:B', undefined].entries())
    await push.showNotification({ id: id + 1, title: 'Tillwick', body: 'New', threadId });
  const shown = argumentsOf('LocalNotifications.schedule') as { notifications: [{ id: number; [known]: unknown }] }[];
  // Lists as shown exactly what was scheduled before, reduced to the id and the one known field.
  phone.answers['LocalNotifications.getDeliveredNotifications'] = {
    notifications: shown.map(({ notifications: [one] }) => ({ id: one.id, [known]: one[known] })),
  };

  await push.clearChatNotifications('did:quor:b');
  // Ids 1 and 3 match because DIDs are compared without regard to case. Id 2 is another
  // conversation, and id 4 has none.
  expect(argumentsOf('LocalNotifications.removeDeliveredNotificationsById')).toEqual([{ ids: [1, 3] }]);
  expect(phone.calls).not.toContainEqual(['LocalNotifications.removeAllDeliveredNotifications']);
  await push.clearChatNotifications();
  expect(phone.calls).toContainEqual(['LocalNotifications.removeAllDeliveredNotifications']);
});

test('the notification of an unsent message or ended call is removed although it is already shown', async () => {
  const phone = createFakeNativeBridge();
  await createPhonePush(() => null, phone, createKeepAliveBridge(phone)).cancelNotification(7);
  // The whole list is compared, so the removal must not ask for permission, create channels or
  // call "cancel".
  expect(phone.calls).toEqual([['LocalNotifications.removeDeliveredNotificationsById', { ids: [7] }]]);
});
