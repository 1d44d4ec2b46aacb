/**
 * The gateways this device knows, how each one fared, and which to roam to when the active one keeps failing: only to those that
 * the first one names. At any other, texts would count as sent, and no friend would ever see them.
 */
import type { UncheckedAnswer } from '../foundation/gatewayRequests';
import { normalizeGatewayOrigin } from '../foundation/origin';
import { readFields, readList, readText } from '../foundation/readers';
import type { GatewayPorts } from './gatewayPorts';

export const GATEWAY_DEAD_AFTER_FAILS = 3;
const HOPELESS_AFTER_FAILS = 2 * GATEWAY_DEAD_AFTER_FAILS;
/** Whoever failed before that may have been started anew since. */
const LATELY_MS = 10_000;
const FEDERATION_LIMIT_MS = 4_000;
const MOST_AT_ONCE = 100;

export type GatewayNode = {
  /** The origin. */
  url: string;
  /** The key. */
  wsUrl: string;
  lastCheckedAt: number;
  /** Since the last success. */
  consecutiveFails: number;
  /** 9999 until measured. */
  latencyMs: number;
  isAlive: boolean;
};

export type GatewayPool = ReturnType<typeof createGatewayPool>;

function changeUrl(text: string, change: (url: URL) => void): string {
  try {
    const url = new URL(text);
    change(url);
    url.search = url.hash = '';
    return url.href.replace(/\/$/, '');
  } catch {
    return text;
  }
}

export const toGatewayWsUrl = (text: string): string =>
  changeUrl(text, (url) => {
    url.protocol = url.protocol === 'https:' ? 'wss:' : 'ws:';
    url.pathname = '/ws';
  });

export const toGatewayHttpBase = (text: string): string =>
  changeUrl(text, (url) => {
    url.protocol = url.protocol === 'wss:' ? 'https:' : 'http:';
    url.pathname = '';
  });

type PoolPorts = Pick<GatewayPorts, 'now' | 'randomBelow' | 'fetch' | 'customOrigin' | 'loadSiblings' | 'saveSiblings'>;

export function createGatewayPool(homeWsUrl: string, ports: PoolPorts) {
  const nodes = new Map<string, GatewayNode>();
  let activeWsUrl = homeWsUrl;

  /** Those that serve the same people as the first one. */
  let siblings = new Set<string>();

  /** Whether it was new. */
  function addCandidate(text: string): boolean {
    const url = normalizeGatewayOrigin(text);
    const wsUrl = url && toGatewayWsUrl(url);
    if (!wsUrl || nodes.has(wsUrl)) return false;
    nodes.set(wsUrl, { url, wsUrl, lastCheckedAt: 0, consecutiveFails: 0, latencyMs: 9999, isAlive: true });
    return true;
  }

  const failsOf = ({ consecutiveFails, lastCheckedAt }: GatewayNode) =>
    Math.abs(ports.now() - lastCheckedAt) < LATELY_MS ? consecutiveFails : 0;

  function setSiblings(origins: readonly string[]) {
    origins.forEach(addCandidate);
    siblings = new Set(origins.map(toGatewayWsUrl));
  }

  /** Where the user's mail can be, but for the active one. */
  const others = () =>
    ports.customOrigin()
      ? []
      : [...nodes.values()].filter(
          ({ wsUrl }) => wsUrl !== activeWsUrl && (wsUrl === homeWsUrl || siblings.has(wsUrl)),
        );

  addCandidate(toGatewayHttpBase(homeWsUrl));
  setSiblings(ports.loadSiblings());

  return {
    addCandidate,
    getActiveWsUrl: () => activeWsUrl,
    setActiveWsUrl(wsUrl: string) {
      activeWsUrl = wsUrl;
    },
    getCandidates: (): GatewayNode[] => [...nodes.values()],

    recordSuccess(wsUrl: string, latencyMs = 0): void {
      const node = nodes.get(wsUrl);
      if (node) Object.assign(node, { consecutiveFails: 0, isAlive: true, latencyMs, lastCheckedAt: ports.now() });
    },

    recordFailure(wsUrl: string): void {
      const node = nodes.get(wsUrl);
      if (!node) return;
      node.consecutiveFails++;
      node.lastCheckedAt = ports.now();
      if (node.consecutiveFails >= GATEWAY_DEAD_AFTER_FAILS) node.isAlive = false;
    },

    /** Asks the first gateway for those that serve the same people. Nobody else's word counts. */
    async discoverSiblings(): Promise<void> {
      try {
        const url = `${toGatewayHttpBase(homeWsUrl)}/federation/nodes`;
        const response = await ports.fetch(url, {}, FEDERATION_LIMIT_MS);
        const answer: UncheckedAnswer<'GET /federation/nodes'> | null = response.ok
          ? readFields(await response.json())
          : null;
        const named = readList(answer?.peer_gateways, MOST_AT_ONCE, (entry) =>
          normalizeGatewayOrigin(readText(entry) ?? ''),
        );
        if (!named) return;
        setSiblings(named);
        ports.saveSiblings(named, toGatewayHttpBase(homeWsUrl));
      } catch {
        // What it said last still holds.
      }
    },

    /** Lately, and since its last success. */
    failuresOf(wsUrl: string): number {
      const node = nodes.get(wsUrl);
      return node ? failsOf(node) : 0;
    },
    hasOthers: (): boolean => others().length > 0,

    /**
     * Makes the most promising other gateway the active one. A secure connection never moves to a plain one. When none is
     * left, it is back to the first one, however often that failed: the user's mail lies there.
     */
    selectRoamingTarget(): string | null {
      const secureOnly = activeWsUrl.startsWith('wss:');
      const targets = others().filter(({ wsUrl }) => !secureOnly || wsUrl.startsWith('wss:'));
      const [first, ...rest] = targets
        .filter((node) => failsOf(node) < HOPELESS_AFTER_FAILS)
        .sort((a, b) => failsOf(a) - failsOf(b));
      // Not everybody to the same one.
      const equals = first && [first, ...rest.filter((node) => failsOf(node) === failsOf(first))];
      const best = equals?.[ports.randomBelow(equals.length)] ?? targets.find((node) => node.wsUrl === homeWsUrl);
      if (!best) return null;
      console.warn('[GatewayPool] Roaming failover: switching gateway from', activeWsUrl, '->', best.wsUrl);
      activeWsUrl = best.wsUrl;
      return activeWsUrl;
    },
  };
}
