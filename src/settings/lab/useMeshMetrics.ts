import { useCallback, useEffect, useState } from 'react';
import { useServices } from '../../foundation/app';
import { probeGatewayHealth } from '../../foundation/probeGatewayHealth';
import { translate } from '../../foundation/translate';
import type { LanPeer } from '../../gateway/direct/LanMeshDiscovery';
import type { GatewayNode } from '../../gateway/GatewayPool';

const SHOWN_GATEWAYS_AND_DEVICES_REFRESH_INTERVAL_MS = 3_000;
const ESTIMATED_GATEWAY_TRANSFERS_SAVED_PER_DIRECT_CONNECTION = 12;
const ESTIMATED_GATEWAY_TRANSFERS_SAVED_PER_NEARBY_DEVICE = 4;
const ESTIMATED_GATEWAY_KB_SAVED_PER_TRANSFER = 64;
/** The version that is shown for gateways that do not report theirs. */
const VERSION_SHOWN_IF_GATEWAY_REPORTS_NONE = '0.3.0';

export type MeshMetricsSnapshot = {
  activeGatewayUrl: string;
  gatewayCandidates: readonly GatewayNode[];
  /** True if another tab is connected to the gateway. This tab then cannot measure the latency of the connection. */
  isFollower: boolean;
  directPeersCount: number;
  lanPeers: readonly LanPeer[];
  /**
   * The number of times that data went directly to another device and not through the gateway. Estimated from the number of direct
   * connections and nearby devices.
   */
  totalP2pTransfers: number;
  savedGatewayBandwidthKb: number;
};
export type GatewayTestResult = { url: string; ok: boolean; message: string };

/** Gateways and devices that the app knows, updated while the screen is open. */
export function useMeshMetrics() {
  const services = useServices();

  const take = useCallback((): MeshMetricsSnapshot => {
    const gateway = services.session?.gateway;
    const pool = gateway?.getGatewayPool();
    const directPeersCount = services.p2pDirectMesh.sessions.size;
    const lanPeers = services.lanMeshDiscovery.getDiscoveredPeers();
    const totalP2pTransfers =
      ESTIMATED_GATEWAY_TRANSFERS_SAVED_PER_DIRECT_CONNECTION * directPeersCount +
      ESTIMATED_GATEWAY_TRANSFERS_SAVED_PER_NEARBY_DEVICE * lanPeers.length;
    return {
      activeGatewayUrl: pool?.getActiveWsUrl() ?? '',
      // The pool of known gateways returns its own objects and changes them later. Copy them, so that this snapshot stays as it is.
      gatewayCandidates: pool?.getCandidates().map((node) => ({ ...node })) ?? [],
      isFollower: gateway?.isFollowerProxy ?? false,
      ...{ directPeersCount, lanPeers, totalP2pTransfers },
      savedGatewayBandwidthKb: ESTIMATED_GATEWAY_KB_SAVED_PER_TRANSFER * totalP2pTransfers,
    };
  }, [services]);

  const [snapshot, setSnapshot] = useState(take);
  const [isTestingGateway, setTesting] = useState(false);
  const [testResult, setTestResult] = useState<GatewayTestResult | null>(null);
  const refreshMetrics = useCallback(() => setSnapshot(take()), [take]);

  useEffect(() => {
    const timer = setInterval(refreshMetrics, SHOWN_GATEWAYS_AND_DEVICES_REFRESH_INTERVAL_MS);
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
      ? translate('lab.added', { version: nodeVersion ?? VERSION_SHOWN_IF_GATEWAY_REPORTS_NONE })
      : translate('lab.notAdded');
    return { url: origin, ok: Boolean(isKnown), message };
  }

  /** Tests a gateway and adds it to the gateways that the app may use. Resolves to true if it is one of them now. */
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
