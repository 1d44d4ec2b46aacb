/** Limits the memory for requests and frames that have not arrived completely. */
import { type Network, networksOf } from './addresses';
import { memoryLimits } from './memoryLimits';
import { createTally } from './rates';

/**
 * When unfinished requests and frames use too much memory, the longest one is aborted, in the network that uses the most. `breadthOf`
 * returns the limit of a network, as a multiple of the limit of one address. Without this, the uploads of a school with a slow connection
 * would never be finished.
 */
export function createIntake(breadthOf: (network: Network) => number = ({ times }) => times) {
  type Part = { address: string; bytes: number; cut(): void };
  const parts = new Set<Part>();
  const totals = createTally();
  let total = 0;

  function count(part: Part, bytes: number) {
    part.bytes += bytes;
    total += bytes;
    totals.add(part.address, bytes);
    if (part.bytes) parts.add(part);
    else parts.delete(part);
  }

  function cutLongest({ name }: Network) {
    let longest: Part | undefined;
    for (const part of parts)
      if (part.bytes > (longest?.bytes ?? 0) && networksOf(part.address).some((one) => one.name === name))
        longest = part;
    longest?.cut();
  }

  function heaviest(): Network | undefined {
    let most: Network | undefined;
    for (const { address } of parts)
      for (const network of networksOf(address))
        if (!most || totals.shareOf(network) > totals.shareOf(most)) most = network;
    return most;
  }

  return {
    open(address: string, cut: () => void) {
      const part: Part = {
        address,
        bytes: 0,
        cut() {
          end();
          cut();
        },
      };
      /** Does nothing if the request was aborted, because then its bytes no longer count. */
      const less = (bytes: number) => {
        if (part.bytes) count(part, -Math.min(bytes, part.bytes));
      };
      const end = () => less(part.bytes);
      return {
        add(bytes: number) {
          count(part, bytes);
          const full = totals.over(address, 0, (network) => memoryLimits.incoming.bytes * breadthOf(network));
          const network = full ?? (total > memoryLimits.incoming.bytesOfAll ? heaviest() : undefined);
          if (network) cutLongest(network);
        },
        /** Call this when a part of the bytes has been handled. */
        less,
        /** Call this when all bytes have been handled. */
        end,
      };
    },
  };
}
export type Intake = ReturnType<typeof createIntake>;
