/** What has begun to come in and not ended yet. */
import { type Network, networksOf } from './addresses';
import { memoryLimits } from './memoryLimits';
import { createTally } from './rates';

/**
 * Requests and frames that have not come to their end yet: when they fill the memory, the longest of whoever has the most has to go.
 * `breadthOf` says how many times as much as one address a network may have: where a school uploads over a slow line, nothing would ever
 * come to its end otherwise.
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
      /** Nothing is left of one that was cut. */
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
        /** So much has been worked on. */
        less,
        /** All of it has. */
        end,
      };
    },
  };
}
export type Intake = ReturnType<typeof createIntake>;
