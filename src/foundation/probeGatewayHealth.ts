/** Checks whether there is a working gateway at the address that the user has entered. */
import { errorMessageFor } from './errorMessageFor';
import { fetchWithTimeout } from './fetchWithTimeout';
import type { UncheckedAnswer } from './gatewayRequests';
import { normalizeGatewayOrigin } from './origin';
import { parseFields, readNumber, readText } from './readers';
import { translate } from './translate';

export type GatewayHealth = {
  ok: boolean;
  origin?: string;
  gatewayDid?: string;
  nodeVersion?: string;
  federationActive: boolean;
  federationPeers: number;
  iceConfigured: boolean;
  latencyMs: number;
  /** A server answers at this address with HTTP status 200, but not as a working gateway does. */
  isUnhealthy?: true;
  /** What is wrong with the gateway, as a sentence for the user. Only if `ok` is false. */
  error?: string;
};

const GATEWAY_HEALTH_CHECK_TIMEOUT_MS = 6_000;
const unknown = { ok: false, federationActive: false, federationPeers: 0, iceConfigured: false };

export async function probeGatewayHealth(
  typed: string,
  timeoutMs = GATEWAY_HEALTH_CHECK_TIMEOUT_MS,
): Promise<GatewayHealth> {
  const origin = normalizeGatewayOrigin(typed);
  if (!origin) return { ...unknown, latencyMs: 0, error: translate('gatewayNode.badAddress') };
  const startedAt = performance.now();
  const elapsed = () => Math.round(performance.now() - startedAt);
  try {
    const response = await fetchWithTimeout(`${origin}/health`, { cache: 'no-store' }, timeoutMs);
    const latencyMs = elapsed();
    if (!response.ok) return { ...unknown, origin, latencyMs, error: `HTTP ${response.status}` };
    const answer: UncheckedAnswer<'GET /health'> | null = parseFields(await response.text());
    if (answer?.status !== 'healthy')
      return { ...unknown, origin, latencyMs, isUnhealthy: true, error: translate('gatewayNode.unhealthy') };
    return {
      ok: true,
      origin,
      gatewayDid: readText(answer.gateway_did),
      nodeVersion: readText(answer.node_version),
      federationActive: Boolean(answer.federation_active),
      federationPeers: readNumber(answer.federation_peers) ?? 0,
      iceConfigured: Boolean(answer.ice_configured),
      latencyMs,
    };
  } catch (failure) {
    const isLate = (failure as Error).name === 'AbortError';
    const error = isLate ? translate('gatewayNode.timeout') : errorMessageFor(failure, 'gatewayNode.unreachable');
    return { ...unknown, origin, latencyMs: elapsed(), error };
  }
}
