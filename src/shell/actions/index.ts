import type { Feature } from '../../foundation/features';

/** Services for navigation and alerts, and the rules for when the app may interrupt the user. */
export const guidance = {
  sessionServices: () => import('./createGuidance').then(({ createGuidance }) => createGuidance),
} satisfies Feature;
