/** Limits for how much a client may ask for in a certain time. */
import { type Network, networksOf } from './addresses';

/**
 * The gateway never lets a client wait longer than this, however much it asked for at once, because apps give up a connection that is
 * silent for 12 seconds.
 */
const MAX_CLIENT_SLOWDOWN_MS = 4_000;

/** Limits how fast one client may send: `perSecond` frames in the long run, and ten times as many at once. */
export function createPace(perSecond: number, now: () => number) {
  const burst = 10 * perSecond;
  let tokens = burst;
  let at = now();
  return {
    /** Counts a request, and returns how many milliseconds the client has to wait before the next one; 0 if there is no need to wait. */
    take(cost = 1): number {
      const before = at;
      at = now();
      tokens = Math.min(burst, tokens + (Math.max(0, at - before) * perSecond) / 1_000) - cost;
      tokens = Math.max(tokens, (-MAX_CLIENT_SLOWDOWN_MS * perSecond) / 1_000);
      return tokens >= 0 ? 0 : Math.ceil((-tokens * 1_000) / perSecond);
    },
    /** How much the client asked for lately. */
    taken: () => Math.max(0, burst - tokens - (Math.max(0, now() - at) * perSecond) / 1_000),
    giveBack(cost: number) {
      tokens += cost;
    },
  };
}

/**
 * All clients at one address share a limit, and so do those in the networks around it. Accounts cost nothing, and thousands of clients that
 * each ask for little cause as much work as one client that asks for the same in total.
 */
export function createSharedPaces(perSecond: number, now: () => number) {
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
        /** How much these clients asked for lately, measured by the limit of one address. */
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

/** `since`: when the first request of the present time window was counted. */
type Counted = { count: number; since: number };

/** Limits requests for each key. The time window of a key begins with its first request. */
export function createQuota(most: number, windowMs: number, now: () => number) {
  const counts = new Map<string, Counted>();
  let sweepAt = 1_000;
  const current = (key: string) => {
    const entry = counts.get(key);
    // If `since` is in the future, the clock was set back since.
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
    /** How many requests were counted for a key in its present time window. */
    countedFor: (key: string): Counted => ({ ...(current(key) ?? { count: 0, since: now() }) }),
    /**
     * Takes back requests that were also counted under another key. The time window of this key may have restarted since. Then these
     * requests no longer count here.
     */
    takeBack(key: string, { count, since }: Counted) {
      const entry = current(key);
      if (entry && entry.since <= since) entry.count = Math.max(0, entry.count - count);
    },
    /** Counts a request, and returns whether it is allowed. */
    take(key: string): boolean {
      const allowed = !isSpent(key);
      if (allowed) add(key);
      return allowed;
    },
  };
}

/** Limits requests for addresses and for the networks around them. `breadthOf` says how many times `most` each of them may have. */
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

/** Adds up what exists at the moment, such as open connections, for each address and the networks around it. */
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
    /** The first of the networks around an address that would exceed its limit with this amount. */
    over(address: string, amount: number, mostOf: (network: Network) => number): Network | undefined {
      for (const network of networksOf(address))
        if ((sums.get(network.name) ?? 0) + amount > mostOf(network)) return network;
      return undefined;
    },
    sumOf: ({ name }: Network) => sums.get(name) ?? 0,
    /** The sum of a network, relative to the size of its limit. */
    shareOf: ({ name, times }: Network) => (sums.get(name) ?? 0) / times,
    clear: () => sums.clear(),
  };
}
