import type { Rows } from '../foundation/texts/rows';

/** The first step that the assistant shows while it thinks, in the language of the answer. That may differ from the app's language. */
export const aiAgentTexts = {
  step1: ['正在理解你的问题', 'Reading your question'],
} satisfies Rows;
