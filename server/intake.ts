/** Limits how much memory is used by requests and frames of which only a part has arrived. */
import { type Network, networksOf } from './addresses';
import { memoryLimits } from './memoryLimits';
import { createTally } from './rates';

/**
 * When requests and frames that are not handled yet use too much memory, the longest one in the network that uses the most is aborted.
 * `breadthOf` returns how many times as much memory a network may use as one address. It grows with the number of people there. Otherwise
 * the uploads of a school with a slow connection would be aborted again and again.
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
