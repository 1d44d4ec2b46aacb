/** Requests that wait for the next login, in memory only: envelopes, and the latest key bundle. */
import type { PendingRequest } from './connectionRequest';

export type GatewayPendingQueue = ReturnType<typeof createGatewayPendingQueue>;

export function createGatewayPendingQueue(onChange: (count: number) => void) {
  let bundle: PendingRequest | null = null;
  let envelopes: PendingRequest[] = [];
  let fanouts: PendingRequest[] = [];
  const replaceBundle = (next: PendingRequest | null) => {
    // A newer key bundle replaces this one. So it need not be sent any more, and counts as done.
    bundle?.settle?.(true);
    bundle = next;
  };
  /** The number of waiting envelopes, without the key bundle. */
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
