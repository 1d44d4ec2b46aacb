import type { Feature } from '../foundation/features';

/** The app lock, the banner about other connected devices, and the choice of a new handle if somebody else has the user's. */
export const account = {
  life: () =>
    import('./replaceTakenHandle').then((module) => (app) => ({ start: () => [module.replaceTakenHandle(app)] })),
  // Not in the feature `devices`, whose texts would then be loaded with the first screen.
  cards: () => import('./AlsoElsewhere').then((module) => module.AlsoElsewhere),
  meRows: () => import('./AppLockRow').then(({ AppLockRow }) => ({ security: { appLock: AppLockRow } })),
} satisfies Feature;
