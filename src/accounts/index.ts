import type { Feature } from '../foundation/features';

/** How the user's account is kept safe on this device. */
export const account = {
  life: () =>
    import('./replaceTakenHandle').then((module) => (app) => ({ start: () => [module.replaceTakenHandle(app)] })),
  // Here, since the texts of `devices` would come with the first screen.
  cards: () => import('./AlsoElsewhere').then((module) => module.AlsoElsewhere),
  meRows: () => import('./AppLockRow').then(({ AppLockRow }) => ({ security: { appLock: AppLockRow } })),
} satisfies Feature;
