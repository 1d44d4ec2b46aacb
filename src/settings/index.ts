/*
 * Registers the settings feature: its texts, a service for the session, two sheets and its rows.
 * The functions in `settings` import their modules when called, so that code stays out of the
 * initial load. The type declarations add the same names to the app's shared interfaces.
 */
import { sharedNow } from '../foundation/clock';
import type { Feature } from '../foundation/features';
import type { auditTexts, diagnosticsTexts, diagTexts, privateGatewayTexts, storageTexts } from './texts';

declare module '../foundation/sheets' {
  // Neither sheet takes any properties, so callers pass an empty object.
  interface Sheets {
    diagnostics: Record<never, never>;
    auditLog: Record<never, never>;
  }
}
declare module '../foundation/texts/catalogs' {
  interface FeatureTexts {
    storage: typeof storageTexts;
    privateGateway: typeof privateGatewayTexts;
    diag: typeof diagTexts;
    diagnostics: typeof diagnosticsTexts;
    audit: typeof auditTexts;
  }
}

/** Settings and information about this device: storage, gateway, diagnostics and the log of security events. */
export const settings = {
  // The keys must match those declared in `FeatureTexts` above.
  texts: () =>
    import('./texts').then((texts) => ({
      storage: texts.storageTexts,
      privateGateway: texts.privateGatewayTexts,
      diag: texts.diagTexts,
      diagnostics: texts.diagnosticsTexts,
      audit: texts.auditTexts,
    })),
  sessionServices: async () => {
    const { createSecurityAuditLog } = await import('../foundation/securityAuditLog');
    // Loading is asynchronous, but the returned function creates the log synchronously, using the
    // shared clock.
    return () => ({ securityAuditLog: createSecurityAuditLog({ now: sharedNow }) });
  },
  sheets: {
    diagnostics: () => import('./DiagnosticsModal').then((module) => module.DiagnosticsModal),
    auditLog: () => import('./AuditLogSheet').then((module) => module.AuditLogSheet),
  },
  meRows: () => import('./meRows').then((module) => module.meRows),
} satisfies Feature;
