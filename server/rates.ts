/**
 * Rate limits: how many requests a client may make in a certain time. Also counts what a client has open at the moment, such as
 * connections.
 */
import { type Network, networksOf } from './addresses';

/**
 * The longest time for which a client has to wait before its next frame is read, even if it has sent far too much. Apps close a connection
 * that is silent for 12 seconds.
 */
const READ_NEXT_FRAME_DESPITE_RATE_LIMIT_AFTER_MS = 4_000;

/** Limits how fast a client may send frames: `perSecond` in the long run, and ten times as many for a moment. */
export function createPace(perSecond: number, now: () => number) {
  const burst = 10 * perSecond;
  let tokens = burst;
  let at = now();
  return {
    /** Counts frames, and returns how many milliseconds the client has to wait before its next frame is read. 0 if it need not wait. */
    take(cost = 1): number {
      const before = at;
      at = now();
      tokens = Math.min(burst, tokens + (Math.max(0, at - before) * perSecond) / 1_000) - cost;
      tokens = Math.max(tokens, (-READ_NEXT_FRAME_DESPITE_RATE_LIMIT_AFTER_MS * perSecond) / 1_000);
      return tokens >= 0 ? 0 : Math.ceil((-tokens * 1_000) / perSecond);
    },
    /** How many frames were counted lately. The number falls again by `perSecond` each second. */
    taken: () => Math.max(0, burst - tokens - (Math.max(0, now() - at) * perSecond) / 1_000),
    giveBack(cost: number) {
      tokens += cost;
    },
  };
}

/**
 * Counts how many frames all clients at one address, and in the networks around it, have sent lately. The busier these are, the later their
 * frames are handled. Accounts cost nothing, so an attacker could otherwise send a few frames from each of thousands of clients.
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
        /**
         * Returns how many frames the clients in the same network have sent lately. If a network's limit is ten times as high as that of
         * one address, a tenth of its frames is counted. A client belongs to several networks; the one with the highest result counts.
         */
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

/** How many requests were counted for one key, such as an address, in its present time window. `since` is when the window began. */
type Counted = { count: number; since: number };

/**
 * Allows `most` requests within `windowMs` for each `key`, such as an address or an account. The time window of a key begins with its first
 * request.
 */
export function createQuota(most: number, windowMs: number, now: () => number) {
  const counts = new Map<string, Counted>();
  let sweepAt = 1_000;
  const current = (key: string) => {
    const entry = counts.get(key);
    // If a time window seems to begin further in the future than it lasts, the clock was set back. Then the window counts as ended.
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
    /** Returns how many requests were counted for `key` in its present time window, and when the window began. */
    countedFor: (key: string): Counted => ({ ...(current(key) ?? { count: 0, since: now() }) }),
    /**
     * Subtracts `count` requests from those that were counted for `key`. `since`: when the first of them was made. If the time window of
     * `key` began later, it does not contain all of them, and nothing is subtracted.
     */
    takeBack(key: string, { count, since }: Counted) {
      const entry = current(key);
      if (entry && entry.since <= since) entry.count = Math.max(0, entry.count - count);
    },
    /** Counts a request if it is allowed, and returns whether it is. */
    take(key: string): boolean {
      const allowed = !isSpent(key);
      if (allowed) add(key);
      return allowed;
    },
  };
}

/**
 * Limits the requests from each address, and from the networks around it. One address may make `most` requests. `breadthOf` says how many
 * times as many a network may make.
 */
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

/** Adds up amounts that rise and fall, such as the number of open connections, for each address and for the networks around it. */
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
    /** Returns the first network around an address that would exceed its limit if `amount` were added. Undefined if none would. */
    over(address: string, amount: number, mostOf: (network: Network) => number): Network | undefined {
      for (const network of networksOf(address))
        if ((sums.get(network.name) ?? 0) + amount > mostOf(network)) return network;
      return undefined;
    },
    sumOf: ({ name }: Network) => sums.get(name) ?? 0,
    /**
     * Returns the sum that was counted for a network, divided by how many times as high its limits are as those of one address. So networks
     * of different sizes can be compared.
     */
    shareOf: ({ name, times }: Network) => (sums.get(name) ?? 0) / times,
    clear: () => sums.clear(),
  };
}
