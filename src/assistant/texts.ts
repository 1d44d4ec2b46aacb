import type { Rows } from '../foundation/texts/rows';

/** In the language of the answer, which need not be that of the app. */
export const aiAgentTexts = {
  step1: ['正在理解你的问题', 'Reading your question'],
} satisfies Rows;
