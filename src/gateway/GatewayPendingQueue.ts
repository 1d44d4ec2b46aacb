/** Requests that wait for the next login, in memory only: envelopes, and the latest key bundle. */
import type { PendingRequest } from './connectionRequest';

export type GatewayPendingQueue = ReturnType<typeof createGatewayPendingQueue>;

export function createGatewayPendingQueue(onChange: (count: number) => void) {
  let bundle: PendingRequest | null = null;
  let envelopes: PendingRequest[] = [];
  let fanouts: PendingRequest[] = [];
  const replaceBundle = (next: PendingRequest | null) => {
    // A newer key bundle has replaced the one that was waiting. The older one need not be sent any more, so its request
    // counts as done.
    bundle?.onResult?.(true);
    bundle = next;
  };
  /**
   * How many envelopes this app has yet to send to the gateway, because it is not logged in. A waiting key bundle is not counted, because
   * it is no envelope.
   */
  const count = () => envelopes.length + fanouts.length;

  return {
    count,

    enqueue(pending: PendingRequest) {
      if (pending.request.kind === 'publish_bundle') return replaceBundle(pending);
      (pending.request.kind === 'relay' ? envelopes : fanouts).push(pending);
      onChange(count());
    },

    clearPendingBundle: () => replaceBundle(null),

    /** Removes all waiting requests and returns them in the order in which they must be sent. */
    takeAll(): PendingRequest[] {
      const all = [...(bundle ? [bundle] : []), ...envelopes, ...fanouts];
      bundle = null;
      envelopes = [];
      fanouts = [];
      onChange(0);
      return all;
    },
  };
}
