import type { Rows } from './rows';

/** The title of the page before the user signs in. */
export const meta = {
  docTitle: ['Tillwick — 抗量子端到端加密通信', 'Tillwick — Post-quantum end-to-end encrypted chat'],
} satisfies Rows;
