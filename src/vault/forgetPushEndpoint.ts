import { readLocal, removeLocal } from '../device/localStore';
import { nativeBridge } from '../device/nativeBridge';
import { listDaemonTokens } from '../foundation/daemonTokens';
import type { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import type { BodyOf } from '../foundation/gatewayRequests';

const PHONE_TOKEN_KEY = 'halvex_native_push_token_v1';
/** Whoever signs out waits twice as long: what the gateways have not confirmed by then can still be ended here. */
const CONFIRMED_WITHIN_MS = 600;

/**
 * Asks the gateways to wake this device no more for the accounts that were here: the next one would get their notices. The
 * subscription stays, for whoever signs in next, when all of them say so in time. Else it ends, as it does `forGood`: nobody asks
 * them again.
 */
export async function forgetPushEndpoint(fetch: typeof fetchWithTimeout, forGood = false): Promise<void> {
  const registrations = (await navigator.serviceWorker?.getRegistrations()) ?? [];
  const found = await Promise.all(registrations.map(({ pushManager }) => pushManager?.getSubscription()));
  const subscriptions = found.filter((one) => one != null);
  const phoneToken = readLocal(PHONE_TOKEN_KEY);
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
      new Promise<false>((resolve) => setTimeout(resolve, CONFIRMED_WITHIN_MS, false)),
    ]));
  const ends: Promise<unknown>[] = isForgotten ? [] : subscriptions.map((subscription) => subscription.unsubscribe());
  if (phoneToken && !isForgotten) {
    // The phone gives out another one when it is asked to register.
    removeLocal(PHONE_TOKEN_KEY);
    ends.push(nativeBridge.call('PushNotifications', 'unregister'));
  }
  await Promise.allSettled([...requests, ...ends]);
}
