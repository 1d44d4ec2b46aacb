/**
 * The gateways that this device knows. The first one is the gateway with which the client was created. If the current
 * gateway keeps failing, the client switches to another one that the first gateway has named. Unrelated gateways are
 * never used: they would accept messages, but the user's friends are not there.
 */
import type { UncheckedAnswer } from '../foundation/gatewayRequests';
import { normalizeGatewayOrigin } from '../foundation/origin';
import { readFields, readList, readText } from '../foundation/readers';
import type { GatewayPorts } from './gatewayPorts';

export const GATEWAY_IS_DOWN_AFTER_FAILURES = 3;
const SKIP_GATEWAY_AFTER_FAILURES = 2 * GATEWAY_IS_DOWN_AFTER_FAILURES;
/** After this time, failed connections to a gateway no longer count, because the gateway may have been restarted since. */
const GATEWAY_FAILURES_EXPIRE_AFTER_MS = 10_000;
const GATEWAY_LIST_REQUEST_TIMEOUT_MS = 4_000;
const MAX_GATEWAYS_READ_FROM_GATEWAY_LIST = 100;

export type GatewayNode = {
  /** The gateway's address for https requests. */
  url: string;
  /** The gateway's WebSocket address, by which the gateway is found in the list of known gateways. */
  wsUrl: string;
  lastCheckedAt: number;
  /** How many connections to this gateway have failed since the last one that worked. */
  consecutiveFails: number;
  /** The gateway's latency, or 9999 if it was not measured yet. */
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

  /** WebSocket addresses of the gateways that serve the same people as the one with which the client was created. */
  let siblings = new Set<string>();

  /**
   * Adds a gateway to the known ones. Returns false if it was already there, or if its address is not acceptable
   * (`normalizeGatewayOrigin`).
   */
  function addCandidate(text: string): boolean {
    const url = normalizeGatewayOrigin(text);
    const wsUrl = url && toGatewayWsUrl(url);
    if (!wsUrl || nodes.has(wsUrl)) return false;
    nodes.set(wsUrl, { url, wsUrl, lastCheckedAt: 0, consecutiveFails: 0, latencyMs: 9999, isAlive: true });
    return true;
  }

  const failsOf = ({ consecutiveFails, lastCheckedAt }: GatewayNode) =>
    Math.abs(ports.now() - lastCheckedAt) < GATEWAY_FAILURES_EXPIRE_AFTER_MS ? consecutiveFails : 0;

  function setSiblings(origins: readonly string[]) {
    origins.forEach(addCandidate);
    siblings = new Set(origins.map(toGatewayWsUrl));
  }

  /** The gateways to which the client can switch, because they may have the user's mailbox. None if the user has chosen a gateway. */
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
      if (node.consecutiveFails >= GATEWAY_IS_DOWN_AFTER_FAILURES) node.isAlive = false;
    },

    /** Asks the first gateway which other gateways serve the same people. No other gateway is trusted to answer this. */
    async discoverSiblings(): Promise<void> {
      try {
        const url = `${toGatewayHttpBase(homeWsUrl)}/federation/nodes`;
        const response = await ports.fetch(url, {}, GATEWAY_LIST_REQUEST_TIMEOUT_MS);
        const answer: UncheckedAnswer<'GET /federation/nodes'> | null = response.ok
          ? readFields(await response.json())
          : null;
        const named = readList(answer?.peer_gateways, MAX_GATEWAYS_READ_FROM_GATEWAY_LIST, (entry) =>
          normalizeGatewayOrigin(readText(entry) ?? ''),
        );
        if (!named) return;
        setSiblings(named);
        ports.saveSiblings(named, toGatewayHttpBase(homeWsUrl));
      } catch {
        // If the first gateway does not answer, keep using the gateways that it named last.
      }
    },

    /** How many connections to this gateway have failed recently, since the last one that worked. */
    failuresOf(wsUrl: string): number {
      const node = nodes.get(wsUrl);
      return node ? failsOf(node) : 0;
    },
    hasOthers: (): boolean => others().length > 0,

    /**
     * Switches to the other gateway with the fewest recent failures. Never goes from an encrypted to an unencrypted connection. If all
     * others keep failing, returns to the first gateway, because the user's mailbox is there.
     */
    selectRoamingTarget(): string | null {
      const secureOnly = activeWsUrl.startsWith('wss:');
      const targets = others().filter(({ wsUrl }) => !secureOnly || wsUrl.startsWith('wss:'));
      const [first, ...rest] = targets
        .filter((node) => failsOf(node) < SKIP_GATEWAY_AFTER_FAILURES)
        .sort((a, b) => failsOf(a) - failsOf(b));
      // Choose at random among equally good gateways, so that not all users move to the same one.
      const equals = first && [first, ...rest.filter((node) => failsOf(node) === failsOf(first))];
      const best = equals?.[ports.randomBelow(equals.length)] ?? targets.find((node) => node.wsUrl === homeWsUrl);
      if (!best) return null;
      console.warn('[GatewayPool] Roaming failover: switching gateway from', activeWsUrl, '->', best.wsUrl);
      activeWsUrl = best.wsUrl;
      return activeWsUrl;
    },
  };
}
