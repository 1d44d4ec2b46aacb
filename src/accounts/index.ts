import type { Feature } from '../foundation/features';

/** How the user's account is kept safe on this device. */
export const account = {
  meRows: () => import('./AppLockRow').then(({ AppLockRow }) => ({ security: { appLock: AppLockRow } })),
} satisfies Feature;
