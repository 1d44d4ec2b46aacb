/*
 * Turns the system feature flags into a warning, worded by the notice in the flags or, if that is
 * empty, by a translated text.
 */
import { useT } from '../../foundation/LocaleProvider';
import { Banner } from '../../ui';
import { Notice } from './Notice';
import { useSystemFeatureFlags } from './useSystemFeatureFlags';

/** Shown above all screens while the server announces maintenance. */
export function MaintenanceBanner() {
  const t = useT();
  const features = useSystemFeatureFlags();
  // Flags that are absent count as no maintenance.
  if (!features?.isMaintenanceMode) return null;
  return (
    <Notice>
      <Banner wide tone="warning" title={t('maintenance.title')}>
        {features.maintenanceNotice || t('maintenance.body')}
      </Banner>
    </Notice>
  );
}
