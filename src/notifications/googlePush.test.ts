/*
 * Runs `createGooglePush` against a fake phone and a replaced `fetch`, and checks which status
 * text the user gets for each kind of reply from the gateway.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFakeNativeBridge } from '../device/testing/fakeNativeBridge';
import { stubPage } from '../device/testing/stubPage';
import { addTexts } from '../foundation/texts/catalogs';
import { createGooglePush } from './googlePush';
import { pushTexts } from './texts';

const answer = vi.fn<() => Promise<Response>>();
beforeEach(() => {
  stubPage();
  localStorage.setItem('halvex_locale_v1', 'en');
  addTexts({ push: pushTexts });
  vi.stubGlobal('fetch', answer);
});
afterEach(() => vi.unstubAllGlobals());

test('the user reads that push notifications are synced only while the gateway accepts the phone’s token', async () => {
  const phone = createFakeNativeBridge();
  const push = createGooglePush(() => ({ httpBase: 'https://halvex.example', did: 'did:quor:a' }), phone);
  const sync = async (reply: () => Promise<Response>) => {
    answer.mockImplementation(reply);
    await push.register();
    phone.emit('PushNotifications.registration', { value: 'token' });
    // The listener starts sending the token without waiting for it. One turn of the timer lets
    // those promises settle before the status is read.
    await new Promise((done) => setTimeout(done));
    return push.status();
  };
  // A 403 is not tried again, unlike a 401, so the failure shows at once.
  expect(await sync(async () => new Response(null, { status: 403 }))).toBe('Subscription failed');
  expect(await sync(async () => new Response())).toBe('FCM offline synced');
  // A rejected request must also replace the success text of the step before.
  expect(await sync(() => Promise.reject(new TypeError('offline')))).toBe('Subscription failed');
});
