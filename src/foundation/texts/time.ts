import type { Rows } from './rows';

/** The names of days, such as "Yesterday". */
export const time = {
  today: ['今天', 'Today'],
  yesterday: ['昨天', 'Yesterday'],
} satisfies Rows;
