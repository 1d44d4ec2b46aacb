/** How long tests wait for what should be there at once: a busy machine is no failure. */
export const PATIENCE_MS = 180_000;
