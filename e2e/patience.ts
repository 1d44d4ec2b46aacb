import { availableParallelism, loadavg } from 'node:os';

const LONGEST_MS = 180_000;
const load = (loadavg()[0] ?? 0) / availableParallelism();

/**
 * How long tests wait for what should be there at once. A busy machine is no failure, and CI is taken for one; where there is
 * nothing else to do, a wrong wait costs twenty seconds.
 */
export const PATIENCE_MS = process.env.CI ? LONGEST_MS : Math.min(LONGEST_MS, 20_000 * Math.max(1, load));
