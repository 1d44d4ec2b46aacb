/**
 * Collects a function for each part of the gateway that stops this part. When the gateway stops, or if its start fails halfway, they run in
 * the opposite order.
 */
export function createShutdownSteps() {
  const ends: (() => unknown)[] = [];
  return {
    /** Adds a function that stops a part of the gateway. Call this as soon as the part has started. */
    add: (end: () => unknown) => void ends.push(end),
    async run() {
      for (let end = ends.pop(); end; end = ends.pop()) await end();
    },
  };
}
export type ShutdownSteps = ReturnType<typeof createShutdownSteps>;
