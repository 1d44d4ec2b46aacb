/** The report that the user copies when asking for help. It does not contain their account, their gateway or the name of their browser. */
import { quorTelemetry } from '../foundation/quorTelemetry';

export type SystemSummary = {
  osPlatform: string;
  hardwareConcurrency: number;
  deviceMemoryGb?: number;
  connectionType: string;
  isStandalonePwa: boolean;
  viewport: string;
  screenDpr: number;
};

/** Properties of the browser's `navigator` object that only some browsers have. */
type OptionalProperties = {
  userAgentData?: { platform?: string };
  deviceMemory?: number;
  connection?: { effectiveType?: string; type?: string };
  standalone?: boolean;
};

export function getSystemSummary(): SystemSummary {
  const { userAgentData, deviceMemory, connection, standalone } = navigator as OptionalProperties;
  return {
    osPlatform: userAgentData?.platform || navigator.platform || 'Unknown',
    hardwareConcurrency: navigator.hardwareConcurrency || 1,
    deviceMemoryGb: deviceMemory,
    connectionType: connection?.effectiveType || connection?.type || 'unknown',
    isStandalonePwa: standalone === true || matchMedia('(display-mode: standalone)').matches,
    viewport: `${innerWidth}x${innerHeight}`,
    screenDpr: devicePixelRatio || 1,
  };
}

export const generateDiagnosticReport = (): string =>
  JSON.stringify(
    {
      reportGeneratedAt: new Date().toISOString(),
      system: getSystemSummary(),
      performanceMetrics: quorTelemetry.getMetrics(),
      recentDiagnosticEvents: quorTelemetry.getLogs(),
    },
    null,
    2,
  );
