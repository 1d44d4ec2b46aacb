/** How much somebody may ask for in a time. */
import { type Network, networksOf } from './addresses';

/** However much was asked for at once, nobody waits longer: clients give up a connection that is silent for 12 seconds. */
const LONGEST_WAIT_MS = 4_000;

/** `perSecond` for long, ten times as many at once. */
export function createPace(perSecond: number, now: () => number) {
  const burst = 10 * perSecond;
  let tokens = burst;
  let at = now();
  return {
    /** Milliseconds to wait before the next one; 0 while there is room. */
    take(cost = 1): number {
      const before = at;
      at = now();
      tokens = Math.min(burst, tokens + (Math.max(0, at - before) * perSecond) / 1_000) - cost;
      tokens = Math.max(tokens, (-LONGEST_WAIT_MS * perSecond) / 1_000);
      return tokens >= 0 ? 0 : Math.ceil((-tokens * 1_000) / perSecond);
    },
    /** How much was taken lately. */
    taken: () => Math.max(0, burst - tokens - (Math.max(0, now() - at) * perSecond) / 1_000),
    giveBack(cost: number) {
      tokens += cost;
    },
  };
}

/**
 * All who come from one address share a pace, and so do those of the networks around it: accounts cost nothing, and
 * thousands that each ask for little are as much work as one that asks for all of it.
 */
export function createCrowdPaces(perSecond: number, now: () => number) {
  const paces = new Map<string, { pace: ReturnType<typeof createPace>; times: number; members: number }>();
  return {
    join(address: string) {
      const crowds = networksOf(address).map(({ name, times }) => {
        const crowd = paces.get(name) ?? { pace: createPace(perSecond * times, now), times, members: 0 };
        crowd.members++;
        paces.set(name, crowd);
        return { name, crowd };
      });
      return {
        take(cost: number) {
          for (const { crowd } of crowds) crowd.pace.take(cost);
        },
        /** How much was taken lately, measured by what one address may have. */
        taken() {
          let most = 0;
          for (const { crowd } of crowds) most = Math.max(most, crowd.pace.taken() / crowd.times);
          return most;
        },
        leave() {
          for (const { name, crowd } of crowds) if (!--crowd.members) paces.delete(name);
        },
      };
    },
  };
}

/** `since`: when the first of them was counted. */
type Counted = { count: number; since: number };

/** Counts per key; each key's window begins with its first count. */
export function createQuota(most: number, windowMs: number, now: () => number) {
  const counts = new Map<string, Counted>();
  let sweepAt = 1_000;
  const current = (key: string) => {
    const entry = counts.get(key);
    // One that is still to come was counted before the clock was set back.
    return entry && Math.abs(now() - entry.since) < windowMs ? entry : undefined;
  };
  const isSpent = (key: string, times = 1) => (current(key)?.count ?? 0) >= most * times;

  function add(key: string) {
    const entry = current(key);
    if (entry) {
      entry.count++;
      return;
    }
    if (counts.size >= sweepAt) {
      for (const old of counts.keys()) if (!current(old)) counts.delete(old);
      sweepAt = Math.max(1_000, 2 * counts.size);
    }
    counts.set(key, { count: 1, since: now() });
  }

  return {
    isSpent,
    add,
    /** What was counted in the present window. */
    countedFor: (key: string): Counted => ({ ...(current(key) ?? { count: 0, since: now() }) }),
    /** `counted` for another key. What was counted before this key's window began no longer counts here, so it cannot be taken back. */
    takeBack(key: string, { count, since }: Counted) {
      const entry = current(key);
      if (entry && entry.since <= since) entry.count = Math.max(0, entry.count - count);
    },
    /** Counts and tells whether it was still allowed. */
    take(key: string): boolean {
      const allowed = !isSpent(key);
      if (allowed) add(key);
      return allowed;
    },
  };
}

/** Counts for addresses and the networks around them. `breadthOf` says how many times `most` each of them may have. */
export function createAddressQuota(
  most: number,
  windowMs: number,
  now: () => number,
  breadthOf: (network: Network) => number = ({ times }) => times,
) {
  const quota = createQuota(most, windowMs, now);
  const isSpent = (address: string) =>
    networksOf(address).some((network) => quota.isSpent(network.name, breadthOf(network)));
  const add = (address: string) => {
    for (const { name } of networksOf(address)) quota.add(name);
  };
  return {
    isSpent,
    add,
    takeBack(address: string, counted: Counted) {
      for (const { name } of networksOf(address)) quota.takeBack(name, counted);
    },
    take(address: string): boolean {
      const allowed = !isSpent(address);
      if (allowed) add(address);
      return allowed;
    },
  };
}

/** What there is at the moment, for each address and the networks around it. */
export function createTally() {
  const sums = new Map<string, number>();
  return {
    add(address: string, amount: number) {
      for (const { name } of networksOf(address)) {
        const sum = (sums.get(name) ?? 0) + amount;
        if (sum > 0) sums.set(name, sum);
        else sums.delete(name);
      }
    },
    /** The first network that would have more than it may. */
    over(address: string, amount: number, mostOf: (network: Network) => number): Network | undefined {
      for (const network of networksOf(address))
        if ((sums.get(network.name) ?? 0) + amount > mostOf(network)) return network;
      return undefined;
    },
    sumOf: ({ name }: Network) => sums.get(name) ?? 0,
    /** Measured by what it may have. */
    shareOf: ({ name, times }: Network) => (sums.get(name) ?? 0) / times,
    clear: () => sums.clear(),
  };
}
