/** How much one connection or one address may ask for. */
import { BlockList, isIP } from 'node:net';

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
    /** The last one cost nearly nothing. */
    giveBack() {
      tokens += 0.9;
    },
  };
}

/** Counts per key; each key's window begins with its first count. */
export function createQuota(most: number, windowMs: number, now: () => number) {
  const counts = new Map<string, { count: number; since: number }>();
  let sweepAt = 1_000;
  const current = (key: string) => {
    const entry = counts.get(key);
    // One that is still to come was counted before the clock was set back.
    return entry && Math.abs(now() - entry.since) < windowMs ? entry : undefined;
  };
  const isSpent = (key: string) => (current(key)?.count ?? 0) >= most;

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
    /** Counts and tells whether it was still allowed. */
    take(key: string): boolean {
      const allowed = !isSpent(key);
      if (allowed) add(key);
      return allowed;
    },
  };
}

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

const familyOf = (address: string) => (isIP(address) === 6 ? 'ipv6' : 'ipv4');

export function createNetworks(entries: readonly string[]): (address: string) => boolean {
  const list = new BlockList();
  for (const entry of entries) {
    const [address = '', prefix] = entry.split('/');
    if (!isIP(address)) throw new Error(`Not an address or network: ${entry}`);
    if (prefix) list.addSubnet(address, Number(prefix), familyOf(address));
    else list.addAddress(address, familyOf(address));
  }
  return (address) => isIP(address) !== 0 && list.check(address, familyOf(address));
}

export function isNetwork(entry: string): boolean {
  try {
    createNetworks([entry]);
    return true;
  } catch {
    return false;
  }
}

/** Nothing outside this machine's own surroundings answers there. */
export const isPrivateAddress = createNetworks([
  '0.0.0.0/8',
  '10.0.0.0/8',
  '100.64.0.0/10',
  '127.0.0.0/8',
  '169.254.0.0/16',
  '172.16.0.0/12',
  '192.0.0.0/24',
  '192.168.0.0/16',
  '198.18.0.0/15',
  '224.0.0.0/3',
  '::/96',
  '::ffff:0:0/96',
  '64:ff9b::/96',
  '2002::/16',
  'fc00::/7',
  'fe80::/10',
  'ff00::/8',
]);

/** IPv4 in its own form, also when it comes through a socket that speaks both. */
export const plainAddress = (address = '') => address.trim().replace(/^::ffff:(?=\d+\.)/i, '');

/**
 * Whom to count a request for: the address that connected or, behind a trusted proxy, the last one in X-Forwarded-For
 * that is not a trusted proxy itself. An IPv6 user owns a whole /64 network, which counts as one.
 */
export function createAddressReader(trustedProxies: readonly string[]) {
  const isTrusted = createNetworks(trustedProxies);
  return (connected: string | undefined, forwardedFor: string | string[] | undefined): string => {
    let address = plainAddress(connected);
    const hops = [forwardedFor ?? []].flat().join(',').split(',').map(plainAddress).filter(Boolean);
    while (isTrusted(address) && hops.length) address = hops.pop()!;
    return isIP(address) === 6 ? networkOf(address) : address;
  };
}

function networkOf(address: string): string {
  const [head = '', tail] = address.split('::');
  const groups = head ? head.split(':') : [];
  const after = tail ? tail.split(':') : [];
  if (tail !== undefined) while (groups.length + after.length < 8) groups.push('0');
  return [...groups, ...after].slice(0, 4).join(':');
}
