/*
 * Bundles the texts, the start-up step and the two sheets of the introduction into one feature
 * object. The texts and sheets are imported on demand, whereas `greet` is loaded with this module
 * because it decides at the start whether a sheet opens.
 */
import type { Feature } from '../../foundation/features';
import { greet } from './greet';
import type { onboardingTexts } from './texts';

declare module '../../foundation/sheets' {
  interface Sheets {
    /**
     * Neither sheet takes properties of its own, which is why `greet` opens them with `{}`.
     */
    onboarding: Record<never, never>;
    profileSetup: Record<never, never>;
  }
}
declare module '../../foundation/texts/catalogs' {
  interface FeatureTexts {
    onboarding: typeof onboardingTexts;
  }
}

/** The introduction for new users, which also asks for their nickname and photo. */
export const onboarding = {
  texts: () => import('./texts').then(({ onboardingTexts }) => ({ onboarding: onboardingTexts })),
  life: async () => (app) => ({ start: () => [greet(app)] }),
  sheets: {
    onboarding: () => import('./OnboardingFlow').then((module) => module.OnboardingFlow),
    profileSetup: () => import('./ProfileSetupSheet').then((module) => module.ProfileSetupSheet),
  },
} satisfies Feature;
