import { useCallback, useEffect, useState } from 'react';
import { useServices } from '../../foundation/app';
import { probeGatewayHealth } from '../../foundation/probeGatewayHealth';
import { translate } from '../../foundation/translate';
import type { LanPeer } from '../../gateway/direct/LanMeshDiscovery';
import type { GatewayNode } from '../../gateway/GatewayPool';

const REFRESH_MS = 3_000;
const PACKETS_PER_LINK = 12;
const PACKETS_PER_NEIGHBOUR = 4;
const KB_PER_PACKET = 64;
/** Gateways that do not say their version count as this one. */
const FIRST_VERSION = '0.3.0';

export type MeshMetricsSnapshot = {
  activeGatewayUrl: string;
  gatewayCandidates: readonly GatewayNode[];
  /** Another tab has the connection, and with it what was measured. */
  isFollower: boolean;
  directPeersCount: number;
  lanPeers: readonly LanPeer[];
  /** Worked out from the two before; nothing is counted. */
  totalP2pTransfers: number;
  savedGatewayBandwidthKb: number;
};
export type GatewayTestResult = { url: string; ok: boolean; message: string };

/** What the app knows of the network around it, as long as somebody looks. */
export function useMeshMetrics() {
  const services = useServices();

  const take = useCallback((): MeshMetricsSnapshot => {
    const gateway = services.session?.gateway;
    const pool = gateway?.getGatewayPool();
    const directPeersCount = services.p2pDirectMesh.sessions.size;
    const lanPeers = services.lanMeshDiscovery.getDiscoveredPeers();
    const totalP2pTransfers = PACKETS_PER_LINK * directPeersCount + PACKETS_PER_NEIGHBOUR * lanPeers.length;
    return {
      activeGatewayUrl: pool?.getActiveWsUrl() ?? '',
      // Copies: the pool changes its own.
      gatewayCandidates: pool?.getCandidates().map((node) => ({ ...node })) ?? [],
      isFollower: gateway?.isFollowerProxy ?? false,
      ...{ directPeersCount, lanPeers, totalP2pTransfers },
      savedGatewayBandwidthKb: KB_PER_PACKET * totalP2pTransfers,
    };
  }, [services]);

  const [snapshot, setSnapshot] = useState(take);
  const [isTestingGateway, setTesting] = useState(false);
  const [testResult, setTestResult] = useState<GatewayTestResult | null>(null);
  const refreshMetrics = useCallback(() => setSnapshot(take()), [take]);

  useEffect(() => {
    const timer = setInterval(refreshMetrics, REFRESH_MS);
    const stopWatching = services.lanMeshDiscovery.onPeersChanged(refreshMetrics);
    return () => {
      clearInterval(timer);
      stopWatching();
    };
  }, [services, refreshMetrics]);

  async function test(typed: string): Promise<GatewayTestResult> {
    const { ok, origin, nodeVersion, isUnhealthy, error = '' } = await probeGatewayHealth(typed);
    if (!origin) return { url: typed, ok: false, message: translate('lab.onlyHttps') };
    const why = isUnhealthy ? translate('lab.noGateway') : error;
    if (!ok) return { url: origin, ok: false, message: translate('lab.unreachable', { why }) };
    const pool = services.session?.gateway.getGatewayPool();
    const isKnown = pool?.addCandidate(origin) || pool?.getCandidates().some(({ url }) => url === origin);
    const message = isKnown
      ? translate('lab.added', { version: nodeVersion ?? FIRST_VERSION })
      : translate('lab.notAdded');
    return { url: origin, ok: Boolean(isKnown), message };
  }

  /** Answers whether it is in the pool now. */
  async function testAndAddGateway(typed: string): Promise<boolean> {
    const address = typed.trim();
    if (!/^https?:\/\//.test(address)) {
      setTestResult({ url: typed, ok: false, message: translate('lab.badScheme') });
      return false;
    }
    setTesting(true);
    setTestResult(null);
    const result = await test(address);
    setTestResult(result);
    setTesting(false);
    refreshMetrics();
    return result.ok;
  }

  function setPrimaryGateway(wsUrl: string): void {
    services.session?.gateway.getGatewayPool().recordSuccess(wsUrl, 25);
    refreshMetrics();
  }

  return { snapshot, refreshMetrics, testAndAddGateway, setPrimaryGateway, isTestingGateway, testResult };
}
