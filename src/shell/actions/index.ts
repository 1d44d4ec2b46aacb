import type { Feature } from '../../foundation/features';

/** Services that lead the user to a place, alert them, and decide when the app may interrupt them. */
export const guidance = {
  sessionServices: () => import('./createGuidance').then(({ createGuidance }) => createGuidance),
} satisfies Feature;
