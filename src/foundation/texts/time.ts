import type { Rows } from './rows';

/** Names of days. */
export const time = {
  today: ['今天', 'Today'],
  yesterday: ['昨天', 'Yesterday'],
} satisfies Rows;
