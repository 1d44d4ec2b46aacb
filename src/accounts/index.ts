import type { Feature } from '../foundation/features';

/**
 * The settings row for the app lock (not the lock screen), the banner about other connected devices, and the question for a new handle if
 * somebody else has the user's handle.
 */
export const account = {
  life: () =>
    import('./replaceTakenHandle').then((module) => (app) => ({ start: () => [module.replaceTakenHandle(app)] })),
  // The banner about other connected devices is not in the feature `devices`, because the texts of that feature would then be loaded with
  // the first screen.
  cards: () => import('./AlsoElsewhere').then((module) => module.AlsoElsewhere),
  meRows: () => import('./AppLockRow').then(({ AppLockRow }) => ({ security: { appLock: AppLockRow } })),
} satisfies Feature;
