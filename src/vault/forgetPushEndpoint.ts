import { listDaemonTokens } from '../foundation/daemonTokens';
import type { fetchWithTimeout } from '../foundation/fetchWithTimeout';

/**
 * Asks the gateways to wake this browser no more for the accounts that were here: the next one would get their notices. The
 * browser's subscription stays, for whoever signs in next.
 */
export async function forgetPushEndpoint(fetch: typeof fetchWithTimeout): Promise<void> {
  const registrations = (await navigator.serviceWorker?.getRegistrations()) ?? [];
  const subscriptions = await Promise.all(registrations.map(({ pushManager }) => pushManager?.getSubscription()));
  const endpoints = subscriptions.flatMap((subscription) => subscription?.endpoint ?? []);
  const requests = endpoints.flatMap((endpoint) =>
    listDaemonTokens().map(({ gateway, did, token }) =>
      fetch(`${gateway}/push/unsubscribe`, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` },
        body: JSON.stringify({ did, endpoint }),
      }),
    ),
  );
  await Promise.allSettled(requests);
}
