/*
 * Describes the lab to the rest of the app as one object of loader functions for texts, sheets and
 * a row. Each loader uses a dynamic import, so its module is fetched only when the loader is
 * called. The module declarations add the same sheet and text names to the shared types, so both
 * places must change together.
 */
import type { Feature } from '../../foundation/features';
import type { labTexts } from './texts';

declare module '../../foundation/sheets' {
  interface Sheets {
    geekLab: Record<never, never>;
    networkTopology: Record<never, never>;
    quorBeam: Record<never, never>;
  }
}
declare module '../../foundation/texts/catalogs' {
  interface FeatureTexts {
    lab: typeof labTexts;
  }
}

/** Developer tools. Their row in the Me tab appears after five taps on the version number. */
export const lab = {
  texts: () => import('./texts').then(({ labTexts }) => ({ lab: labTexts })),
  sheets: {
    geekLab: () => import('./GeekLab').then((module) => module.GeekLab),
    networkTopology: () => import('./NetworkTopologyModal').then((module) => module.NetworkTopologyModal),
    quorBeam: () => import('./quorBeam/QuorBeamModal').then((module) => module.QuorBeamModal),
  },
  meRows: () => import('./LabRow').then(({ LabRow }) => ({ developer: { lab: LabRow } })),
} satisfies Feature;
