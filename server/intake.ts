import { type Network, networksOf } from './addresses';
import { memoryLimits } from './memoryLimits';
import { createTally } from './rates';

/**
 * Limits the memory for requests and frames that are still arriving or being handled, and for what the gateway keeps for each client
 * (`hold` and `weigh` in `Connection`). If all this needs too much, the gateway aborts the request or connection with the most bytes in the
 * network that uses the most memory for its size. `breadthOf` returns how many times as much memory a network may use as one address. It
 * grows with the number of people in the network, because the uploads of a school with a slow connection would otherwise be aborted again
 * and again.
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
      /**
       * Subtracts handled bytes from the memory that this request or frame uses. Does nothing if the request was aborted, because all of
       * its bytes were subtracted then.
       */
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
        /** Call this when some of the bytes that have arrived were handled, and no longer use memory. */
        less,
        /** Call this when the whole request or frame was handled, and no longer uses memory. */
        end,
      };
    },
  };
}
export type Intake = ReturnType<typeof createIntake>;
