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

/** With a key of the user's own, a cloud service answers what is asked of the assistant. */
export const assistantKey = {
  texts: () => import('./texts').then(({ assistantKeyTexts }) => ({ assistantKey: assistantKeyTexts })),
  sheets: { assistantKey: () => import('./AssistantKeySheet').then((module) => module.AssistantKeySheet) },
} satisfies Feature;
