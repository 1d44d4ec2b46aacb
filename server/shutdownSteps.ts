/** Collects functions that stop the parts of the gateway, and runs them in the opposite order, also if the start fails halfway. */
export function createShutdownSteps() {
  const ends: (() => unknown)[] = [];
  return {
    /** Each part of the gateway adds the function that stops it as soon as it has started. */
    add: (end: () => unknown) => void ends.push(end),
    async run() {
      for (let end = ends.pop(); end; end = ends.pop()) await end();
    },
  };
}
export type ShutdownSteps = ReturnType<typeof createShutdownSteps>;
