import { readLocal } from '../device/localStore';
import { listDaemonTokens } from '../foundation/daemonTokens';
import type { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import type { BodyOf } from '../foundation/gatewayRequests';

/**
 * Asks the gateways to wake this browser no more for the accounts that were here: the next one would get their notices. The
 * browser's subscription stays, for whoever signs in next, unless it is to end `forGood`: then no gateway need be reached for it.
 */
export async function forgetPushEndpoint(fetch: typeof fetchWithTimeout, forGood = false): Promise<void> {
  const registrations = (await navigator.serviceWorker?.getRegistrations()) ?? [];
  const subscriptions = await Promise.all(registrations.map(({ pushManager }) => pushManager?.getSubscription()));
  const phoneToken = readLocal('halvex_native_push_token_v1');
  const endpoints = subscriptions.flatMap((subscription) => subscription?.endpoint ?? []);
  if (phoneToken) endpoints.push(`fcm://${phoneToken}`);
  const requests = endpoints.flatMap((endpoint) =>
    listDaemonTokens().map(({ gateway, did, token }) =>
      fetch(`${gateway}/push/unsubscribe`, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` },
        body: JSON.stringify({ did, endpoint } satisfies BodyOf<'POST /push/unsubscribe'>),
      }),
    ),
  );
  const ends = forGood ? subscriptions.map((subscription) => subscription?.unsubscribe()) : [];
  await Promise.allSettled([...requests, ...ends]);
}
