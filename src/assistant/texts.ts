import type { Rows } from '../foundation/texts/rows';

/** Shown in the language of the answer, which may differ from the app's language. */
export const aiAgentTexts = {
  step1: ['正在理解你的问题', 'Reading your question'],
} satisfies Rows;
