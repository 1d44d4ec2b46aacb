/** Mail that waits for the next login, in memory only. Of key bundles only the latest counts. */
import type { Mail } from './connectionRequest';

export type GatewayPendingQueue = ReturnType<typeof createGatewayPendingQueue>;

export function createGatewayPendingQueue(onChange: (count: number) => void) {
  let bundle: Mail | null = null;
  let envelopes: Mail[] = [];
  let fanouts: Mail[] = [];
  const replaceBundle = (next: Mail | null) => {
    // Nobody needs the older one any more.
    bundle?.settle?.(true);
    bundle = next;
  };
  /** Envelopes and fan-outs. */
  const count = () => envelopes.length + fanouts.length;

  return {
    count,

    enqueue(mail: Mail) {
      if (mail.request.kind === 'publish_bundle') return replaceBundle(mail);
      (mail.request.kind === 'relay' ? envelopes : fanouts).push(mail);
      onChange(count());
    },

    clearPendingBundle: () => replaceBundle(null),

    /** Everything, in the order in which it goes out. */
    takeAll(): Mail[] {
      const all = [...(bundle ? [bundle] : []), ...envelopes, ...fanouts];
      bundle = null;
      envelopes = [];
      fanouts = [];
      onChange(0);
      return all;
    },
  };
}
