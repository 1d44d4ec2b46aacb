import { readLocal, removeLocal } from '../device/localStore';
import { nativeBridge } from '../device/nativeBridge';
import { listDaemonTokens } from '../foundation/daemonTokens';
import type { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import type { BodyOf } from '../foundation/gatewayRequests';

const PHONE_PUSH_TOKEN_STORAGE_KEY = 'halvex_native_push_token_v1';
/**
 * How long to wait until the gateways confirm that they send no more pushes. Signing out allows more time than this for ending pushes, so the
 * push subscription can still be cancelled if a gateway does not answer.
 */
const MAX_WAIT_FOR_GATEWAYS_TO_STOP_PUSHES_MS = 600;

/**
 * Asks the gateways to stop sending pushes to this device, because the next account on this device would get the notifications of this one.
 * If all gateways confirm this within 0.6 seconds, the push subscription stays for the next account. Otherwise, or with `forGood`, the
 * subscription is cancelled.
 */
export async function forgetPushEndpoint(fetch: typeof fetchWithTimeout, forGood = false): Promise<void> {
  const registrations = (await navigator.serviceWorker?.getRegistrations()) ?? [];
  const found = await Promise.all(registrations.map(({ pushManager }) => pushManager?.getSubscription()));
  const subscriptions = found.filter((one) => one != null);
  const phoneToken = readLocal(PHONE_PUSH_TOKEN_STORAGE_KEY);
  const endpoints = subscriptions.map(({ endpoint }) => endpoint);
  if (phoneToken) endpoints.push(`fcm://${phoneToken}`);
  const requests = endpoints.flatMap((endpoint) =>
    listDaemonTokens().map(async ({ gateway, did, token }) => {
      const answer = await fetch(`${gateway}/push/unsubscribe`, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` },
        body: JSON.stringify({ did, endpoint } satisfies BodyOf<'POST /push/unsubscribe'>),
      });
      if (!answer.ok) throw new Error(`${gateway} answered ${answer.status}`);
    }),
  );
  const isForgotten =
    !forGood &&
    (await Promise.race([
      Promise.all(requests).then(
        () => true,
        () => false,
      ),
      new Promise<false>((resolve) => setTimeout(resolve, MAX_WAIT_FOR_GATEWAYS_TO_STOP_PUSHES_MS, false)),
    ]));
  const ends: Promise<unknown>[] = isForgotten ? [] : subscriptions.map((subscription) => subscription.unsubscribe());
  if (phoneToken && !isForgotten) {
    // The push token can be deleted, because the phone issues a new one when the app registers again.
    removeLocal(PHONE_PUSH_TOKEN_STORAGE_KEY);
    ends.push(nativeBridge.call('PushNotifications', 'unregister'));
  }
  await Promise.allSettled([...requests, ...ends]);
}
