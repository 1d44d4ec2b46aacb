/** What the gateway is told of where this device can be woken. */
import { authHeadersForDid } from '../foundation/daemonTokens';
import { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import type { Did } from '../foundation/records';

export type Account = { httpBase: string; did: Did };
export type Subscription = { endpoint?: string; keys?: Record<string, string> };

const post = (path: string, { httpBase, did }: Account, body: object) =>
  fetchWithTimeout(`${httpBase}${path}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...authHeadersForDid(did, httpBase) },
    body: JSON.stringify({ did: did.toLowerCase(), ...body }),
  });

export const postSubscription = (account: Account, subscription: Subscription): Promise<Response> =>
  post('/push/subscribe', account, { subscription });

/** Without an endpoint it would silence every device of the account. */
export const postUnsubscribe = (account: Account, endpoint: string): Promise<unknown> =>
  post('/push/unsubscribe', account, { endpoint }).catch(() => undefined);
