/** Tells the gateway by which push service it can wake this device. */
import { authHeadersForDid } from '../foundation/daemonTokens';
import { fetchWithTimeout } from '../foundation/fetchWithTimeout';
import type { BodyOf } from '../foundation/gatewayRequests';
import type { Did } from '../foundation/records';

export type Account = { httpBase: string; did: Did };
export type Subscription = { endpoint?: string; keys?: Record<string, string> };

type Path = '/push/subscribe' | '/push/unsubscribe';
/**
 * The path decides the type of the body. Callers leave out `did`, because it is added here in
 * lower case from the same account that the headers are made for.
 */
const post = <P extends Path>(path: P, { httpBase, did }: Account, body: Omit<BodyOf<`POST ${P}`>, 'did'>) =>
  fetchWithTimeout(`${httpBase}${path}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...authHeadersForDid(did, httpBase) },
    body: JSON.stringify({ did: did.toLowerCase(), ...body }),
  });

/**
 * Resolves for a refusal too, so callers must look at `ok` and `status`.
 */
export const postSubscription = (account: Account, subscription: Subscription): Promise<Response> =>
  post('/push/subscribe', account, { subscription });

/**
 * A failed request is ignored, so that turning notifications off also completes while offline.
 */
export const postUnsubscribe = (account: Account, endpoint: string): Promise<unknown> =>
  post('/push/unsubscribe', account, { endpoint }).catch(() => undefined);
