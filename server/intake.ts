/** What has begun to come in and not ended yet. */

/** Of one address, and of all together. The largest upload is 2 MB. */
const MOST_UNFINISHED = 32 * 1024 * 1024;
const MOST_UNFINISHED_OF_ALL = 128 * 1024 * 1024;

/** Requests and frames that have not come to their end yet: when they fill the memory, the longest has to go. */
export function createIntake() {
  type Part = { address: string; bytes: number; cut(): void };
  const parts = new Set<Part>();
  const totals = new Map<string, number>();
  let total = 0;

  function count(part: Part, bytes: number) {
    part.bytes += bytes;
    total += bytes;
    const rest = (totals.get(part.address) ?? 0) + bytes;
    if (rest) totals.set(part.address, rest);
    else totals.delete(part.address);
    return rest;
  }

  function cutLongest(fits: (part: Part) => boolean) {
    let longest: Part | undefined;
    for (const part of parts) if (fits(part) && part.bytes > (longest?.bytes ?? 0)) longest = part;
    longest?.cut();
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
      const end = () => {
        if (part.bytes) count(part, -part.bytes);
        parts.delete(part);
      };
      return {
        add(bytes: number) {
          parts.add(part);
          if (count(part, bytes) > MOST_UNFINISHED) cutLongest((other) => other.address === address);
          if (total > MOST_UNFINISHED_OF_ALL) cutLongest(() => true);
        },
        /** All of it has been worked on. */
        end,
      };
    },
  };
}
export type Intake = ReturnType<typeof createIntake>;
