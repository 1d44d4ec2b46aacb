/** What the user copies to ask for help: it names neither the account nor its gateway, nor which browser this is. */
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

/** What only some browsers tell. */
type Told = {
  userAgentData?: { platform?: string };
  deviceMemory?: number;
  connection?: { effectiveType?: string; type?: string };
  standalone?: boolean;
};

export function getSystemSummary(): SystemSummary {
  const { userAgentData, deviceMemory, connection, standalone } = navigator as Told;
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
