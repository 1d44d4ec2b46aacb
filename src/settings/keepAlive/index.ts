import { KeepAliveBridge } from '../../device/keepAliveBridge';
import type { Feature, MeRows } from '../../foundation/features';
import type { Namespaces } from '../../foundation/texts/catalogs';
import type { keepAliveTexts } from './texts';

declare module '../../foundation/texts/catalogs' {
  interface FeatureTexts {
    keepAlive: typeof keepAliveTexts;
  }
}

/** The phone's background service and the permissions that it needs. In a browser, none of this code is loaded. */
export const keepAlive = {
  texts: async (): Promise<Namespaces> =>
    KeepAliveBridge.isSupported() ? { keepAlive: (await import('./texts')).keepAliveTexts } : {},
  life: async () => (KeepAliveBridge.isSupported() ? (await import('./keepAliveLife')).keepAliveLife : () => ({})),
  meRows: async (): Promise<MeRows> =>
    KeepAliveBridge.isSupported() ? { notify: { keepAlive: (await import('./KeepAlivePanel')).KeepAlivePanel } } : {},
} satisfies Feature;
