import type { Feature } from '../../foundation/features';
import type { assistantKeyTexts } from './texts';

declare module '../../foundation/sheets' {
  interface Sheets {
    assistantKey: Record<never, never>;
  }
}
declare module '../../foundation/texts/catalogs' {
  interface FeatureTexts {
    assistantKey: typeof assistantKeyTexts;
  }
}

/** Lets the user store the key of a cloud service, which then answers their questions to the assistant. */
export const assistantKey = {
  texts: () => import('./texts').then(({ assistantKeyTexts }) => ({ assistantKey: assistantKeyTexts })),
  sheets: { assistantKey: () => import('./AssistantKeySheet').then((module) => module.AssistantKeySheet) },
} satisfies Feature;
