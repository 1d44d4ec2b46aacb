/** What the page's server announces, such as maintenance. While the server cannot be reached, its last announcement stays valid. */
import { useEffect, useState } from 'react';
import { fetchWithTimeout } from '../../foundation/fetchWithTimeout';
import type { UncheckedAnswer } from '../../foundation/gatewayRequests';
import { readFields, readText } from '../../foundation/readers';

const CHECK_FOR_MAINTENANCE_NOTICE_INTERVAL_MS = 30_000;

export type SystemFeatures = { isMaintenanceMode: boolean; maintenanceNotice: string };

/** Asks the page's server whether it announces maintenance. Undefined if its answer cannot be read. */
export async function fetchPublicFeatures(fetch = fetchWithTimeout): Promise<SystemFeatures | undefined> {
  try {
    // Ask the page's own server for its announcement, because the user may have chosen a gateway on another server.
    const answer = await fetch(`${location.origin}/api/features`, { cache: 'no-store' });
    const fields: UncheckedAnswer<'GET /api/features'> | null = answer.ok ? readFields(await answer.json()) : null;
    if (!fields) return undefined;
    return {
      isMaintenanceMode: Boolean(fields.maintenance_mode),
      maintenanceNotice: readText(fields.maintenance_notice, 500) ?? '',
    };
  } catch (error) {
    console.warn('[AdminService] fetchPublicFeatures failed:', error);
    return undefined;
  }
}

export function useSystemFeatureFlags(): SystemFeatures | null {
  const [features, setFeatures] = useState<SystemFeatures | null>(null);
  useEffect(() => {
    let isShown = true;
    const refresh = () => fetchPublicFeatures().then((next) => next && isShown && setFeatures(next));
    void refresh();
    const timer = setInterval(refresh, CHECK_FOR_MAINTENANCE_NOTICE_INTERVAL_MS);
    return () => {
      isShown = false;
      clearInterval(timer);
    };
  }, []);
  return features;
}
