import type { Feature } from '../../foundation/features';

/** Where the user is led, and what may reach them there. */
export const guidance = {
  sessionServices: () => import('./createGuidance').then(({ createGuidance }) => createGuidance),
} satisfies Feature;
