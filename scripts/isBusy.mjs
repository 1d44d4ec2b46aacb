import { availableParallelism, loadavg } from 'node:os';

/** Somebody else keeps the machine busy: tests then take longer, and calls must still connect within seconds. */
export const isBusy = () => loadavg()[0] > 2 * availableParallelism();
