import type { Feature } from '../foundation/features';

/** How the user's account is kept safe on this device. */
export const account = {
  meRows: () => import('./meRows').then((module) => module.meRows),
} satisfies Feature;
